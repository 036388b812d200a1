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
  /** From which deck they come. */
  deckId: string;
  /** Tells this content from what other programs have copied since. */
  id: string;
  setItems: (items: readonly SlideElement[], isCutting?: boolean, deckId?: string) => void;
  incrementPasteOffset: (by: number) => void;
  setNotCutting: () => void;
}

/** Copied elements, for all decks that are open. */
export const useSlideClipboardStore = create<SlideClipboard>((set) => ({
  items: [],
  isCutting: false,
  pasteOffset: 0,
  deckId: "",
  id: "",
  setItems: (items, isCutting = false, deckId = "") =>
    set({ items, isCutting, deckId, pasteOffset: 0, id: createElementId() }),
  incrementPasteOffset: (by) => set(({ pasteOffset }) => ({ pasteOffset: pasteOffset + by })),
  setNotCutting: () => set({ isCutting: false }),
}));
registerStoreReset("slides:elementClipboard", useSlideClipboardStore);

/** What can be done with it on one deck. */
export function slideClipboard(deck: Deck) {
  const clipboard = useSlideClipboardStore.getState;
  const selected = () => deck.store.getState().selectedElements();
  const deckId = () => deck.store.getState().presentation?.id;

  function copy() {
    if (selected().length > 0) clipboard().setItems(selected(), false, deckId());
  }

  function cut() {
    const free = selected().filter(({ locked }) => !locked);
    if (free.length === 0) return;
    clipboard().setItems(free, true, deckId());
    editInStep(deck, ({ deleteElements }) => deleteElements(free.map(({ id }) => id)));
  }

  /** `items` are those of the clipboard, where something in them had to be changed for this deck. */
  function paste(items = clipboard().items) {
    const { isCutting, incrementPasteOffset, setNotCutting } = clipboard();
    if (items.length === 0 || deckId() === undefined) return;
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
