import { create } from "zustand";
import type { Unsubscribe } from "#protocol/host/envelope.ts";
import { accounts, onOrganizationChange } from "#src/services/accountsPort.ts";
import { type ById, without as withoutKey } from "#src/services/byId.ts";
import { createLogger } from "#src/services/log.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { moveInWindow } from "#src/services/windowMemory.ts";
import { type ContextTabItem, contextRegistry } from "./contextRegistry.ts";
import { draftScopeKey, isDraftScopeKey } from "./conversationScopes.ts";
import { resize, type SplitSide } from "./splits.ts";
import { type ActiveKeyWriter, arbitrateActiveKeyChange, type NavigationIntent } from "./tabs/arbitration.ts";
import { dropScopes, keepScope, readScopes, watchScopes } from "./tabs/keptTabs.ts";
import {
  changed,
  EMPTY_SCOPE,
  isEmpty,
  joined,
  repaired,
  splitOf,
  type TabScope,
  withClosedTab,
  withItem,
  withKeptTabs,
  withSplitTab,
  without,
  withoutClosed,
  withoutSplitTab,
  withoutTabs,
  withRenamedTab,
  withTab,
  withTabBackInPlace,
  withTabInPlace,
} from "./tabs/scope.ts";
import { readTabItem } from "./tabs/tabItem.ts";
import { buildTabKey, isTabKey } from "./tabs/tabKeys.ts";
import { traceWorkspaceEvent } from "./trace.ts";
import { isUnsaved } from "./unsavedResources.ts";

export { MAX_SPLIT_TABS, shownKeyOf, splitOf, type TabScope } from "./tabs/scope.ts";

export interface OpenTab {
  type: string;
  id: string;
  title?: string;
  meta?: Readonly<Record<string, unknown>>;
  /** Whether the tab stays in the background, and doesn't come back when the person has closed it. */
  silent?: boolean;
  /** Whether to bring the tab back silently, too: somebody has asked for it since. */
  isAskedFor?: boolean;
}

interface SetActiveOptions {
  /** Who wants the tab to be active; by default the person. */
  writer?: ActiveKeyWriter;
  reason?: string;
  /** What `getNavigationRevision` answered when the writer's work began. */
  expectedRevision?: number;
}

interface TabsState {
  /**
   * The scopes by their keys (`conversationScopes.ts`); one without tabs may be missing. `useTabScope` reads one of
   * them.
   */
  scopes: ById<TabScope>;

  /** Opens the tab or goes to it; title and meta are those given now. */
  openResourceTab(scopeKey: string, tab: OpenTab): void;
  /** Like `openResourceTab`, but what the tab already knows of the table stays. */
  openTableTab(
    scopeKey: string,
    tableId: string,
    activate?: boolean,
    meta?: OpenTab["meta"],
    title?: string,
  ): void;
  /**
   * Makes a tab the active one, and answers whether it is now: a late answer may not take the person away from another
   * one.
   */
  setActiveKey(scopeKey: string, tabKey: string | null, options?: SetActiveOptions): boolean;
  getActiveKey(scopeKey: string): string | null;
  getNavigationRevision(scopeKey: string): number;
  setTabOrder(scopeKey: string, tabKeys: readonly string[]): void;

  /** The end of `closeContextTab`, which asks and tells the tab's type. */
  closeTab(scopeKey: string, tabKey: string, fallbackActiveKey?: string | null): void;
  /** `closeTab` for what the person closed: only the person brings it back. */
  closeExplicitTab(scopeKey: string, tabKey: string, fallbackActiveKey?: string | null): void;
  recordExplicitTabClose(scopeKey: string, tabKey: string): void;
  /** Remembers a closed tab, so that it can be opened again; `before` is the scope as it was with the tab. */
  rememberClosedTab(scopeKey: string, tab: ContextTabItem, before: TabScope): void;
  /**
   * Opens the tab that was closed last, where it was as far as what stood around it is still there, or another one of
   * them; false when there is none.
   */
  reopenClosedTab(scopeKey: string, tabKey?: string): boolean;
  batchCloseTab(scopeKey: string, tabKeys: readonly string[]): void;
  /** The resource has gone, or the person may not see it any more. */
  closeResourceTabEverywhere(type: string, id: string): void;

