import { writeOpenTexts } from "../text/flushEvent.ts";
import type { Deck } from "./deck.ts";
import type { SlideEditorActions } from "./state.ts";

/** Does something to the deck that the person can take back as one step. */
export function editInStep({ store, history }: Deck, edit: (actions: SlideEditorActions) => void): void {
  writeOpenTexts();
  const { presentation } = store.getState();
  if (!presentation) return;
  history.getState().pushSnapshot(presentation.pages);
  edit(store.getState());
}

/** Takes the last step back, or does it again. */
export function goThroughSteps({ store, history }: Deck, way: "undo" | "redo"): void {
  const { presentation, applyHistoryPages } = store.getState();
  const pages = history.getState()[way](presentation?.pages ?? []);
  if (pages) applyHistoryPages(pages);
}
