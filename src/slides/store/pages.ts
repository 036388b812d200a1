/*
 * Adds, deletes, copies, moves and sets up the pages of a deck. Changes to the list go through
 * `editPages`, with `withPageLinks` given the list before and after, and changes to one page go
 * through `editPage`. Actions that change the list or the current page call `writeOpenTexts`, and
 * `pages()` reads the state anew each time, so that what was written is in the list they build on.
 * They also work out which page is current afterwards.
 */
import { createPageId } from "#protocol/slides/ids.ts";
import type { SlidePage } from "#protocol/slides/model.ts";
import {
  normalizeSlideElement,
  normalizeSlideLayout,
  normalizeTurningMode,
} from "#protocol/slides/normalize.ts";
import { surroundingsAt } from "#protocol/slides/newPage.ts";
import { pageInTheme, withBackground } from "#protocol/slides/pageBackground.ts";
import { withoutPageLinks, withPageLinks } from "#protocol/slides/pageLinks.ts";
import { writeOpenTexts } from "../text/flushEvent.ts";
import { copiedFrom, keepCopiedPage, useSlidePageClipboard } from "./clipboard.ts";
import { copyPage } from "./copies.ts";
import { NOT_WRITING, type SlideEditorActions, type StoreTools } from "./state.ts";

const NOTHING_CHOSEN = { selectedElementIds: [], ...NOT_WRITING };

type PageActions = Pick<
  SlideEditorActions,
  | "setCurrentPage"
  | "addPage"
  | "deletePage"
  | "duplicatePage"
  | "reorderPages"
  | "updatePageBackground"
  | "updatePageRemark"
  | "updatePageLayout"
  | "updatePageTurningMode"
  | "setPageShown"
  | "updatePageMasterElements"
  | "copyPage"
  | "cutPage"
  | "pastePageAfter"
>;

export function pageActions({ get, set, editPages, editPage }: StoreTools): PageActions {
  const pages = () => get().presentation?.pages ?? [];

  /** The new page is the current one. */
  function insert(page: SlidePage, at: number) {
    if (!get().presentation) return;
    writeOpenTexts();
    // Holds the place within the list: with 4 pages, 10 becomes 4, the end, and -3 becomes 0.
    const place = Math.min(Math.max(at, 0), pages().length);
    editPages(withPageLinks(pages(), pages().toSpliced(place, 0, page)), {
      currentPageIndex: place,
      ...NOTHING_CHOSEN,
    });
  }

  /** Sets a field of a page; undefined takes it away. */
  function setField<Field extends keyof SlidePage>(
    index: number,
    field: Field,
    value: SlidePage[Field] | undefined,
  ) {
    editPage(index, (page) => {
      // Compares by identity, so an equal but new object or list counts as a change.
      if (page[field] === value) return undefined;
      const changed = { ...page, [field]: value };
      // Takes the key itself away from the copy, as a key with undefined would still be there.
      if (value === undefined) delete changed[field];
      return changed;
    });
  }

  function deletePage(index: number) {
    writeOpenTexts();
    const before = get().currentPageIndex;
    // The last page can't be deleted, so a deck with pages keeps at least one.
    if (pages().length < 2 || !pages()[index]) return;
    // Keeps the same page in sight: at 3, deleting page 1 gives 2. If the current page goes, the
    // next one takes its place, or the one before at the end: of 4 pages, deleting 3 at 3 gives 2.
    const current = before > index ? before - 1 : Math.min(before, pages().length - 2);
    editPages(withPageLinks(pages(), pages().toSpliced(index, 1)), {
      currentPageIndex: current,
      ...(before === index && NOTHING_CHOSEN),
    });
  }

  function keepPage(index: number) {
    writeOpenTexts();
    const page = pages()[index];
    // A page can only be found in an open deck, so the presentation is there.
    if (page) keepCopiedPage(page, copiedFrom(get().presentation!, page));
  }

  return {
    setCurrentPage(index) {
      // words that come later would be looked for on the new page
      writeOpenTexts();
      if (pages()[index]) set({ currentPageIndex: index, ...NOTHING_CHOSEN });
    },
    addPage(afterIndex = pages().length - 1) {
      const around = surroundingsAt(pages(), afterIndex + 1);
      // An `afterIndex` of -1 puts the page first, which is also the default in a deck without
      // pages.
      insert({ id: createPageId(), elements: [], ...around }, afterIndex + 1);
    },
    deletePage,
    duplicatePage(index) {
      const page = pages()[index];
      if (page) insert(copyPage(page), index + 1);
    },
    reorderPages(from, to) {
      writeOpenTexts();
      const page = pages()[from];
      if (!page || !pages()[to] || from === to) return;
      const { currentPageIndex: current } = get();
      // The current page is followed to its new index: at 2, a move from 0 to 3 gives 1; at 1, a
      // move from 3 to 0 gives 2. The selection can stay, as the page is the same.
      const followed =
        current === from
          ? to
          : current - Number(current > from && current <= to) + Number(current >= to && current < from);
      editPages(withPageLinks(pages(), pages().toSpliced(from, 1).toSpliced(to, 0, page)), {
        currentPageIndex: followed,
        ...NOT_WRITING,
      });
    },

    updatePageBackground(index, background) {
      const theme = get().presentation?.theme;
      editPage(index, (page) =>
        !theme || page.background === background ? undefined : withBackground(page, background, theme),
      );
    },
    // An empty remark takes the field away.
    updatePageRemark: (index, remark) => setField(index, "remark", remark || undefined),
    updatePageLayout: (index, layout) => setField(index, "layout", normalizeSlideLayout(layout)),
    updatePageTurningMode: (index, mode) => setField(index, "turningMode", normalizeTurningMode(mode)),
    setPageShown: (index, isShown) => setField(index, "slideType", isShown ? undefined : "hidden"),
    updatePageMasterElements: (index, elements) =>
      setField(
        index,
        "masterElements",
        elements?.length ? elements.map((element) => normalizeSlideElement(element)) : undefined,
      ),

    copyPage: keepPage,
    cutPage(index) {
      // Asked before copying, since `deletePage` would refuse and the clipboard would already hold
      // a page that wasn't cut. The copy comes first, because afterwards the index means another
      // page.
      if (pages().length < 2) return;
      keepPage(index);
      deletePage(index);
    },
    pastePageAfter(index) {
      const { page, from } = useSlidePageClipboard.getState();
      const { presentation, bringFonts } = get();
      if (!page || !from || !presentation) return;
      // Links stay only within the same deck, and a source without a deck id counts as the same.
      const own = !from.deckId || from.deckId === presentation.id ? page : withoutPageLinks(page);
      insert(copyPage(pageInTheme(own, from.theme, presentation.theme)), index + 1);
      // `bringFonts` reads the deck again, so it builds on the one that already has the new page.
      bringFonts(from.fonts);
    },
  };
}