  /** Shows a tab beside another one of its scope, or along all that show with it; false when there is no room. */
  splitTab(
    scopeKey: string,
    besideTabKey: string,
    tabKey: string,
    side: SplitSide,
    isAlongAll?: boolean,
  ): boolean;
  /** Shows a tab in the place of another one, which then stands alone. */
  takePlace(scopeKey: string, tabKey: string, replacedKey: string): void;
  /** The tab shows alone again. */
  leaveSplit(scopeKey: string, tabKey: string): void;
  /** `path` leads to the row or column: the places of the children on the way there. */
  resizeSplit(scopeKey: string, tabKey: string, path: readonly number[], sizes: readonly number[]): void;

  /** The resource has another key now, as a file that was moved; `meta` where that changes, too. */
  replaceTabKey(
    scopeKey: string,
    oldKey: string,
    newKey: string,
    newId: string,
    meta?: OpenTab["meta"],
  ): void;
  syncOpenResourceTabTitle(tab: { type: string; id: string; title: string }): void;
  syncOpenResourceTabIcon(tab: { type: string; id: string; icon?: string }): void;

  /** Moves the tabs of a new task to the conversation that its first message made; false when there are none. */
  rehomeScopeTabs(fromScopeKey: string, toScopeKey: string): boolean;
  clearSpaceTabs(scopeKey: string): void;
}

const log = createLogger("ContextTabs");
/** What somebody wanted to see in this window's life only: after a start nobody has decided anything. */
const intents = new Map<string, NavigationIntent>();

