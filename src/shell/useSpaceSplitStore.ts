import { create } from "zustand";
import { type ById, keepEntries, without } from "#src/services/byId.ts";
import { changeOnly } from "#src/services/changeOnly.ts";
import { registerResetAction, registerStoreReset } from "#src/services/resets.ts";

interface SplitState {
  /** The tab that a space shows beside its active one. */
  splitTabKeyBySpace: ById<string>;
  clearSplit(spaceId: string): void;
  purgeStaleEntries(validSpaceIds: ReadonlySet<string>): void;
}

export const useSpaceSplitStore = create<SplitState>()((set) => ({
  splitTabKeyBySpace: {},
  clearSplit: (spaceId) =>
    set((state) => changeOnly(state, { splitTabKeyBySpace: without(state.splitTabKeyBySpace, spaceId) })),
  purgeStaleEntries: (validSpaceIds) =>
    set((state) =>
      changeOnly(state, {
        splitTabKeyBySpace: keepEntries(state.splitTabKeyBySpace, (id) => validSpaceIds.has(id)),
      }),
    ),
}));

registerStoreReset("space-split", useSpaceSplitStore);
registerResetAction("space-split", "spaceGone", (spaceId) =>
  useSpaceSplitStore.getState().clearSplit(spaceId),
);
