import { create } from "zustand";
import { type ById, without } from "#src/services/byId.ts";
import { changeOnly } from "#src/services/changeOnly.ts";
import { registerResetAction, registerStoreReset } from "#src/services/resets.ts";
import type { ContextTab } from "./contextRegistry.ts";

interface TabsState {
  /** By tab scope: a space id, or a kind and an id joined by a colon ("conversation:…"). */
  activeKeyBySpace: ById<string | null>;
  itemsBySpace: ById<Readonly<Record<string, ContextTab>>>;
  clearSpaceTabs(scopeKey: string): void;
}

/** Which tabs are open anywhere in the workbench. */
export const useSpaceContextTabsStore = create<TabsState>()((set) => ({
  activeKeyBySpace: {},
  itemsBySpace: {},
  clearSpaceTabs: (scopeKey) =>
    set((state) =>
      changeOnly(state, {
        activeKeyBySpace: without(state.activeKeyBySpace, scopeKey),
        itemsBySpace: without(state.itemsBySpace, scopeKey),
      }),
    ),
}));

registerStoreReset("context-tabs", useSpaceContextTabsStore);
registerResetAction("context-tabs", "spaceGone", (spaceId) =>
  useSpaceContextTabsStore.getState().clearSpaceTabs(spaceId),
);
