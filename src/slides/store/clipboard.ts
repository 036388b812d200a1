import { create } from "zustand";
import type { SlidePage } from "#protocol/slides/model.ts";
import { registerStoreReset } from "#src/services/resets.ts";

/** A copied page, for all decks that are open. */
export const useSlidePageClipboard = create<{ page: SlidePage | null }>(() => ({ page: null }));
registerStoreReset("slides:pageClipboard", useSlidePageClipboard);
