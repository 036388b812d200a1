import type { SlideProject } from "#protocol/api/slide.ts";
import { sharedName } from "#protocol/collab.ts";
import { readPages } from "#protocol/slides/document.ts";
import { slidePagesToProjectPages } from "#protocol/slides/record.ts";
import { requireOn, roleAt, standingOn } from "../../access/roles.ts";
import type { Backend } from "../../core/backend.ts";
import type { ResourceFacts, ResourcePlace } from "../../core/resourceDesk.ts";
import { FILE_CONTEXT, findProject, type SlideProjectRow } from "../schema.ts";

export const nameOf = ({ id, organization_id }: Pick<SlideProjectRow, "id" | "organization_id">) =>
  sharedName(organization_id, "slide", id);

/** Whose pages are edited under this name; nothing for names of other things. */
export const projectIn = (name: string): string | undefined => /^org\/[^/]+\/slide\/([^/]+)$/.exec(name)?.[1];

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

/** As somebody sees it who may read it. Its version is sealed from now on. */
export function recordFor(backend: Backend, userId: string, id: string, isWhole = true): SlideProject {
  const { db, collaboration, storage } = backend;
  db.run`UPDATE slide_projects SET is_sealed = 1 WHERE id = ${id} AND NOT is_sealed`;
  const row = findProject(db, id)!;
  const pages = collaboration.documents("slide").read(nameOf(row), readPages);
  const files = storage.filesOf(FILE_CONTEXT, id);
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
    page_count: pages.length,
    ...(isWhole && { pages: slidePagesToProjectPages(pages) }),
    theme: JSON.parse(row.theme),
    thumbnail: row.picture,
    embedded_fonts: [],
    theme_fonts: {},
    ...JSON.parse(row.fonts),
    version: row.version,
    assets: Object.fromEntries(
      files.map(({ file_id, access_url, content_type }) => [
        file_id,
        { url: access_url, width: null, height: null, type: content_type },
      ]),
    ),
    created_at: row.created_at,
    updated_at: row.updated_at,
    trashed_at: row.trashed_at,
    role: requireOn(backend, userId, placeOf(row)),
    can_manage: standingOn(backend, userId, placeOf(row)) === "manager",
  };
}
