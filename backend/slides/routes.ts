/*
 * Sets up presentations in the backend and answers the requests about them. The tables are
 * migrated first, then the kind, the rule for files and the following of edits are registered, and
 * the routes come last. A request shown here that names a deck passes `admit`, which finds the
 * deck and checks the role. Both ways to save pages meet in `save`, which compares versions inside
 * the write itself.
 */
import type { Context } from "hono";
import { z } from "zod";
import { type CreateSlideProjectRequest, SLIDE } from "#protocol/api/slide.ts";
import { languageFrom } from "#protocol/language.ts";
import type { SlidePage } from "#protocol/slides/model.ts";
import { readPageOrder } from "#protocol/slides/document.ts";
import { projectPageToSlidePage, projectToPresentation } from "#protocol/slides/record.ts";
import { requireOn, roleOn } from "../access/roles.ts";
import type { BackendPart } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, pathId, readBody, readQuery, route } from "../core/http.ts";
import type { ResourceRole } from "#protocol/api/resource.ts";
import { keepDraft } from "../versions/drafts.ts";
import { agentRoutes } from "./agents/routes.ts";
import { deckWithInks } from "./agents/withInks.ts";
import { createProject, withFontFor } from "./catalog/create.ts";
import { slideKind } from "./catalog/kind.ts";
import { placeOf, recordFor } from "./catalog/records.ts";
import { fontsRequest, updateProject, updateRequest } from "./catalog/update.ts";
import { deckDrawings } from "./drawing/routes.ts";
import { importRoutes } from "./import/routes.ts";
import { followEdits } from "./pages/follow.ts";
import { type DeckChange, writePages } from "./pages/writePages.ts";
import { withSlash } from "./paths.ts";
import { FILE_CONTEXT, findProject, SLIDE_MIGRATIONS } from "./schema.ts";

/**
 * Holds for requests that carry pages: both saves and the draft.
 */
const MAX_CONTENT_BYTES = 20 * 1024 * 1024;
/** How large a request with fonts may be: they come as text, which is a third longer. */
const MAX_FONTS_BYTES = 100 * 1024 * 1024;

const ids = z.array(z.string());
/**
 * Loose, so that a page keeps its fields through the check. A plain `z.object({})` would strip
 * them all.
 */
const page = z.looseObject({});
/**
 * Left out, it means saving without asking for a conflict.
 */
const base = { base_version: z.number().optional() };

/**
 * `create` is loose, so fields not listed here reach `createProject` as well. `detail` takes only
 * "0" for `content`; another value fails the check. A draft must say its `base_version`, even if
 * that is null, and have at least one page.
 */
const requests = {
  create: z.looseObject({
    organization_id: z.string(),
    space_id: z.string().nullable().optional(),
    collection_id: z.string().nullable().optional(),
    name: z.string(),
    ...fontsRequest,
  }),
  detail: z.object({ content: z.literal("0").optional() }),
  saveChanged: z.object({
    ...base,
    changed_pages: z.record(z.string(), page),
    deleted_page_ids: ids.optional(),
    page_order: ids.optional(),
  }),
  saveAll: z.object({ ...base, pages: z.array(page) }),
  draft: z.object({ base_version: z.number().nullable(), pages: z.array(page).min(1) }),
};

export interface SlidesOptions {
  /** Where the built pages are, of which one draws decks. */
  pagesDir?: string | undefined;
}

