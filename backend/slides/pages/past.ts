/*
 * Turns a deck into text for the history, and that text back into a preview or into pages of the
 * deck. All three methods share one JSON shape: `read` writes it from the settled page rows and
 * the project row, `preview` and `restore` parse it without checking, so text kept earlier must
 * stay readable when the shape changes. Restoring goes through `writePages`, like other writes
 * from outside the editors.
 */
import { createPageId } from "#protocol/slides/ids.ts";
import type { SlidePage, SlidePreset, SlideTheme } from "#protocol/slides/model.ts";
import { readPageOrder, withStoredFiles } from "#protocol/slides/document.ts";
import { slidePagesToProjectPages } from "#protocol/slides/record.ts";
import type { Backend } from "../../core/backend.ts";
import type { ResourceKind } from "../../core/resourceDesk.ts";
import { nameOf } from "../catalog/names.ts";
import { assetsOf } from "../catalog/records.ts";
import { findProject } from "../schema.ts";
import { readStoredPages } from "./settle.ts";
import { writePages } from "./writePages.ts";

/** What the history keeps: all that is drawn. What the deck is called stays out of it. */
interface KeptDeck {
  pages: SlidePage[];
  theme: SlideTheme;
  canvas: { width: number; height: number; preset: SlidePreset };
}

export const deckPast = (backend: Backend): NonNullable<ResourceKind["past"]> => ({
  read(id) {
    const pages = readStoredPages(backend, id);
    // A page with just two keys and no elements counts as blank, one with a third field doesn't.
    // `every` is true for an empty list, so a deck without pages is blank, too.
    const isBlank = pages.every((page) => Object.keys(page).length === 2 && page.elements.length === 0);
    const project = findProject(backend.db, id);
    if (isBlank || !project) return null;
    const { theme, canvas_width: width, canvas_height: height, preset } = project;
    // The row holds the theme as JSON text. Unparsed, it would be encoded twice.
    const kept: KeptDeck = { pages, theme: JSON.parse(theme), canvas: { width, height, preset } };
    return JSON.stringify(kept);
  },
  preview(id, content) {
    const { pages: kept, theme, canvas } = JSON.parse(content) as KeptDeck;
    const project = findProject(backend.db, id);
    // a picture may have been on its way to the server then
    const pages = project
      ? backend.collaboration
          .documents("slide")
          .read(nameOf(project), (document) => withStoredFiles(document, kept))
      : kept;
    // Pages, canvas and theme come from the kept text, the assets from a lookup by the deck's id.
    return {
      type: "slide",
      pages: slidePagesToProjectPages(pages),
      page_count: pages.length,
      canvas_width: canvas.width,
      canvas_height: canvas.height,
      preset: canvas.preset,
      theme,
      assets: assetsOf(backend, id),
    };
  },
  async restore(who, id, content, isPart) {
    const { pages, theme, canvas } = JSON.parse(content) as KeptDeck;
    const write = { who, origin: "version" } as const;
    // A part comes back under new ids, so it overwrites no page, and the deck's theme and canvas
    // stay as they are.
    if (isPart) return void (await writePages(backend, id, { changed: pages.map(asNew) }, write));
    const order = pages.map((page) => page.id);
    const kept = new Set(order);
    // A function, since the pages to delete depend on the document at the moment of writing. With
    // a and b kept and a, c, b in the deck, c goes and the order becomes a, b.
    const all = (document: Parameters<typeof readPageOrder>[0]) => ({
      changed: pages,
      deleted: readPageOrder(document).filter((each) => !kept.has(each)),
      order,
      meta: { theme, canvas },
    });
    await writePages(backend, id, all, write);
  },
});

/** An earlier page as a new one, which comes beside the page that it was once. */
const asNew = (page: SlidePage): SlidePage => ({ ...page, id: createPageId() });
