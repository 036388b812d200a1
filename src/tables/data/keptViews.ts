import { useMemo } from "react";
import { create } from "zustand";
import { persist } from "zustand/middleware";
import { useShallow } from "zustand/react/shallow";
import { without } from "#src/services/byId.ts";
import { PERSIST_KEYS, shareBetweenWindows, withPersistSafety } from "#src/services/persist.ts";
import { registerStoreReset } from "#src/services/resets.ts";
import {
  normalizeTableAppearance,
  readLegacyTableFontPrefs,
  type TableAppearance,
} from "./tableAppearance.ts";
import type { PersonalView } from "./types.ts";

/** What this computer remembers of a view, for the person alone. */
export interface KeptView {
  /** Groups that were folded, and by which fields they were made. */
  folded?: readonly string[];
  grouping?: string;
  openRows?: readonly string[];
  /** The person's own query and layout, while it is switched on. */
  personal?: PersonalView;
  /** Whether the view stands before the others. */
  isPinned?: boolean;
}

interface KeptViewsState {
  /** The one that changed last at the end. */
  views: Readonly<Record<string, KeptView>>;
  /** The view that each table was left with. */
  lastViews: Readonly<Record<string, string>>;
  /** The font of each table that has its own. */
  appearances: Readonly<Record<string, TableAppearance>>;
}

const KEPT = 200;
const SETTLE_MS = 1_000;

const useKeptViewsStore = create<KeptViewsState>()(
  persist(
    (): KeptViewsState => ({ views: {}, lastViews: {}, appearances: {} }),
    withPersistSafety({ name: PERSIST_KEYS.tables, version: 1, settleMs: SETTLE_MS }),
  ),
);
registerStoreReset("table-views", useKeptViewsStore);
shareBetweenWindows(useKeptViewsStore);

export const keptView = (viewId: string): KeptView => useKeptViewsStore.getState().views[viewId] ?? {};

/** Those of these views that stand before the others for this person. */
export const usePinnedViews = (viewIds: readonly string[]): readonly string[] =>
  useKeptViewsStore(useShallow(({ views }) => viewIds.filter((id) => views[id]?.isPinned)));

export function keepView(viewId: string, changes: KeptView): void {
  useKeptViewsStore.setState(({ views: { [viewId]: before, ...others } }) => ({
    views: latest({ ...others, [viewId]: { ...before, ...changes } }),
  }));
}

export const lastViewOf = (tableId: string): string | undefined =>
  useKeptViewsStore.getState().lastViews[tableId];

export function keepLastView(tableId: string, viewId: string): void {
  useKeptViewsStore.setState(({ lastViews }) => ({
    lastViews: latest({ ...without(lastViews, tableId), [tableId]: viewId }),
  }));
}

export function useTableAppearance(tableId: string): TableAppearance {
  const own = useKeptViewsStore(({ appearances }) => appearances[tableId]);
  return useMemo(() => (own ? normalizeTableAppearance(own) : readLegacyTableFontPrefs()), [own]);
}

export function keepAppearance(tableId: string, appearance: TableAppearance): void {
  useKeptViewsStore.setState(({ appearances }) => ({
    appearances: latest({ ...without(appearances, tableId), [tableId]: appearance }),
  }));
}

const latest = <Value>(values: Record<string, Value>): Record<string, Value> =>
  Object.fromEntries(Object.entries(values).slice(-KEPT));
