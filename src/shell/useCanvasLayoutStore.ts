import { create } from "zustand";
import { changeOnly } from "#src/services/changeOnly.ts";
import { registerStoreReset } from "#src/services/resets.ts";
import { keepSpaces, type PerSpace, withoutSpace } from "./perSpace.ts";

/** Panes that stand together on the canvas, by their tab keys. */
export interface PaneGroup {
  id: string;
  tabKeys: string[];
}

interface CanvasLayoutState {
  groupsBySpace: PerSpace<PaneGroup[]>;
  clearSpaceLayout(spaceId: string): void;
  purgeStaleEntries(validSpaceIds: ReadonlySet<string>): void;
}

export const useCanvasLayoutStore = create<CanvasLayoutState>()((set) => ({
  groupsBySpace: {},
  clearSpaceLayout: (spaceId) =>
    set((state) => changeOnly(state, { groupsBySpace: withoutSpace(state.groupsBySpace, spaceId) })),
  purgeStaleEntries: (validSpaceIds) =>
    set((state) =>
      changeOnly(state, { groupsBySpace: keepSpaces(state.groupsBySpace, (id) => validSpaceIds.has(id)) }),
    ),
}));

registerStoreReset("canvas-layout", useCanvasLayoutStore);
