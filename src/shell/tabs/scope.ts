import type { ContextTabItem } from "../contextRegistry.ts";
import { isSameOrder } from "./closeGuard.ts";
import {
  insertAlong,
  insertBeside,
  keepParts,
  renamePart,
  splitKeys,
  type SplitNode,
  type SplitSide,
} from "../splits.ts";

/** The tabs of one tab strip, and what happens to them. Whatever changes nothing answers the same scope. */
export interface TabScope {
  /** The tab that shows; nothing while the scope shows its home instead. */
  activeKey: string | null;
  order: readonly string[];
  items: TabItems;
  /** Tabs that the person closed: they come back when the person opens them, not when a source reports them. */
  closedKeys: readonly string[];
  /** Tabs that show side by side. In the order they stand together, too. */
  splits: readonly SplitNode[];
  /** What the person closed lately, the last one at the end. */
  closed: readonly ClosedTab[];
}

/** A closed tab with what it takes to bring it back to its place. */
export interface ClosedTab extends ContextTabItem {
  closedAt: number;
  before: Pick<TabScope, "order" | "splits">;
}

export type TabItems = Readonly<Record<string, ContextTabItem>>;

const NO_KEYS: readonly string[] = [];
export const EMPTY_SCOPE: TabScope = {
  activeKey: null,
  order: NO_KEYS,
  items: {},
  closedKeys: NO_KEYS,
  splits: [],
  closed: [],
};

/**
 * Which tab of a scope shows. Where the person has chosen none, what an agent opened is there to be looked at, unless a
 * home shows.
 */
export const shownKeyOf = ({ activeKey, order }: TabScope, hasHome: boolean): string | null =>
  activeKey ?? (hasHome ? undefined : order[0]) ?? null;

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
    closed: withoutClosed(scope.closed, tabKey),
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

/**
 * A scope without these tabs. When the active one goes, the one beside it or else the next one of the order becomes
 * active, or `fallback` where one is named.
 */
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

function successor(scope: TabScope, remaining: readonly string[]): string | null {
  const activeKey = scope.activeKey!;
  const split = splitOf(scope, activeKey);
  const beside = split && splitKeys(split).filter((key) => remaining.includes(key));
  if (beside?.length) return nextTo(splitKeys(split!).indexOf(activeKey), beside);
  return nextTo(scope.order.indexOf(activeKey), remaining);
}

/** The tab that stands now where the lost one stood. */
const nextTo = (place: number, remaining: readonly string[]) =>
  place < 0 ? null : (remaining[Math.min(place, remaining.length - 1)] ?? null);

export const splitOf = ({ splits }: TabScope, tabKey: string) =>
  splits.find((split) => splitKeys(split).includes(tabKey));

/** Most panes beside each other: more leave no room to work in any of them. */
export const MAX_SPLIT_TABS = 3;

/** Shows the tab beside another one, or along all that show with it. The same scope when there is no room for it. */
export function withSplitTab(
  scope: TabScope,
  besideKey: string,
  tabKey: string,
  side: SplitSide,
  isAlongAll = false,
): TabScope {
  if (besideKey === tabKey || ![besideKey, tabKey].every((key) => scope.order.includes(key))) return scope;
  const alone = withoutSplitTab(scope, tabKey);
  const split = splitOf(alone, besideKey) ?? { key: besideKey };
  if (splitKeys(split).length >= MAX_SPLIT_TABS) return scope;
  const grown = isAlongAll ? insertAlong(split, tabKey, side) : insertBeside(split, besideKey, tabKey, side);
  return changed(scope, { splits: [...alone.splits.filter((other) => other !== split), grown] });
}

/** The tab stands alone again. */
export const withoutSplitTab = (scope: TabScope, tabKey: string) =>
  changed(scope, { splits: keptSplits(scope.splits, (key) => key !== tabKey) });

/** The tab shows where the other one does, as large as that, which stands alone then. */
export function withTabInPlace(scope: TabScope, tabKey: string, replacedKey: string): TabScope {
  const alone = withoutSplitTab(scope, tabKey);
  return changed(alone, { splits: alone.splits.map((split) => renamePart(split, replacedKey, tabKey)) });
}

/** How many closed tabs are remembered: more than anybody remembers having closed. */
const MOST_CLOSED = 20;
/** How many neighbours a closed tab remembers: one of those that stood to its left is likely to be there still. */
const MOST_NEIGHBOURS = 10;

/** Remembers the tab that was closed, and where it stood `before`. */
export function withClosedTab(scope: TabScope, tab: ContextTabItem, before: TabScope): TabScope {
  const { tabKey } = tab;
  const split = splitOf(before, tabKey);
  const closed: ClosedTab = {
    ...tab,
    closedAt: Date.now(),
    before: {
      order: before.order.slice(0, before.order.indexOf(tabKey) + 1).slice(-MOST_NEIGHBOURS),
      splits: split ? [split] : [],
    },
  };
  return changed(scope, { closed: [...withoutClosed(scope.closed, tabKey), closed].slice(-MOST_CLOSED) });
}

