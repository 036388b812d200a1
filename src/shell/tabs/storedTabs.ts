import { isPlainObject, isRecord } from "#src/bridge/values.ts";
import { mapValues } from "#src/services/byId.ts";
import { type ContextTabItem, contextRegistry } from "../contextRegistry.ts";
import { EMPTY_SCOPE, repaired, type TabItems, type TabScope } from "./scope.ts";
import { readSplit, type SplitNode } from "./splits.ts";
import { buildTabKey, currentType, parseTabKey, readTabKey } from "./tabKeys.ts";

/** What stands in the storage: the maps of the store, each by scope. */
export interface TabsRecord {
  activeKeyBySpace: Readonly<Record<string, string | null>>;
  tabOrderBySpace: Readonly<Record<string, readonly string[]>>;
  itemsBySpace: Readonly<Record<string, TabItems>>;
  explicitClosedTabKeysByScope: Readonly<Record<string, readonly string[]>>;
  splitsBySpace: Readonly<Record<string, readonly SplitNode[]>>;
}

/** A tab as the store keeps it: nothing in it that the storage would lose. */
export function readTabItem(key: unknown, value: unknown): ContextTabItem | undefined {
  const tabKey = readTabKey(key);
  if (!tabKey) return undefined;
  const { type, id, title, meta, originTabKey } = isRecord(value) ? value : {};
  const plainMeta = plain(meta);
  const origin = readTabKey(originTabKey);
  const parsed = parseTabKey(tabKey)!;
  return {
    tabKey,
    type: typeof type === "string" ? currentType(type) : parsed.type,
    id: typeof id === "string" ? id : parsed.id,
    ...(typeof title === "string" && { title }),
    ...(plainMeta && { meta: plainMeta }),
    ...(origin && { originTabKey: origin }),
  };
}

/** What JSON can say of an object; nothing of one that is empty or holds itself. */
function plain(meta: unknown): Record<string, unknown> | undefined {
  if (!isPlainObject(meta)) return undefined;
  try {
    const copy = JSON.parse(JSON.stringify(meta)) as Record<string, unknown>;
    return Object.keys(copy).length > 0 ? copy : undefined;
  } catch {
    return undefined;
  }
}

/** Reads as much as can be read: a damaged part costs no tab that another part still knows. */
export function readTabsRecord(record: unknown): TabsRecord {
  const maps = mapsOf(isRecord(record) ? record : {});
  const scopeKeys = [...new Set(Object.values(maps).flatMap((map) => Object.keys(map)))];
  const scopes = scopeKeys.map((key) => [key, readScope(mapValues(maps, (map) => map[key]))] as const);
  const by = <Value>(read: (scope: TabScope) => Value) =>
    Object.fromEntries(scopes.map(([key, scope]) => [key, read(scope)]));
  return {
    activeKeyBySpace: by((scope) => scope.activeKey),
    tabOrderBySpace: by((scope) => scope.order),
    itemsBySpace: by((scope) => scope.items),
    explicitClosedTabKeysByScope: by((scope) => scope.closedKeys),
    splitsBySpace: by((scope) => scope.splits),
  };
}

type Fields = Record<string, unknown>;

type Part = "active" | "order" | "items" | "closed" | "splits";

function readScope({ active, order, items, closed, splits }: Record<Part, unknown>): TabScope {
  const entries = Object.entries(isRecord(items) ? items : {});
  const tabs = entries.map(([key, value]) => readTabItem(key, value)).filter((item) => item !== undefined);
  const ordered = readTabKeys(order);
  const known = new Map(
    [...ordered.map((key) => readTabItem(key, {})!), ...tabs].map((tab) => [tab.tabKey, tab]),
  );
  const scope = {
    ...EMPTY_SCOPE,
    activeKey: readTabKey(active) ?? null,
    order: [...new Set([...ordered, ...known.keys()])],
    items: Object.fromEntries(known),
    closedKeys: readTabKeys(closed),
    splits: Array.isArray(splits) ? splits.map(readSplit).filter((split) => split !== undefined) : [],
  };
  return repaired(scope, null);
}

/** A list, or what a list has become on its way: an object with the keys as its values or names. */
function readTabKeys(value: unknown): string[] {
  const entries: unknown[] = Array.isArray(value) ? value : isRecord(value) ? listOf(value) : [];
  return [...new Set(entries.map(readTabKey).filter((key) => key !== undefined))];
}

function listOf(value: Fields): unknown[] {
  const values = Object.values(value).map((entry) => (isRecord(entry) ? entry["tabKey"] : entry));
  return values.every((entry) => typeof entry === "string") ? values : Object.keys(value);
}

/** Once the scopes were projects, and open tables had a list of their own. */
function mapsOf(record: Fields): Record<Part, Fields> {
  const map = (name: string): Fields => (isRecord(record[name]) ? record[name] : {});
  const orders = { ...map("tabOrderByProject"), ...map("tabOrderBySpace") };
  for (const [scopeKey, tableIds] of Object.entries(map("openTableTabsByProject"))) {
    const tables = Array.isArray(tableIds) ? tableIds.map((id) => buildTabKey("kivdata", String(id))) : [];
    orders[scopeKey] = [...readTabKeys(orders[scopeKey]), ...tables];
  }
  return {
    active: { ...map("activeTabByProject"), ...map("activeKeyByProject"), ...map("activeKeyBySpace") },
    order: orders,
    items: { ...map("itemsByProject"), ...map("itemsBySpace") },
    closed: map("explicitClosedTabKeysByScope"),
    splits: map("splitsBySpace"),
  };
}

/** What serves one opening only, as the place in a file to which a link led, isn't kept. */
export function withoutTransientMeta(items: TabItems): TabItems {
  return mapValues(items, lasting);
}

function lasting(item: ContextTabItem): ContextTabItem {
  const transient = contextRegistry.getHandler(item.type)?.transientMeta;
  if (!item.meta || !transient?.some((name) => Object.hasOwn(item.meta!, name))) return item;
  const { meta, ...rest } = item;
  const kept = Object.entries(meta).filter(([name]) => !transient.includes(name));
  return kept.length > 0 ? { ...rest, meta: Object.fromEntries(kept) } : rest;
}
