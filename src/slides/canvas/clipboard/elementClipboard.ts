import { useMemo } from "react";
import { create } from "zustand";
import { createElementId } from "#protocol/slides/ids.ts";
import type { SlideElement } from "#protocol/slides/model.ts";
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
