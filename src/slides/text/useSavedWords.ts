import { useState } from "react";
import type { SlideElement, SlideElementUpdate } from "#protocol/slides/model.ts";
import { useDeck } from "../store/deckScope.tsx";
import { keepInHistory } from "../sync/leftPages.ts";

/**
 * Puts what somebody has written in an element into the deck. When others have deleted it under their hands, it comes back
 * with these words, and they write on. What stood on a page that has gone, or in another place that has (`isPlaceGone`), is
 * in the history.
 */
export function useSavedWords(
  element: SlideElement,
): (updates: SlideElementUpdate, isPlaceGone?: boolean) => void {
  const { store } = useDeck();
  const [pageId] = useState(() => store.getState().currentPage()?.id ?? "");
  return (updates, isPlaceGone = false) => {
    const { presentation, addElement, updateElement, setEditing } = store.getState();
    const at = presentation?.pages.findIndex(({ id }) => id === pageId) ?? -1;
    const page = presentation?.pages[at];
    const isThere = page?.elements.some(({ id }) => id === element.id);
    if (isThere && !isPlaceGone) return updateElement(element.id, updates);
    const written = { ...element, ...updates } as SlideElement;
    if (!presentation) return;
    if (!page || isThere) return void keepInHistory(presentation.id, [{ id: pageId, elements: [written] }]);
    addElement(written, at);
    setEditing(element.id);
  };
}
