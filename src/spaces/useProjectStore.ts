import { create } from "zustand";
import { registerResetAction, registerStoreReset } from "#src/services/resets.ts";

/** The project that the project navigation has selected. */
export const useProjectStore = create<{ selectedProjectId: string | null }>()(() => ({
  selectedProjectId: null,
}));

registerStoreReset("projects", useProjectStore);
registerResetAction("projects", "spaceGone", (spaceId) =>
  useProjectStore.setState((state) =>
    state.selectedProjectId === spaceId ? { selectedProjectId: null } : state,
  ),
);
