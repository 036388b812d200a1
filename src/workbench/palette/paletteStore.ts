import { create } from "zustand";
import { registerStoreReset } from "#src/services/resets.ts";

/** The command that opens the palette, which doesn't list it itself. */
export const PALETTE_COMMAND = "palette.open";

interface PaletteState {
  isOpen: boolean;
  /** How often the palette was opened. Each opening begins anew, also while the last one is still fading away. */
  openings: number;
  /** What was typed before the search itself had loaded. */
  firstWords: string;
  setOpen(isOpen: boolean): void;
}

/** Whether the search of the whole window is open. */
export const usePaletteStore = create<PaletteState>()((set) => ({
  isOpen: false,
  openings: 0,
  firstWords: "",
  setOpen: (isOpen) =>
    set(({ openings }) => ({ isOpen, ...(isOpen && { openings: openings + 1, firstWords: "" }) })),
}));

registerStoreReset("palette", usePaletteStore);