/** Which tabs are open anywhere in the workbench. */
export const useSpaceContextTabsStore = create<TabsState>()((set, get) => {
  /** Changes one scope and repairs what the change left incomplete. */
  function change(scopeKey: string, update: (scope: TabScope) => TabScope): void {
    const before = tabScope(scopeKey);
    const updated = update(before);
    const next = repaired(updated, awaitedKey(intents.get(scopeKey)));
    if (next === before) return;
    if (next !== updated) traceWorkspaceEvent("contextTabs:selfHeal", { scopeKey, from: updated, to: next });
    put(scopeKey, next);
  }

  function put(scopeKey: string, scope: TabScope): void {
    set(({ scopes }) => ({ scopes: { ...scopes, [scopeKey]: scope } }));
    keepScope(scopeKey, scope);
  }

  /** Changes every scope that holds the tab. */
  function changeAll(tabKey: string, update: (scope: TabScope) => TabScope): void {
    for (const [scopeKey, { items }] of Object.entries(get().scopes))
      if (Object.hasOwn(items, tabKey)) change(scopeKey, update);
  }

  function closeTab(scopeKey: string, tabKey: string, fallback?: string | null): void {
    const before = get().getActiveKey(scopeKey);
    change(scopeKey, (scope) => withoutTabs(scope, [tabKey], fallback));
    const now = get().getActiveKey(scopeKey);
    if (now !== before) decide(scopeKey, "fallback", now);
  }

  return {
    scopes: {},

    openResourceTab(scopeKey, { silent = false, isAskedFor = !silent, type, id, title, meta }) {
      const item = readTabItem(buildTabKey(type, id), { title, meta });
      if (!item) return log.warn("openResourceTab: invalid tabKey, skipping", { scopeKey, type, id });
      const scope = tabScope(scopeKey);
      if (!isAskedFor && scope.closedKeys.includes(item.tabKey)) return;
      if (!silent && scope.activeKey !== item.tabKey) decide(scopeKey, "user", item.tabKey);

      change(scopeKey, (current) => {
        const { originTabKey, title: known, meta: before } = current.items[item.tabKey] ?? {};
        const icon = before?.["icon"];
        const next = {
          ...item,
          // links seldom tell how their resource is called and looks
          ...(!item.title && known && { title: known }),
          ...(icon !== undefined && { meta: { icon, ...item.meta } }),
          ...(originTabKey && { originTabKey }),
        };
        return withTab(current, next, !silent);
      });
    },

    openTableTab(scopeKey, tableId, activate = true, meta, title) {
      const tabKey = buildTabKey("kivdata", tableId);
      const stored = tabScope(scopeKey).items[tabKey];
      const item = readTabItem(tabKey, {
        ...stored,
        title: title?.trim() || stored?.title,
        meta: { ...stored?.meta, ...meta },
      });
      if (!item) return log.warn("openTableTab: invalid tabKey, skipping", { scopeKey, tableId });
      if (activate) decide(scopeKey, "user", tabKey);
      change(scopeKey, (scope) => withTab(scope, item, activate));
    },

    setActiveKey(scopeKey, tabKey, { writer = "user", reason = "setActiveKey", expectedRevision } = {}) {
      const scope = tabScope(scopeKey);
      const intent = intents.get(scopeKey);
      const nextActive = isTabKey(tabKey) ? tabKey : null;
      const verdict = arbitrateActiveKeyChange({
        writer,
        currentActive: scope.activeKey,
        nextActive,
        intent,
        expectedRevision,
        currentActiveStructurallyValid: isActiveValid(scope, intent),
      });
      const about = {
        scopeKey,
        from: scope.activeKey,
        to: nextActive,
        writer,
        reason,
        verdict: verdict.reason,
      };
      if (!verdict.allow) {
        traceWorkspaceEvent("navIntent:activeBlocked", about);
        return false;
      }
      // who presses the tab that is already active has decided, too
      if (writer === "user") decide(scopeKey, writer, nextActive);
      else if (intent) intents.set(scopeKey, { ...intent, targetKey: nextActive });
      if (nextActive === scope.activeKey) return true;

      traceWorkspaceEvent("contextTabs:setActiveKey", about);
      // not repaired: the tab may be on its way
      put(scopeKey, { ...scope, activeKey: nextActive });
      return true;
    },

    getActiveKey: (scopeKey) => tabScope(scopeKey).activeKey,
    getNavigationRevision: (scopeKey) => intents.get(scopeKey)?.revision ?? 0,

    setTabOrder: (scopeKey, tabKeys) =>
      change(scopeKey, (scope) => {
        const known = tabKeys.filter((key) => scope.order.includes(key));
        return changed(scope, { order: [...known, ...without(scope.order, known)] });
      }),

    closeTab,

    closeExplicitTab(scopeKey, tabKey, fallback) {
      get().recordExplicitTabClose(scopeKey, tabKey);
      closeTab(scopeKey, tabKey, fallback);
    },

    recordExplicitTabClose(scopeKey, tabKey) {
      if (!contextRegistry.getPersistedOnlyPrefixes().some((prefix) => tabKey.startsWith(prefix))) return;
      change(scopeKey, (scope) =>
        changed(scope, { closedKeys: [...without(scope.closedKeys, [tabKey]), tabKey] }),
      );
    },

    rememberClosedTab: (scopeKey, tab, before) =>
      change(scopeKey, (scope) => withClosedTab(scope, tab, before)),

    reopenClosedTab(scopeKey, tabKey) {
      const { closed } = tabScope(scopeKey);
      const wanted = tabKey === undefined ? closed.at(-1) : closed.find((tab) => tab.tabKey === tabKey);
      if (!wanted) return false;
      contextRegistry.getHandler(wanted.type)?.beforeReopen?.(wanted, scopeKey);
      get().openResourceTab(scopeKey, wanted);
      if (tabKey === undefined) change(scopeKey, (scope) => withTabBackInPlace(scope, wanted));
      return true;
    },

    batchCloseTab: (scopeKey, tabKeys) => change(scopeKey, (scope) => withoutTabs(scope, tabKeys)),

    closeResourceTabEverywhere(type, id) {
      const tabKey = buildTabKey(type, id);
      changeAll(tabKey, (scope) => withoutTabs(scope, [tabKey]));
      for (const [scopeKey, { closed }] of Object.entries(get().scopes))
        if (closed.some((tab) => tab.tabKey === tabKey))
          change(scopeKey, (scope) => changed(scope, { closed: withoutClosed(scope.closed, tabKey) }));
    },

    splitTab(scopeKey, besideTabKey, tabKey, side, isAlongAll) {
      const { splits } = tabScope(scopeKey);
      change(scopeKey, (scope) => withSplitTab(scope, besideTabKey, tabKey, side, isAlongAll));
      return tabScope(scopeKey).splits !== splits;
    },

    takePlace: (scopeKey, tabKey, replacedKey) =>
      change(scopeKey, (scope) => withTabInPlace(scope, tabKey, replacedKey)),

    leaveSplit: (scopeKey, tabKey) => change(scopeKey, (scope) => withoutSplitTab(scope, tabKey)),

    resizeSplit: (scopeKey, tabKey, path, sizes) =>
      change(scopeKey, (scope) => {
        const resized = splitOf(scope, tabKey);
        const splits = scope.splits.map((split) => (split === resized ? resize(split, path, sizes) : split));
        return resized ? changed(scope, { splits }) : scope;
      }),

    replaceTabKey(scopeKey, oldKey, newKey, newId, meta) {
      if (oldKey === newKey) return;
      const holds = (key: string) => Object.hasOwn(tabScope(key).items, oldKey);
      const holder = [scopeKey, ...Object.keys(get().scopes)].find(holds);
      if (!holder) return;
      moveInWindow(`${holder}/${oldKey}/`, `${holder}/${newKey}/`);
      change(holder, (scope) => withRenamedTab(scope, oldKey, newKey, newId, meta));
    },

    syncOpenResourceTabTitle({ type, id, title }) {
      const tabKey = buildTabKey(type, id);
      const shown = title.trim();
      if (!shown) return;
      changeAll(tabKey, (scope) =>
        changed(scope, { items: withItem(scope.items, { ...scope.items[tabKey]!, title: shown }) }),
      );
    },

    syncOpenResourceTabIcon({ type, id, icon = "" }) {
      const tabKey = buildTabKey(type, id);
      changeAll(tabKey, (scope) => {
        const item = scope.items[tabKey]!;
        const meta = { ...item.meta, icon: icon.trim() || undefined };
        return changed(scope, { items: withItem(scope.items, readTabItem(tabKey, { ...item, meta })!) });
      });
    },

    rehomeScopeTabs(from, to) {
      if (!from || !to || from === to) return false;
      // what belongs to the scope moves, too, if its tabs have been closed or not
      for (const listener of scopeMovedListeners) listener(from, to);
      // where somebody was in each tab, and how it showed
      moveInWindow(`${from}/`, `${to}/`);
      const source = tabScope(from);
      if (isEmpty(source) && source.closed.length === 0) return false;
      change(to, (target) => joined(target, source));
      get().clearSpaceTabs(from);
      return true;
    },

    clearSpaceTabs(scopeKey) {
      for (const listener of scopeClearedListeners) listener(scopeKey);
      intents.delete(scopeKey);
      keepScope(scopeKey, EMPTY_SCOPE);
      set(({ scopes }) => ({ scopes: withoutKey(scopes, scopeKey) }));
    },
  };
});

