import { create } from "zustand";
import { changeOnly } from "#src/services/changeOnly.ts";
import { registerStoreReset } from "#src/services/resets.ts";
import type { ContextTab } from "./contextRegistry.ts";
import { keepSpaces, type PerSpace, withoutSpace } from "./perSpace.ts";

interface TabsState {
  /** By tab scope: a space id, or a kind and an id joined by a colon ("conversation:…"). */
  activeKeyBySpace: PerSpace<string | null>;
  itemsBySpace: PerSpace<Readonly<Record<string, ContextTab>>>;
  clearSpaceTabs(scopeKey: string): void;
  /** Drops what belongs to spaces that are gone; scopes of another kind stay. */
  purgeStaleEntries(validSpaceIds: ReadonlySet<string>): void;
}

/** Which tabs are open anywhere in the workbench. */
export const useSpaceContextTabsStore = create<TabsState>()((set) => ({
  activeKeyBySpace: {},
  itemsBySpace: {},
  clearSpaceTabs: (scopeKey) =>
    set((state) =>
      changeOnly(state, {
        activeKeyBySpace: withoutSpace(state.activeKeyBySpace, scopeKey),
        itemsBySpace: withoutSpace(state.itemsBySpace, scopeKey),
      }),
    ),
  purgeStaleEntries(validSpaceIds) {
    const isKept = (scopeKey: string) => scopeKey.includes(":") || validSpaceIds.has(scopeKey);
    set((state) =>
      changeOnly(state, {
        activeKeyBySpace: keepSpaces(state.activeKeyBySpace, isKept),
        itemsBySpace: keepSpaces(state.itemsBySpace, isKept),
      }),
    );
  },
}));

registerStoreReset("context-tabs", useSpaceContextTabsStore);
