import type { EmbeddedFont, SlideAsset, SlideProject } from "#protocol/api/slide.ts";
import { ASSET_PREFIX } from "#protocol/docs/nodes.ts";
import type { SlideFonts } from "#protocol/slides/model.ts";
import { slidePagesToProjectPages } from "#protocol/slides/record.ts";
import { requireOn, roleAt, standingOn } from "../../access/roles.ts";
import type { Backend } from "../../core/backend.ts";
import type { ResourceFacts, ResourcePlace } from "../../core/resourceDesk.ts";
import { readStoredPages, settle } from "../pages/settle.ts";
import { FILE_CONTEXT, findProject, type SlideProjectRow } from "../schema.ts";

export const placeOf = ({ id, organization_id, space_id, owner_id }: SlideProjectRow): ResourcePlace => ({
  type: "kivslide",
  id,
  organization_id,
  space_id,
  owner_id,
});

export const factsOf = (row: SlideProjectRow): ResourceFacts => ({
  ...placeOf(row),
  title: row.name,
  icon: "",
  preview: row.preview,
  metadata: {},
  status: row.status,
  created_at: row.created_at,
  updated_at: row.updated_at,
  trashed_at: row.trashed_at,
});

/** A deck as somebody sees it who may read it. Its version is sealed from now on. */
export function recordFor(backend: Backend, userId: string, id: string, isWhole = true): SlideProject {
  const { db } = backend;
  const pages = isWhole ? readStoredPages(backend, id) : undefined;
  if (!isWhole) settle(backend, id);
  const { count } = db.get<{ count: number }>`SELECT count(*) AS count FROM slide_pages
    WHERE project_id = ${id}`!;
  const row = findProject(db, id)!;
  const assets = assetsOf(backend, id);
  const fonts = JSON.parse(row.fonts) as Partial<SlideFonts>;
  return {
    id,
    name: row.name,
    organization_id: row.organization_id,
    // others' workspaces stay their own matter
    space_id: roleAt(backend, userId, row) ? row.space_id : null,
    owner_id: row.owner_id,
    preset: row.preset,
    canvas_width: row.canvas_width,
    canvas_height: row.canvas_height,
    page_count: count,
    ...(pages && { pages: slidePagesToProjectPages(pages) }),
    theme: JSON.parse(row.theme),
    thumbnail: row.picture,
    embedded_fonts: (fonts.embeddedFonts ?? []).flatMap(({ src, ...font }): EmbeddedFont[] => {
      const url = assets[src.slice(ASSET_PREFIX.length)]?.url;
      return url ? [{ ...font, data_base64: "", oss_url: url }] : [];
    }),
    theme_fonts: fonts.themeFonts ?? {},
    version: row.version,
    assets,
    created_at: row.created_at,
    updated_at: row.updated_at,
    trashed_at: row.trashed_at,
    is_archived: backend.resources.stateOf("kivslide", id) === "archived",
    role: requireOn(backend, userId, placeOf(row)),
    can_manage: standingOn(backend, userId, placeOf(row)) === "manager",
  };
}

/** The deck's own files; those that its pages only name are none of it. */
export const assetsOf = ({ storage }: Backend, id: string): Record<string, SlideAsset> =>
  Object.fromEntries(
    storage
      .filesOf(FILE_CONTEXT, id)
      .map(({ file_id, access_url, content_type }) => [
        file_id,
        { url: access_url, width: null, height: null, type: content_type },
      ]),
  );