const inSight = new Set<string>();

/** Notes that the person is at this scope in this window, until the answered function is called. */
export function noteScopeInSight(scopeKey: string): Unsubscribe {
  inSight.add(scopeKey);
  return () => inSight.delete(scopeKey);
}

/** Whether the tabs of a scope show, also while another page of the window lies over them. */
export const isScopeInSight = (scopeKey: string): boolean => inSight.has(scopeKey);

type ScopeMovedListener = (fromScopeKey: string, toScopeKey: string) => void;

const scopeMovedListeners = new Set<ScopeMovedListener>();

/**
 * Tells what is filed by the scope of its tab that this has another name: a new task has become a conversation. Called
 * before its tabs move.
 */
export function onScopeMoved(listener: ScopeMovedListener): Unsubscribe {
  scopeMovedListeners.add(listener);
  return () => scopeMovedListeners.delete(listener);
}

const scopeClearedListeners = new Set<(scopeKey: string) => void>();

/** Tells what lives as long as its scope that the conversation is gone for good. */
export function onScopeCleared(listener: (scopeKey: string) => void): Unsubscribe {
  scopeClearedListeners.add(listener);
  return () => scopeClearedListeners.delete(listener);
}

/** A scope's tabs: never nothing, and the same object as long as nothing in them changes. */
export const tabScope = (scopeKey: string): TabScope =>
  useSpaceContextTabsStore.getState().scopes[scopeKey] ?? EMPTY_SCOPE;

