import { useMemo } from "react";
import { create } from "zustand";
import { createElementId } from "#protocol/slides/ids.ts";
import type { SlideElement } from "#protocol/slides/model.ts";
import { projectPageToSlidePage } from "#protocol/slides/record.ts";
import { isRecord } from "#src/bridge/values.ts";
import { registerStoreReset } from "#src/services/resets.ts";
import { copyElements } from "../../store/copies.ts";
import type { Deck } from "../../store/deck.ts";
import { editInStep } from "../../store/editInStep.ts";
import { useDeck } from "../../store/deckScope.tsx";

const OFFSET = 20;

interface SlideClipboard {
  items: readonly SlideElement[];
  /** They were cut, and come back to where they lay. */
  isCutting: boolean;
  /** Grows with each paste, so that copies don't cover each other. */
  pasteOffset: number;
  /** Tells this content from what other programs have copied since. */
  id: string;
  setItems: (items: readonly SlideElement[], isCutting?: boolean) => void;
  incrementPasteOffset: (by: number) => void;
  setNotCutting: () => void;
}

/** Copied elements, for all decks that are open. */
export const useSlideClipboardStore = create<SlideClipboard>((set) => ({
  items: [],
  isCutting: false,
  pasteOffset: 0,
  id: "",
  setItems: (items, isCutting = false) => set({ items, isCutting, pasteOffset: 0, id: createElementId() }),
  incrementPasteOffset: (by) => set(({ pasteOffset }) => ({ pasteOffset: pasteOffset + by })),
  setNotCutting: () => set({ isCutting: false }),
}));
registerStoreReset("slides:elementClipboard", useSlideClipboardStore);

/** HTML for the clipboard of the system, by which they get into other windows; other programs see `words`. */
export function packClipboard(words = ""): string {
  const { id, items } = useSlideClipboardStore.getState();
  const holder = document.createElement("div");
  holder.dataset["norvaneSlideElements"] = JSON.stringify({ id, items });
  holder.innerHTML = words;
  return holder.outerHTML;
}

/** Makes what was copied in any window the content of this one's clipboard; false where there is nothing of the kind. */
export function unpackClipboard(html: string): boolean {
  const { id, items } = readPacked(html);
  if (typeof id !== "string" || !id) return false;
  if (id === useSlideClipboardStore.getState().id) return true;
  // any page of the web may have written it
  const { elements } = projectPageToSlidePage({ elements: items });
  if (elements.length === 0) return false;
  useSlideClipboardStore.setState({ id, items: elements, isCutting: false, pasteOffset: 0 });
  return true;
}

function readPacked(html: string): { id?: unknown; items?: unknown } {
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

/** What can be done with it on one deck. */
export function slideClipboard(deck: Deck) {
  const clipboard = useSlideClipboardStore.getState;
  const selected = () => deck.store.getState().selectedElements();

  function copy() {
    if (selected().length > 0) clipboard().setItems(selected());
  }

  function cut() {
    const free = selected().filter(({ locked }) => !locked);
    if (free.length === 0) return;
    clipboard().setItems(free, true);
    editInStep(deck, ({ deleteElements }) => deleteElements(free.map(({ id }) => id)));
  }

  function paste() {
    const { items, isCutting, incrementPasteOffset, setNotCutting } = clipboard();
    if (items.length === 0 || !deck.store.getState().presentation) return;
    if (isCutting) setNotCutting();
    else incrementPasteOffset(OFFSET);
    const { pasteOffset } = clipboard();
    const copies = copyElements(items).copies.map((element) => ({
      ...element,
      x: element.x + pasteOffset,
      y: element.y + pasteOffset,
      locked: false,
    }));
    editInStep(deck, ({ addElements }) => addElements(copies));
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
