import { create } from "zustand";
import { registerStoreReset } from "#src/services/resets.ts";

/** The project that the project navigation has selected. */
export const useProjectStore = create<{ selectedProjectId: string | null }>()(() => ({
  selectedProjectId: null,
}));

registerStoreReset("projects", useProjectStore);
