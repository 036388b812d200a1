import { create } from "zustand";

/** The project that the project navigation has selected. */
export const useProjectStore = create<{ selectedProjectId: string | null }>()(() => ({
  selectedProjectId: null,
}));
