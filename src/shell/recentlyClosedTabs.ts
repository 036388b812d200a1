import { create } from "zustand";
import { type ById, without } from "#src/services/byId.ts";
import { registerStoreReset } from "#src/services/resets.ts";
import type { ContextTabItem } from "./contextRegistry.ts";
import { onScopeMoved, type TabScope, useSpaceContextTabsStore } from "./useSpaceContextTabsStore.ts";

/** More than anybody remembers having closed. */
const KEPT_PER_SCOPE = 20;

/** The tabs that the person closed, the last one at the end. */
export const useRecentlyClosedTabsStore = create<{ closedByScope: ById<readonly ContextTabItem[]> }>()(
  () => ({
    closedByScope: {},
  }),
);

registerStoreReset("recently-closed-tabs", useRecentlyClosedTabsStore);

onScopeMoved((from, to) =>
  useRecentlyClosedTabsStore.setState(({ closedByScope: { [from]: moved, ...closedByScope } }) => ({
    closedByScope: moved
      ? { ...closedByScope, [to]: [...moved, ...(closedByScope[to] ?? [])] }
      : closedByScope,
  })),
);

/** The tabs among which each of them stood. */
const scopesBefore = new WeakMap<ContextTabItem, TabScope>();

export function rememberClosedTab(scopeKey: string, tab: ContextTabItem, before: TabScope): void {
  scopesBefore.set(tab, before);
  const { closedByScope } = useRecentlyClosedTabsStore.getState();
  const others = (closedByScope[scopeKey] ?? []).filter(({ tabKey }) => tabKey !== tab.tabKey);
  const closed = [...others, tab].slice(-KEPT_PER_SCOPE);
  useRecentlyClosedTabsStore.setState({ closedByScope: { ...closedByScope, [scopeKey]: closed } });
}

/** Opens the tab that was closed last, where it was, or another one of them; false when there is none. */
export function reopenClosedTab(scopeKey: string, tabKey?: string): boolean {
  const { closedByScope } = useRecentlyClosedTabsStore.getState();
  const closed = closedByScope[scopeKey] ?? [];
  const last = tabKey === undefined ? closed.at(-1) : closed.find((tab) => tab.tabKey === tabKey);
  if (!last) return false;
  const rest = closed.filter((tab) => tab !== last);
  useRecentlyClosedTabsStore.setState({
    closedByScope:
      rest.length > 0 ? { ...closedByScope, [scopeKey]: rest } : without(closedByScope, scopeKey),
  });
  const { openResourceTab, bringBackInPlace } = useSpaceContextTabsStore.getState();
  openResourceTab(scopeKey, last);
  const before = scopesBefore.get(last);
  if (tabKey === undefined && before) bringBackInPlace(scopeKey, last.tabKey, before);
  return true;
}
