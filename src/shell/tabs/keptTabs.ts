import { isRecord, strings } from "#src/bridge/values.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { mapValues } from "#src/services/byId.ts";
import { createLogger } from "#src/services/log.ts";
import { noteFullStorage } from "#src/services/persist.ts";
import { keepInWindow, readFromWindow } from "#src/services/windowMemory.ts";
import { type ClosedTab, isEmpty, MAX_SPLIT_TABS, repaired, type TabScope } from "./scope.ts";
import { readSplits } from "../splits.ts";
import { readTabItem, withoutTransientMeta } from "./tabItem.ts";
import { isTabKey } from "./tabKeys.ts";

/**
 * Tabs on this computer, each scope under a key of its own: windows that work in different conversations don't get
 * in each other's way. Every key belongs to one account, so that a session that expires costs nobody their tabs.
 */

const PREFIX = "norvane:tabs:";

/** Less than half of what the windows may store: what people write needs room, too. */
const MOST_CHARACTERS = 2_000_000;

const log = createLogger("KeptTabs");

/** Stays known while the account is being left, when its tabs are still to be removed. */
let owner = "";

function keyOf(scopeKey: string): string {
  owner = accounts().userId() ?? owner;
  return `${PREFIX}${owner}:${scopeKey}`;
}

export function keepScope(scopeKey: string, scope: TabScope): void {
  // another window may stand at another one of these tabs, and write later
  keepInWindow(keyOf(scopeKey), scope.activeKey);
  const isNothing = isEmpty(scope) && scope.closedKeys.length === 0 && scope.closed.length === 0;
  try {
    if (isNothing) localStorage.removeItem(keyOf(scopeKey));
    else
      localStorage.setItem(
        keyOf(scopeKey),
        JSON.stringify({
          ...scope,
          items: mapValues(scope.items, withoutTransientMeta),
          keptAt: Date.now(),
          closed: scope.closed.map((tab) => ({ ...tab, meta: withoutTransientMeta(tab).meta })),
        }),
      );
  } catch (error) {
    log.error("the tabs live only as long as this window:", error);
    noteFullStorage();
  }
}

/** The kept tabs of all scopes of the person who is here. */
export function readScopes(): Record<string, TabScope> {
  const own = keyOf("");
  const keys = Object.keys(localStorage).filter((key) => key.startsWith(own));
  const records = new Map(keys.map((key) => [key, localStorage.getItem(key) ?? ""]));
  for (const key of longUnused(records, MOST_CHARACTERS)) {
    records.delete(key);
    localStorage.removeItem(key);
  }
  return Object.fromEntries(
    [...records].map(([key, record]) => {
      const scope = readScope(record);
      const shown = readFromWindow(key);
      const isThere = shown === null || scope.order.some((tabKey) => tabKey === shown);
      return [key.slice(own.length), isThere ? { ...scope, activeKey: shown as string | null } : scope];
    }),
  );
}

/** Which records to give up so that all have room. Some more go along, as this shall happen seldom. */
export function longUnused(records: ReadonlyMap<string, string>, mostCharacters: number): string[] {
  const sizeOf = ([key, record]: [string, string]) => key.length + record.length;
  let size = [...records].reduce((sum, entry) => sum + sizeOf(entry), 0);
  if (size <= mostCharacters) return [];
  const keptAt = new Map([...records].map(([key, record]) => [key, Number(parse(record)["keptAt"]) || 0]));
  const oldestFirst = [...records].toSorted(([one], [other]) => keptAt.get(one)! - keptAt.get(other)!);
  return oldestFirst.flatMap((entry) => {
    if (size <= mostCharacters * 0.75) return [];
    size -= sizeOf(entry);
    return entry[0];
  });
}

/** Tells what this person does with their tabs in another window; null where a scope has come to its end. */
export function watchScopes(onChange: (scopeKey: string, scope: TabScope | null) => void): void {
  window.addEventListener("storage", ({ key, newValue }) => {
    const own = keyOf("");
    if (key?.startsWith(own)) onChange(key.slice(own.length), newValue === null ? null : readScope(newValue));
  });
}

/**
 * Drops the kept tabs of the person who signs out; of everybody when a start finds a sign-out half done and knows no
 * name.
 */
export function dropScopes(): void {
  const own = owner ? keyOf("") : PREFIX;
  for (const key of Object.keys(localStorage)) if (key.startsWith(own)) localStorage.removeItem(key);
}

/** Reads as much as can be read: a damaged part costs no tab that another part still knows. */
function readScope(record: string): TabScope {
  const { activeKey, order, items, closedKeys, splits, closed } = parse(record);
  const stored = isRecord(items) ? items : {};
  const keys = [...new Set([...strings(order), ...Object.keys(stored)])].filter(isTabKey);
  const scope = {
    activeKey: isTabKey(activeKey) ? activeKey : null,
    order: keys,
    items: Object.fromEntries(keys.map((key) => [key, readTabItem(key, stored[key])!])),
    closedKeys: strings(closedKeys),
    splits: readSplits(splits, MAX_SPLIT_TABS),
    closed: Array.isArray(closed) ? closed.flatMap(readClosedTab) : [],
  };
  return repaired(scope, null);
}

function readClosedTab(value: unknown): ClosedTab[] {
  const { tabKey, closedAt, before } = isRecord(value) ? value : {};
  const item = isTabKey(tabKey) && readTabItem(tabKey, value);
  if (!item) return [];
  const { order, splits } = isRecord(before) ? before : {};
  const place = { order: strings(order), splits: readSplits(splits, MAX_SPLIT_TABS) };
  return [{ ...item, closedAt: Number(closedAt) || 0, before: place }];
}

function parse(record: string): Record<string, unknown> {
  try {
    const parsed: unknown = JSON.parse(record);
    return isRecord(parsed) ? parsed : {};
  } catch (error) {
    log.error("the tabs of a conversation can't be read:", error);
    return {};
  }
}
