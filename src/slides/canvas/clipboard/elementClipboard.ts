import { useMemo } from "react";
import { create } from "zustand";
import { createElementId } from "#protocol/slides/ids.ts";
import { groundOfPage } from "#protocol/slides/inks.ts";
import type { SlideAnimation, SlideElement } from "#protocol/slides/model.ts";
import { withoutPageLinks } from "#protocol/slides/pageLinks.ts";
import { seenOn } from "#protocol/slides/pageBackground.ts";
import { projectPageToSlidePage } from "#protocol/slides/record.ts";
import { isSame } from "#protocol/slides/same.ts";
import { normalizeHexColor } from "#protocol/slides/themeColors.ts";
import { inTheme } from "#protocol/slides/themeNames.ts";
import { isRecord } from "#src/bridge/values.ts";
import { registerStoreReset } from "#src/services/resets.ts";
import {
  type CopiedFrom,
  copiedFrom,
  keepCopiedPage,
  readCopiedFrom,
  useSlidePageClipboard,
} from "../../store/clipboard.ts";
import { copyAnimations, copyElements } from "../../store/copies.ts";
import type { Deck } from "../../store/deck.ts";
import { editInStep } from "../../store/editInStep.ts";
import { useDeck } from "../../store/deckScope.tsx";

const OFFSET = 20;

/** Where copied elements lay: words are written so that they can be read there, and much moves in its turn. */
interface Origin extends CopiedFrom {
  paper?: string | undefined;
  animations?: readonly SlideAnimation[] | undefined;
}

interface SlideClipboard {
  items: readonly SlideElement[];
  /** Whether the elements were cut, and come back to where they lay. */
  isCutting: boolean;
  /** Grows with each paste, so that copies don't cover each other. */
  pasteOffset: number;
  /** Tells this content from what other programs have copied since. */
  id: string;
  /** The place from which it was copied; missing where nobody has said it. */
  from?: Origin | undefined;
  setItems: (items: readonly SlideElement[], isCutting?: boolean, from?: Origin) => void;
  incrementPasteOffset: (by: number) => void;
  setNotCutting: () => void;
}

/** Copied elements, for all decks that are open. */
export const useSlideClipboardStore = create<SlideClipboard>((set) => ({
  items: [],
  isCutting: false,
  pasteOffset: 0,
  id: "",
  setItems: (items, isCutting = false, from) =>
    set({ items, isCutting, pasteOffset: 0, id: createElementId(), from }),
  incrementPasteOffset: (by) => set(({ pasteOffset }) => ({ pasteOffset: pasteOffset + by })),
  setNotCutting: () => set({ isCutting: false }),
}));
registerStoreReset("slides:elementClipboard", useSlideClipboardStore);

/** HTML for the clipboard of the system, by which they get into other windows; other programs see `words`. */
export function packClipboard(words = ""): string {
  const { id, items, from } = useSlideClipboardStore.getState();
  return packed({ id, items, ...from }, words);
}

/** The same for the page that was copied last. */
export function packPage(words = ""): string {
  const { id, page, from } = useSlidePageClipboard.getState();
  return packed({ id, page, ...from }, words);
}

function packed(content: object, words: string): string {
  const holder = document.createElement("div");
  holder.dataset["norvaneSlideElements"] = JSON.stringify(content);
  holder.innerHTML = words;
  return holder.outerHTML;
}

/** Makes what was copied in any window the content of this one's clipboard; false where there is nothing of the kind. */
export function unpackClipboard(html: string): boolean {
  const content = readPacked(html);
  const { id, items, paper, animations: effects } = content;
  if (typeof id !== "string" || !id || !items) return false;
  if (id === useSlideClipboardStore.getState().id) return true;
  // any page of the web may have written it
  const { elements, animations } = projectPageToSlidePage({ elements: items, animations: effects });
  if (elements.length === 0) return false;
  const deck = readCopiedFrom(content);
  const from = deck && { ...deck, paper: normalizeHexColor(paper), animations };
  useSlideClipboardStore.setState({ id, items: elements, isCutting: false, pasteOffset: 0, from });
  return true;
}

/** The same for a page. */
export function unpackPage(html: string): boolean {
  const content = readPacked(html);
  const { id, page } = content;
  const from = readCopiedFrom(content);
  if (typeof id !== "string" || !id || !isRecord(page) || !from) return false;
  if (id !== useSlidePageClipboard.getState().id) keepCopiedPage(projectPageToSlidePage(page), from, id);
  return true;
}

function readPacked(html: string): Readonly<Record<string, unknown>> {
  if (!html.includes("data-norvane-slide-elements")) return {};
  // a document in which nothing runs or loads
  const holder = new DOMParser()
    .parseFromString(html, "text/html")
    .querySelector<HTMLElement>("[data-norvane-slide-elements]");
  try {
    const content: unknown = JSON.parse(holder?.dataset["norvaneSlideElements"] ?? "");
    return isRecord(content) ? content : {};
  } catch {
    return {};
  }
}

/** What the clipboard can do on one deck. */
export function slideClipboard(deck: Deck) {
  const clipboard = useSlideClipboardStore.getState;
  const selected = () => deck.store.getState().selectedElements();
  const origin = (): Origin => {
    const { presentation, currentPage } = deck.store.getState();
    const page = currentPage()!;
    const from = copiedFrom(presentation!, { elements: selected() });
    return { ...from, paper: groundOfPage(page, from.theme), animations: page.animations };
  };

  function copy() {
    if (selected().length > 0) clipboard().setItems(selected(), false, origin());
  }

  function cut() {
    const free = selected().filter(({ locked }) => !locked);
    if (free.length === 0) return;
    clipboard().setItems(free, true, origin());
    editInStep(deck, ({ deleteElements }) => deleteElements(free.map(({ id }) => id)));
  }

  function paste() {
    const { items, isCutting, from, incrementPasteOffset, setNotCutting } = clipboard();
    const { presentation, currentPage } = deck.store.getState();
    const page = currentPage();
    if (items.length === 0 || !presentation || !page) return;
    if (isCutting) setNotCutting();
    else incrementPasteOffset(OFFSET);
    const { pasteOffset } = clipboard();
    const { copies: made, idOf } = copyElements(items);
    const isOwn = !from?.deckId || from.deckId === presentation.id;
    const copies = (isOwn ? made : withoutPageLinks({ elements: made }).elements).map((element) => ({
      ...element,
      x: element.x + pasteOffset,
      y: element.y + pasteOffset,
      locked: false,
    }));
    const { theme } = presentation;
    const own = from && !isSame(from.theme, theme) ? inTheme(copies, from.theme, theme) : copies;
    const isElsewhere = from && from.paper !== groundOfPage(page, theme);
    const seen = isElsewhere ? seenOn(page, own, theme, { beneath: page.elements }) : own;
    const animations = copyAnimations(from?.animations, idOf);
    editInStep(deck, ({ addElements, bringFonts }) => {
      addElements(seen, deck.store.getState().currentPageIndex, animations);
      bringFonts(from?.fonts ?? []);
    });
  }

  return {
    copy,
    cut,
    paste,
    quickDuplicate() {
      copy();
      paste();
    },
  };
}

export function useSlideClipboard() {
  const deck = useDeck();
  const actions = useMemo(() => slideClipboard(deck), [deck]);
  const hasClipboard = useSlideClipboardStore(({ items }) => items.length > 0);
  return { ...actions, hasClipboard };
}
