import { create } from "zustand";
import { changeOnly } from "#src/services/changeOnly.ts";
import { registerStoreReset } from "#src/services/resets.ts";
import { keepSpaces, type PerSpace, withoutSpace } from "./perSpace.ts";

interface SplitState {
  /** The tab that a space shows beside its active one. */
  splitTabKeyBySpace: PerSpace<string>;
  clearSplit(spaceId: string): void;
  purgeStaleEntries(validSpaceIds: ReadonlySet<string>): void;
}

export const useSpaceSplitStore = create<SplitState>()((set) => ({
  splitTabKeyBySpace: {},
  clearSplit: (spaceId) =>
    set((state) =>
      changeOnly(state, { splitTabKeyBySpace: withoutSpace(state.splitTabKeyBySpace, spaceId) }),
    ),
  purgeStaleEntries: (validSpaceIds) =>
    set((state) =>
      changeOnly(state, {
        splitTabKeyBySpace: keepSpaces(state.splitTabKeyBySpace, (id) => validSpaceIds.has(id)),
      }),
    ),
}));

registerStoreReset("space-split", useSpaceSplitStore);
