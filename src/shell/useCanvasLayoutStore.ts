/*
 * Holds pane groups by space id and takes a space's entry out when the "spaceGone" reset action
 * hands over its id. That action reaches the store through getState, outside of React. The store
 * also registers for the general reset under the same name.
 */
import { create } from "zustand";
import { type ById, without } from "#src/services/byId.ts";
import { changeOnly } from "#src/services/changeOnly.ts";
import { registerResetAction, registerStoreReset } from "#src/services/resets.ts";

/** Panes that stand together on the canvas, by their tab keys. */
export interface PaneGroup {
  id: string;
  tabKeys: string[];
}

interface CanvasLayoutState {
  groupsBySpace: ById<PaneGroup[]>;
  clearSpaceLayout(spaceId: string): void;
}

export const useCanvasLayoutStore = create<CanvasLayoutState>()((set) => ({
  groupsBySpace: {},
  clearSpaceLayout: (spaceId) =>
    set((state) => changeOnly(state, { groupsBySpace: without(state.groupsBySpace, spaceId) })),
}));

registerStoreReset("canvas-layout", useCanvasLayoutStore);
registerResetAction("canvas-layout", "spaceGone", (spaceId) =>
  useCanvasLayoutStore.getState().clearSpaceLayout(spaceId),
);
