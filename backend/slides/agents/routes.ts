/*
 * Two routes on a deck for agents: one applies a batch of edits, the other lists the faults found
 * in drawing it. An edit request is parsed, admitted for an editor and then either tried against
 * the current document or written. Both ways go through the same inner function, which applies the
 * edits to the pages as they stand and reports the elements that were busy. Pictures that come
 * with the edits are stored only for a real write, and before it begins.
 */
import type { Context } from "hono";
import type { Doc } from "yjs";
import { z } from "zod";
import type { ResourceRole } from "#protocol/api/resource.ts";
import { SLIDE, type SlideEdit } from "#protocol/api/slide.ts";
import { readMeta, readPages } from "#protocol/slides/document.ts";
import { projectThemeToSlideTheme } from "#protocol/slides/record.ts";
import type { Backend } from "../../core/backend.ts";
import { answer, languageOf, readBody, readQuery, route } from "../../core/http.ts";
import type { Actor } from "../../core/resourceDesk.ts";
import { nameOf } from "../catalog/names.ts";
import { findDeckFaults } from "../drawing/exportDeck.ts";
import { writePages } from "../pages/writePages.ts";
import { withSlash } from "../paths.ts";
import type { SlideProjectRow } from "../schema.ts";
import { applyEdits } from "./applyEdits.ts";
import { storeGiven } from "./givenPictures.ts";

/** How large an edit may be, with the pictures in it. */
const MAX_EDIT_BYTES = 100 * 1024 * 1024;

const fields = z.record(z.string(), z.unknown());
const [page, element, after] = [z.string(), z.string(), z.string().optional()];
/**
 * The same key changes its meaning with the op: "page" is an id except in add_page, and "element"
 * is an id except in add_element, where each holds the fields of the new thing.
 */
const edit = z.discriminatedUnion("op", [
  z.object({ op: z.literal("add_page"), page: fields, after }),
  z.object({ op: z.literal("change_page"), page, fields }),
  z.object({ op: z.literal("move_page"), page, after }),
  z.object({ op: z.literal("delete_page"), page }),
  z.object({ op: z.literal("add_element"), page, element: fields }),
  z.object({ op: z.literal("change_element"), page, element, fields }),
  z.object({ op: z.literal("delete_element"), page, element }),
]);
const requests = {
  edit: z.object({ edits: z.array(edit).min(1).max(1000), is_trial: z.boolean().optional() }),
  faults: z.object({ pages: z.string().optional() }),
};

/** What agents do with decks. */
export function agentRoutes(
  backend: Backend,
  admit: (c: Context, role: ResourceRole) => { who: Actor; project: SlideProjectRow },
) {
  const { api, collaboration, storage } = backend;

  api.on("POST", withSlash(route(SLIDE.EDIT, "id")), async (c) => {
    // The body is awaited before admission, so the role and the project row are looked up once a
    // long upload has ended.
    const { edits, is_trial } = await readBody(c, requests.edit, MAX_EDIT_BYTES);
    const { who, project } = admit(c, "editor");
    const editDeck = (document: Doc, wanted: readonly SlideEdit[]) => {
      // Pages and busy elements are read together inside the document callback, so the edits are
      // judged by the state they are applied to.
      const [before, written] = [readPages(document), elementsWrittenIn(project)];
      const theme = projectThemeToSlideTheme(readMeta(document).theme);
      return { before, ...applyEdits(before, wanted, theme, (id) => written.has(id)) };
    };
    if (is_trial) {
      const look = (document: Doc) => editDeck(document, edits as SlideEdit[]);
      // A trial reads without writing: it answers the version the row has, no page ids, and the
      // elements that are busy now.
      const { busy } = collaboration.documents("slide").read(nameOf(project), look);
      return answer<typeof SLIDE.EDIT>(c, { version: project.version, page_ids: [], busy });
    }
    // Storing has to be awaited, which the callback given to writePages doesn't do, so it comes
    // first and the edits used below are those it answers.
    const { stored, fileIds } = await storeGiven(backend, who, project.id, edits as SlideEdit[]);
    // Filled from inside the callback, because writePages itself answers just the version.
    let [page_ids, busy] = [new Array<string>(), new Array<string>()];
    try {
      const version = await writePages(
        backend,
        project.id,
        (document) => {
          const { before, ...edited } = editDeck(document, stored);
          // Pages are compared as objects, not by content: one that comes back as the same object
          // counts as unchanged. With pages A, B, C before and A, B' after, B' is changed, C is
          // deleted and the order is A, B.
          const known = new Set(before);
          const order = edited.pages.map(({ id }) => id);
          page_ids = edited.edited;
          busy = edited.busy;
          return {
            changed: edited.pages.filter((each) => !known.has(each)),
            deleted: before.map(({ id }) => id).filter((id) => !order.includes(id)),
            order,
          };
        },
        { who, origin: who.run ? "agent" : "save" },
      );
      return answer<typeof SLIDE.EDIT>(c, { version, page_ids, busy });
    } catch (error) {
      // The write failed, so the files stored for it are discarded before the error goes on to the
      // caller.
      storage.discard(fileIds);
      throw error;
    }
  });

  api.on("GET", withSlash(route(SLIDE.FAULTS, "id")), async (c) => {
    const { who, project } = admit(c, "viewer");
    // "a,,b" gives a and b. Without the parameter this is undefined, while an empty parameter
    // gives an empty list.
    const pages = readQuery(c, requests.faults).pages?.split(",").filter(Boolean);
    const view = { projectId: project.id, userId: who.userId, language: languageOf(c), pages };
    return answer<typeof SLIDE.FAULTS>(c, { faults: await findDeckFaults(backend, view) });
  });

  /**
   * The elements in which somebody is writing. What goes on there would be lost: the text of an element is written as a
   * whole.
   */
  function elementsWrittenIn(project: SlideProjectRow): Set<string> {
    const people = collaboration.documents("slide").people(nameOf(project));
    return new Set(
      people.flatMap(({ cursor }) => {
        // The cursor is untyped here, so one that is null or has no string under "editing" adds
        // nothing.
        const editing = (cursor as { editing?: unknown } | null | undefined)?.editing;
        return typeof editing === "string" ? [editing] : [];
      }),
    );
  }
}