/** Presentations: what they are called and where they lie, and their pages, which people edit together. */
export const slides =
  ({ pagesDir }: SlidesOptions = {}): BackendPart =>
  (backend) => {
    const { api, db, resources, sessions, storage } = backend;
    // The handlers below read these tables, so they have to exist first.
    db.migrate("slides", SLIDE_MIGRATIONS);
    resources.add("kivslide", slideKind(backend));
    // Whatever role somebody has on the deck is enough, a viewer's too. A deck without facts
    // answers false.
    storage.judge(FILE_CONTEXT, (userId, id) => {
      const facts = resources.facts("kivslide", id);
      return facts !== undefined && roleOn(backend, userId, facts) !== null;
    });
    followEdits(backend);
    importRoutes(backend);

    /** The deck that a request names, for somebody who may do as much with it. */
    const admit = (c: Context, role: ResourceRole) => {
      const who = sessions.actor(c.req);
      // An id without a deck ends here as NOT_FOUND, before a role is asked for, since the role is
      // looked up by the deck's place.
      const project = findProject(db, pathId(c, "id"));
      if (!project) throw failure("NOT_FOUND");
      requireOn(backend, who.userId, placeOf(project), role);
      return { who, project };
    };

    api.on("POST", withSlash(SLIDE.CREATE), async (c) => {
      const who = sessions.actor(c.req);
      const body = await readBody(c, requests.create, MAX_FONTS_BYTES);
      const reader = languageFrom(c.req.header("Accept-Language"));
      const request = withFontFor(reader, body as unknown as CreateSlideProjectRequest);
      // What an agent's run creates goes through `deckWithInks` first; a person's request is taken
      // as it is.
      const id = await createProject(backend, who, who.run ? deckWithInks(request) : request);
      return answer<typeof SLIDE.CREATE>(c, recordFor(backend, who.userId, id));
    });

    api.on("GET", withSlash(route(SLIDE.DETAIL, "id")), (c) => {
      const { who, project } = admit(c, "viewer");
      // Without the parameter the record comes whole; `content=0` asks for it without the
      // contents.
      const isWhole = readQuery(c, requests.detail).content !== "0";
      return answer<typeof SLIDE.DETAIL>(c, recordFor(backend, who.userId, project.id, isWhole));
    });

    api.on(["PATCH", "PUT"], withSlash(route(SLIDE.UPDATE, "id")), async (c) => {
      const request = await readBody(c, updateRequest, MAX_FONTS_BYTES);
      // Asked after the body has arrived, so the role counts as it is then, not as it was when a
      // long upload began.
      const { who, project } = admit(c, "editor");
      await updateProject(backend, who, project.id, request);
      return answer<typeof SLIDE.UPDATE>(c, recordFor(backend, who.userId, project.id, false));
    });

    // ---- Pages, for windows whose live connection stays closed

    const save = async (c: Context, base_version: number | undefined, change: DeckChange) => {
      const { who, project } = admit(c, "editor");
      // asked at the moment of writing: whoever has edited until then isn't overwritten
      const requireBase = () => {
        // Reads the row anew, because the one from `admit` may be outdated by now. With a base of
        // 7 and a row at 8 this throws, and nothing is written.
        if (base_version !== undefined && findProject(db, project.id)?.version !== base_version)
          throw failure("VERSION_CONFLICT");
      };
      // The origin decides what `writePages` does besides writing: for "agent" it first calls
      // `keepBefore`, for "save" it doesn't.
      const version = await writePages(
        backend,
        project.id,
        (document) => {
          requireBase();
          // An order without a list of deletions means that the order names all pages that remain.
          // An empty list counts as given, so nothing is derived then.
          if (!change.order || change.deleted) return change;
          const kept = new Set(change.order);
          // With a, b, c in the document and the order a, c, page b is deleted.
          return { ...change, deleted: readPageOrder(document).filter((id) => !kept.has(id)) };
        },
        { who, origin: who.run ? "agent" : "save" },
      );
      // The version after this write, which a window can send as `base_version` with its next
      // save.
      return { version };
    };

    api.on("POST", withSlash(route(SLIDE.SAVE_CHANGED_PAGES, "id")), async (c) => {
      const request = await readBody(c, requests.saveChanged, MAX_CONTENT_BYTES);
      const { base_version, changed_pages, deleted_page_ids = [], page_order } = request;
      // The key is the page's id and wins over an `id` inside the page, as it is spread last.
      const changed = Object.entries(changed_pages).map(([id, each]) =>
        projectPageToSlidePage({ ...each, id }),
      );
      // `deleted` is a list even when the request has none. Otherwise `save` would take a
      // `page_order` as complete and delete the pages it leaves out.
      const change = { changed, deleted: deleted_page_ids, ...(page_order && { order: page_order }) };
      return answer<typeof SLIDE.SAVE_CHANGED_PAGES>(c, await save(c, base_version, change));
    });

    api.on("POST", withSlash(route(SLIDE.SAVE_ALL_PAGES, "id")), async (c) => {
      const { base_version, pages } = await readBody(c, requests.saveAll, MAX_CONTENT_BYTES);
      const changed = readPages(pages);
      // Without `deleted`, so `save` removes the pages that this request doesn't contain.
      const change = { changed, order: changed.map(({ id }) => id) };
      return answer<typeof SLIDE.SAVE_ALL_PAGES>(c, await save(c, base_version, change));
    });

    // also for those who may no longer write: what they made until then is theirs
    api.on("POST", withSlash(route(SLIDE.KEEP_DRAFT, "id")), async (c) => {
      const { base_version, pages } = await readBody(c, requests.draft, MAX_CONTENT_BYTES);
      const { who, project } = admit(c, "viewer");
      const { theme, canvas_width: width, canvas_height: height, preset } = project;
      // The same shape as the history's text for a deck. The request brings only pages, so theme
      // and canvas are those that the deck's row has now.
      const content = {
        pages: readPages(pages),
        theme: JSON.parse(theme),
        canvas: { width, height, preset },
      };
      const id = keepDraft(backend, who, placeOf(project), { base_version, content });
      return answer<typeof SLIDE.KEEP_DRAFT>(c, { id });
    });

    // `admit` is handed on, so that agents' routes and drawing can ask for deck and role in the
    // same way.
    agentRoutes(backend, admit);
    return deckDrawings(backend, { pagesDir, admit });
  };

/** Reads pages, no two with the same id. */
const readPages = (pages: readonly object[]): SlidePage[] => projectToPresentation({ pages }).pages;