export const useTabScope = (scopeKey: string): TabScope =>
  useSpaceContextTabsStore(({ scopes }) => scopes[scopeKey] ?? EMPTY_SCOPE);

contextRegistry.setCloseGuardSnapshotProvider((scopeKey) => {
  const { activeKey, order } = tabScope(scopeKey);
  return { activeKey, tabOrder: order };
});

registerResetAction("context-tabs", "reset", (reason) => {
  if (reason !== "token_refresh_failed") dropScopes();
  useSpaceContextTabsStore.setState({ scopes: {} });
});
registerResetAction("context-tabs", "spaceGone", (spaceId) =>
  useSpaceContextTabsStore.getState().clearSpaceTabs(draftScopeKey(spaceId)),
);

let owner: string | null = null;

/** Shows everybody their own tabs when somebody else signs in. */
function followAccount(): void {
  const userId = accounts().userId();
  if (userId === owner) return;
  owner = userId;
  intents.clear();
  useSpaceContextTabsStore.setState({ scopes: userId ? readScopes() : {} });
}

onOrganizationChange(followAccount);
followAccount();

// a conversation has the same tabs in two windows, and each window stays at its own
watchScopes((scopeKey, theirs) => {
  const own = tabScope(scopeKey);
  // another window has begun its task, and this one is still at its own, also after a reload
  if (theirs === null && isDraftScopeKey(scopeKey) && inSight.has(scopeKey)) return keepScope(scopeKey, own);
  const scope = withKeptTabs(theirs ?? EMPTY_SCOPE, own, isUnsaved);
  const { activeKey } = own;
  // also at its home, which is no tab
  const isThere = activeKey === null || scope.order.includes(activeKey);
  const shown = isThere ? { ...scope, activeKey } : scope;
  useSpaceContextTabsStore.setState(({ scopes }) => ({ scopes: { ...scopes, [scopeKey]: shown } }));
});

/** Whatever began before this decision comes too late to change the active tab. */
function decide(scopeKey: string, writer: ActiveKeyWriter, targetKey: string | null): void {
  intents.set(scopeKey, { writer, targetKey, revision: (intents.get(scopeKey)?.revision ?? 0) + 1 });
}

/** The tab that the person has just chosen stands, also while its item is on its way. */
function isActiveValid({ activeKey, order, items }: TabScope, intent: NavigationIntent | undefined): boolean {
  if (activeKey === null) return true;
  return order.includes(activeKey) && (Object.hasOwn(items, activeKey) || awaitedKey(intent) === activeKey);
}

const awaitedKey = (intent: NavigationIntent | undefined) =>
  intent?.writer === "user" ? intent.targetKey : null;
