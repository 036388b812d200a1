import { create } from "zustand";

/** Conversations of other tools that were opened from this machine; readers load the list again on a change. */
export const useExternalArchiveIndexStore = create<{ version: number; bump(): void }>()((set) => ({
  version: 0,
  bump: () => set(({ version }) => ({ version: version + 1 })),
}));