/** The closed tabs without this one; the same list when it isn't among them. */
export const withoutClosed = (closed: readonly ClosedTab[], tabKey: string): readonly ClosedTab[] =>
  closed.some((tab) => tab.tabKey === tabKey) ? closed.filter((tab) => tab.tabKey !== tabKey) : closed;

/** The tab where it was `before`, and beside the same ones where these still stand as it left them. */
export function withTabBackInPlace(scope: TabScope, { tabKey, before }: ClosedTab): TabScope {
  const others = without(scope.order, [tabKey]);
  const left = before.order.slice(0, before.order.indexOf(tabKey)).findLast((key) => others.includes(key));
  const order = others.toSpliced(left === undefined ? 0 : others.indexOf(left) + 1, 0, tabKey);

  const [split] = before.splits;
  const rest = split && keepParts(split, (key) => key !== tabKey);
  const [neighbour] = rest ? splitKeys(rest) : [];
  if (neighbour === undefined || !others.includes(neighbour)) return changed(scope, { order });
  const now = splitOf(scope, neighbour);
  const isAsLeft = JSON.stringify(now ?? { key: neighbour }) === JSON.stringify(rest);
  const splits = isAsLeft ? [...scope.splits.filter((other) => other !== now), split!] : scope.splits;
  return changed(scope, { order, splits });
}

function keptSplits(splits: readonly SplitNode[], isKept: (tabKey: string) => boolean): readonly SplitNode[] {
  const kept = splits.map((split) => keepParts(split, isKept));
  if (kept.every((split, index) => split === splits[index])) return splits;
  return kept.filter((split) => split !== undefined && splitKeys(split).length > 1) as SplitNode[];
}

/** The same tab under another key, as a file that was saved under another name. */
export function withRenamedTab(
  scope: TabScope,
  oldKey: string,
  newKey: string,
  newId: string,
  meta?: ContextTabItem["meta"],
): TabScope {
  const item = scope.items[oldKey];
  const renamed = item && {
    ...item,
    tabKey: newKey,
    id: newId,
    ...(meta && { meta }),
    originTabKey: item.originTabKey ?? oldKey,
  };
  // a tab that already had the new key shows the same resource
  const rest = withoutSplitTab(scope, newKey);
  return changed(rest, {
    activeKey: scope.activeKey === oldKey ? newKey : scope.activeKey,
    order: without(scope.order, [newKey]).map((key) => (key === oldKey ? newKey : key)),
    items: renamed ? { ...withoutItems(scope.items, [oldKey]), [newKey]: renamed } : scope.items,
    splits: rest.splits.map((split) => renamePart(split, oldKey, newKey)),
  });
}

/** Joins two scopes into one. Where both know something, the first one wins. */
export function joined(scope: TabScope, other: TabScope): TabScope {
  return changed(scope, {
    activeKey: scope.activeKey ?? other.activeKey,
    order: [...scope.order, ...without(other.order, scope.order)],
    items: { ...other.items, ...scope.items },
    splits: [...scope.splits, ...keptSplits(other.splits, (key) => !scope.order.includes(key))],
    closed: [...other.closed, ...scope.closed].slice(-MOST_CLOSED),
  });
}

/** What another window made of the tabs, with those that may not go from here: each stays at its place. */
export function withKeptTabs(theirs: TabScope, own: TabScope, mayNotGo: (key: string) => boolean): TabScope {
  const kept = own.order.filter((key) => own.items[key] && !theirs.order.includes(key) && mayNotGo(key));
  return changed(theirs, {
    order: kept.reduce((order, key) => order.toSpliced(own.order.indexOf(key), 0, key), theirs.order),
    items: kept.reduce((items, key) => withItem(items, own.items[key]!), theirs.items),
  });
}

/**
 * Every key of the order has its item, the active tab is one of them, and those that show side by side stand side
 * by side. Only the tab that the person just chose may still wait for its item.
 */
export function repaired(scope: TabScope, awaitedKey: string | null): TabScope {
  const { activeKey, items } = scope;
  const kept = scope.order.filter((key) => items[key] || key === awaitedKey);
  const isActiveLost = activeKey !== null && Boolean(items[activeKey]) && !kept.includes(activeKey);
  const splits = keptSplits(scope.splits, (key) => kept.includes(key));
  const order = splits.reduce(together, isActiveLost ? [...kept, activeKey] : kept);
  return changed(scope, {
    order,
    splits,
    activeKey: activeKey === null || order.includes(activeKey) ? activeKey : (order[0] ?? null),
  });
}

/** The order of the tabs with those of a split together, where the first of them stood. */
function together(order: readonly string[], split: SplitNode): string[] {
  const keys = splitKeys(split);
  const first = order.findIndex((key) => keys.includes(key));
  const others = (part: readonly string[]) => part.filter((key) => !keys.includes(key));
  return [...order.slice(0, first), ...keys, ...others(order.slice(first))];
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
