import type { ContextTabItem } from "../contextRegistry.ts";
import { isSameOrder } from "./closeGuard.ts";

/** The tabs of one tab strip, and what happens to them. Whatever changes nothing answers the same scope. */
export interface TabScope {
  /** Nothing while the scope shows its home instead of a tab. */
  activeKey: string | null;
  order: readonly string[];
  items: TabItems;
  /** Tabs that the person closed: they come back when the person opens them, not when a source reports them. */
  closedKeys: readonly string[];
}

export type TabItems = Readonly<Record<string, ContextTabItem>>;

const NO_KEYS: readonly string[] = [];
export const EMPTY_SCOPE: TabScope = { activeKey: null, order: NO_KEYS, items: {}, closedKeys: NO_KEYS };

export const isEmpty = ({ activeKey, order, items }: TabScope) =>
  activeKey === null && order.length === 0 && Object.keys(items).length === 0;

/** A new tab stands right behind the active one. */
export function withTab(scope: TabScope, item: ContextTabItem, activate: boolean): TabScope {
  const { tabKey } = item;
  const isNew = !scope.order.includes(tabKey);
  return changed(scope, {
    activeKey: activate ? tabKey : scope.activeKey,
    order: isNew ? inserted(scope.order, tabKey, scope.activeKey) : scope.order,
    items: withItem(scope.items, item),
    closedKeys: without(scope.closedKeys, [tabKey]),
  });
}

export function withItem(items: TabItems, item: ContextTabItem): TabItems {
  const stored = items[item.tabKey];
  return stored && isSameItem(stored, item) ? items : { ...items, [item.tabKey]: item };
}

function inserted(order: readonly string[], tabKey: string, anchor: string | null): string[] {
  const place = anchor === null ? -1 : order.indexOf(anchor);
  return place < 0 ? [...order, tabKey] : order.toSpliced(place + 1, 0, tabKey);
}

/** Without the active tab, the next one of the order becomes active, or `fallback` where one is named. */
export function withoutTabs(scope: TabScope, tabKeys: readonly string[], fallback?: string | null): TabScope {
  const order = without(scope.order, tabKeys);
  const { activeKey } = scope;
  const isActiveGone = activeKey !== null && tabKeys.includes(activeKey);
  return changed(scope, {
    order,
    items: withoutItems(scope.items, tabKeys),
    activeKey: isActiveGone ? (fallback === undefined ? successor(scope, order) : fallback) : activeKey,
  });
}

function successor({ order, activeKey }: TabScope, remaining: readonly string[]): string | null {
  const place = order.indexOf(activeKey!);
  return place < 0 ? null : (remaining[Math.min(place, remaining.length - 1)] ?? null);
}

/** The same tab under another key, as a file that was saved under another name. */
export function withRenamedTab(scope: TabScope, oldKey: string, newKey: string, newId: string): TabScope {
  const item = scope.items[oldKey];
  const items = withoutItems(scope.items, [oldKey]);
  const order = without(scope.order, oldKey === newKey ? [] : [newKey]);
  return changed(scope, {
    activeKey: scope.activeKey === oldKey ? newKey : scope.activeKey,
    order: order.includes(oldKey) ? order.map((key) => (key === oldKey ? newKey : key)) : order,
    items: item
      ? {
          ...items,
          [newKey]: { ...item, tabKey: newKey, id: newId, originTabKey: item.originTabKey ?? oldKey },
        }
      : items,
  });
}

/** Both scopes in one. Where both know something, the first one wins. */
export function joined(scope: TabScope, other: TabScope): TabScope {
  return changed(scope, {
    activeKey: scope.activeKey ?? other.activeKey,
    order: [...scope.order, ...without(other.order, scope.order)],
    items: { ...other.items, ...scope.items },
  });
}

/**
 * Every key of the order has its item, and the active tab is one of them. Only the tab that the person just chose
 * may still wait for its item.
 */
export function repaired(scope: TabScope, awaitedKey: string | null): TabScope {
  const { activeKey, items } = scope;
  const kept = scope.order.filter((key) => items[key] || key === awaitedKey);
  const isActiveLost = activeKey !== null && Boolean(items[activeKey]) && !kept.includes(activeKey);
  const order = isActiveLost ? [...kept, activeKey] : kept;
  return changed(scope, {
    order,
    activeKey: activeKey === null || order.includes(activeKey) ? activeKey : (order[0] ?? null),
  });
}

/** The scope with these changes, or itself when they change nothing. */
export function changed(scope: TabScope, patch: Partial<TabScope>): TabScope {
  const next = { ...scope, ...patch };
  if (isSameOrder(next.order, scope.order)) next.order = scope.order;
  if (isSameOrder(next.closedKeys, scope.closedKeys)) next.closedKeys = scope.closedKeys;
  const isSame = (Object.keys(next) as (keyof TabScope)[]).every((name) => next[name] === scope[name]);
  return isSame ? scope : next;
}

export const without = (keys: readonly string[], gone: readonly string[]): readonly string[] =>
  keys.some((key) => gone.includes(key)) ? keys.filter((key) => !gone.includes(key)) : keys;

function withoutItems(items: TabItems, tabKeys: readonly string[]): TabItems {
  if (!tabKeys.some((key) => Object.hasOwn(items, key))) return items;
  return Object.fromEntries(Object.entries(items).filter(([key]) => !tabKeys.includes(key)));
}

/** Items hold only what JSON can say, with their fields in the order in which they were made. */
const isSameItem = (one: ContextTabItem, other: ContextTabItem) =>
  JSON.stringify(one) === JSON.stringify(other);
