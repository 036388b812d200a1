import { create } from "zustand";
import { registerStoreReset } from "#src/services/resets.ts";

/** Not listed in the palette itself. */
export const PALETTE_COMMAND = "palette.open";

/** Whether the search of the whole window is open. */
export const usePaletteStore = create<{ isOpen: boolean; setOpen(isOpen: boolean): void }>()((set) => ({
  isOpen: false,
  setOpen: (isOpen) => set({ isOpen }),
}));

registerStoreReset("palette", usePaletteStore);
