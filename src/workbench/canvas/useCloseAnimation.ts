import { useEffect, useState } from "react";
import type { ContextTabItem } from "#src/shell/contextRegistry.ts";
import type { TabScope } from "#src/shell/useSpaceContextTabsStore.ts";

/** How long a tab takes to leave: as long as `--animate-tab-out`. */
const LEAVING_MS = 120;

export interface LeavingTab {
  item: ContextTabItem;
  /** The tab behind which it stood; nothing for the first one. */
  behind: string | null;
}

/** The tabs that have just been closed: they give their room back to the others step by step. */
export function useCloseAnimation(scopeKey: string, { order, items }: TabScope): readonly LeavingTab[] {
  const [before, setBefore] = useState({ scopeKey, order, items });
  const [leaving, setLeaving] = useState<readonly LeavingTab[]>([]);
  if (before.scopeKey !== scopeKey || before.order !== order || before.items !== items) {
    setBefore({ scopeKey, order, items });
    const gone = before.scopeKey === scopeKey ? closedTabs(before, { order, items }) : [];
    // one that was opened again stands there itself
    const still = before.scopeKey === scopeKey ? leaving.filter(({ item }) => !items[item.tabKey]) : [];
    if (gone.length > 0 || still.length !== leaving.length) setLeaving([...still, ...gone]);
  }
  useEffect(() => {
    if (leaving.length === 0) return undefined;
    const timer = setTimeout(() => setLeaving([]), LEAVING_MS);
    return () => clearTimeout(timer);
  }, [leaving]);
  return leaving;
}

type Tabs = Pick<TabScope, "order" | "items">;

function closedTabs(before: Tabs, now: Tabs): LeavingTab[] {
  // the same tab under another key, as of a file that was renamed
  const origins = new Set(Object.values(now.items).map(({ originTabKey }) => originTabKey));
  return before.order.flatMap((tabKey, place) => {
    const item = before.items[tabKey];
    if (!item || now.items[tabKey] || origins.has(item.originTabKey ?? tabKey)) return [];
    return { item, behind: before.order.slice(0, place).findLast((key) => now.items[key]) ?? null };
  });
}
