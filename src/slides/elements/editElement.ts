import type { SlideElementUpdate } from "#protocol/slides/model.ts";
import type { Deck } from "../store/deck.ts";

/** One act of the person, and so one step to undo. */
export function editElement({ store, history }: Deck, id: string, updates: SlideElementUpdate): void {
  const { presentation, updateElement } = store.getState();
  if (presentation) history.getState().pushSnapshot(presentation.pages);
  updateElement(id, updates);
}
