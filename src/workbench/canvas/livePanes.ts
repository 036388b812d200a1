import { isDraftScopeKey } from "#src/shell/conversationScopes.ts";
import type { TabScope } from "#src/shell/useSpaceContextTabsStore.ts";

/** A tab whose pane exists, in sight or behind what shows. */
export interface LivePane {
  /** Stays the same when the tab gets another key or moves to another scope, so that nothing in it loads anew. */
  id: number;
  /** The pane's space; nothing in a Drive. */
  spaceId: string | null;
  scopeKey: string;
  tabKey: string;
  /** The key under which the tab was opened. */
  originTabKey: string;
}

/** Panes that stay as they are behind those that show, in the whole window. Each may hold a large document. */
const KEPT_PANES = 12;

interface Around {
  /** The tabs that show, in the scope that the window is in. */
  shown: readonly string[];
  spaceId: string | null;
  scopeKey: string;
  scopes: Readonly<Record<string, Pick<TabScope, "items">>>;
  /** Whether a pane lives on without being seen. */
  isKeptAlive: (pane: LivePane) => boolean;
  isUnsaved: (tabKey: string) => boolean;
}

/**
 * The panes that exist from now on, the latest first: those that show, and the last ones that showed before them, also
 * in other tasks. One with unsaved changes never goes for want of room.
 */
export function nextLivePanes(before: readonly LivePane[], around: Around): readonly LivePane[] {
  const { shown, spaceId, scopeKey, scopes, isKeptAlive, isUnsaved } = around;
  const open = before.flatMap((pane) => followTab(pane, around) ?? []);
  let lastId = Math.max(0, ...before.map(({ id }) => id));
  const inSight = shown.flatMap((tabKey) => {
    const item = scopes[scopeKey]?.items[tabKey];
    // it is on its way
    if (!item) return [];
    const existing = open.find((pane) => pane.scopeKey === scopeKey && pane.tabKey === tabKey);
    const { originTabKey = tabKey } = item;
    return existing ?? { id: ++lastId, spaceId, scopeKey, tabKey, originTabKey };
  });
  const behind = open.filter((pane) => !inSight.includes(pane) && isKeptAlive(pane));
  const next = [...inSight, ...behind.filter(({ tabKey }, index) => index < KEPT_PANES || isUnsaved(tabKey))];
  const isSame = next.length === before.length && next.every((pane, index) => pane === before[index]);
  return isSame ? before : next;
}

/** The pane at the place where its tab is now; nothing when that was closed. */
function followTab(pane: LivePane, { scopeKey, scopes }: Around): LivePane | undefined {
  const { items } = scopes[pane.scopeKey] ?? {};
  if (items?.[pane.tabKey]) return pane;
  const renamed = Object.values(items ?? {}).find((item) => item.originTabKey === pane.originTabKey);
  if (renamed) return { ...pane, tabKey: renamed.tabKey };
  // the first message of a new task takes its tabs along
  const hasMoved = isDraftScopeKey(pane.scopeKey) && scopes[scopeKey]?.items[pane.tabKey];
  return hasMoved ? { ...pane, scopeKey } : undefined;
}
