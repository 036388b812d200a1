/*
 * Holds, in memory, which tab each space shows beside its active one, and drops a space's entry
 * when the `spaceGone` action brings its id.
 */
import { create } from "zustand";
import { type ById, without } from "#src/services/byId.ts";
import { changeOnly } from "#src/services/changeOnly.ts";
import { registerResetAction, registerStoreReset } from "#src/services/resets.ts";

interface SplitState {
  /** The tab that a space shows beside its active one. */
  splitTabKeyBySpace: ById<string>;
  clearSplit(spaceId: string): void;
}

export const useSpaceSplitStore = create<SplitState>()((set) => ({
  splitTabKeyBySpace: {},
  clearSplit: (spaceId) =>
    set((state) => changeOnly(state, { splitTabKeyBySpace: without(state.splitTabKeyBySpace, spaceId) })),
}));

registerStoreReset("space-split", useSpaceSplitStore);
// The store is read when the action runs, so the current splits are changed.
registerResetAction("space-split", "spaceGone", (spaceId) =>
  useSpaceSplitStore.getState().clearSplit(spaceId),
);
