import { create } from "zustand";
import { createElementId } from "#protocol/slides/ids.ts";
import type { SlidePage, SlideTheme } from "#protocol/slides/model.ts";
import { registerStoreReset } from "#src/services/resets.ts";

interface CopiedPage {
  page: SlidePage | null;
  /** Of the deck from which it comes. */
  theme: SlideTheme | null;
  /** Tells it from what was copied in another window. */
  id: string;
}

/** A copied page, for all decks that are open. */
export const useSlidePageClipboard = create<CopiedPage>(() => ({ page: null, theme: null, id: "" }));
registerStoreReset("slides:pageClipboard", useSlidePageClipboard);

export const keepCopiedPage = (page: SlidePage, theme: SlideTheme, id: string = createElementId()): void =>
  useSlidePageClipboard.setState({ page, theme, id });
