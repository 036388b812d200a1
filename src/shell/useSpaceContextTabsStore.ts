import { create } from "zustand";
import { persist } from "zustand/middleware";
import { type ById, mapValues, without as withoutKey } from "#src/services/byId.ts";
import { changeOnly } from "#src/services/changeOnly.ts";
import { createLogger } from "#src/services/log.ts";
import { PERSIST_KEYS, withPersistSafety } from "#src/services/persist.ts";
import { registerResetAction, registerStoreReset } from "#src/services/resets.ts";
import { contextRegistry } from "./contextRegistry.ts";
import { type ActiveKeyWriter, arbitrateActiveKeyChange, type NavigationIntent } from "./tabs/arbitration.ts";
import {
  changed,
  EMPTY_SCOPE,
  isEmpty,
  joined,
  repaired,
  splitOf,
  type TabScope,
  withItem,
  withSplitTab,
  without,
  withoutSplitTab,
  withoutTabs,
  withRenamedTab,
  withTab,
} from "./tabs/scope.ts";
import { draftScopeKey } from "./conversationScopes.ts";
import { readTabItem, readTabsRecord, type TabsRecord, withoutTransientMeta } from "./tabs/storedTabs.ts";
import { resize, type SplitSide } from "./tabs/splits.ts";
import { buildTabKey, readTabKey } from "./tabs/tabKeys.ts";
import { traceWorkspaceEvent } from "./trace.ts";

export interface OpenTab {
  type: string;
  id: string;
  title?: string;
  meta?: Readonly<Record<string, unknown>>;
  /** Stays in the background, and does not bring back what the person has closed. */
  silent?: boolean;
}

interface SetActiveOptions {
  /** Who wants it; by default the person. */
  writer?: ActiveKeyWriter;
  reason?: string;
  /** What `getNavigationRevision` answered when the writer's work began. */
  expectedRevision?: number;
}

/** All maps are kept by tab scope (`conversationScopes.ts`). What a change doesn't touch stays the same object. */
interface TabsState extends TabsRecord {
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
  /** Answers whether the tab is active now: a late answer may not take the person away from another one. */
  setActiveKey(scopeKey: string, tabKey: string | null, options?: SetActiveOptions): boolean;
  getActiveKey(scopeKey: string): string | null;
  getNavigationRevision(scopeKey: string): number;
  setTabOrder(scopeKey: string, tabKeys: readonly string[]): void;

  /** The end of `closeContextTab`, which asks and tells the tab's type. */
  closeTab(scopeKey: string, tabKey: string, fallbackActiveKey?: string | null): void;
  /** `closeTab` for what the person closed: only the person brings it back. */
  closeExplicitTab(scopeKey: string, tabKey: string, fallbackActiveKey?: string | null): void;
  recordExplicitTabClose(scopeKey: string, tabKey: string): void;
  batchCloseTab(scopeKey: string, tabKeys: readonly string[]): void;
  /** The resource has gone, or the person may not see it any more. */
  closeResourceTabEverywhere(type: string, id: string): void;

  /** Shows a tab beside another one of its scope; false when there is no room. */
  splitTab(scopeKey: string, besideTabKey: string, tabKey: string, side: SplitSide): boolean;
  /** The tab shows alone again. */
  leaveSplit(scopeKey: string, tabKey: string): void;
  /** `path` leads to the row or column: the places of the children on the way there. */
  resizeSplit(scopeKey: string, tabKey: string, path: readonly number[], sizes: readonly number[]): void;

  /** The resource has another key now, as a file that was moved. */
  replaceTabKey(scopeKey: string, oldKey: string, newKey: string, newId: string): void;
  syncOpenResourceTabTitle(tab: { type: string; id: string; title: string }): void;
  syncOpenResourceTabIcon(tab: { type: string; id: string; icon?: string }): void;

  /** Moves the tabs of a new task to the conversation that its first message made; false when there are none. */
  rehomeScopeTabs(fromScopeKey: string, toScopeKey: string): boolean;
  clearSpaceTabs(scopeKey: string): void;
}

const log = createLogger("ContextTabs");
const EMPTY_RECORD: TabsRecord = {
  activeKeyBySpace: {},
  tabOrderBySpace: {},
  itemsBySpace: {},
  explicitClosedTabKeysByScope: {},
  splitsBySpace: {},
};
/** Of this window's life only: after a start nobody has decided anything. */
const intents = new Map<string, NavigationIntent>();

/** Which tabs are open anywhere in the workbench. */
export const useSpaceContextTabsStore = create<TabsState>()(
  persist(
    (set, get) => {
      /** Changes one scope and repairs what the change left incomplete. */
      function change(scopeKey: string, update: (scope: TabScope) => TabScope): void {
        set((state) => {
          const updated = update(scopeOf(state, scopeKey));
          const next = repaired(updated, awaitedKey(intents.get(scopeKey)));
          if (next !== updated)
            traceWorkspaceEvent("contextTabs:selfHeal", { scopeKey, from: updated, to: next });
          return withScope(state, scopeKey, next);
        });
      }

      /** Changes every scope that holds the tab. */
      function changeAll(tabKey: string, update: (scope: TabScope, scopeKey: string) => TabScope): void {
        for (const [scopeKey, items] of Object.entries(get().itemsBySpace))
          if (Object.hasOwn(items, tabKey)) change(scopeKey, (scope) => update(scope, scopeKey));
      }

      function closeTab(scopeKey: string, tabKey: string, fallback?: string | null): void {
        const before = get().getActiveKey(scopeKey);
        change(scopeKey, (scope) => withoutTabs(scope, [tabKey], fallback));
        const now = get().getActiveKey(scopeKey);
        if (now !== before) decide(scopeKey, "fallback", now);
      }

      return {
        ...EMPTY_RECORD,

        openResourceTab(scopeKey, { silent = false, type, id, title, meta }) {
          const item = readTabItem(buildTabKey(type, id), { type, id, title, meta });
          if (!item) return log.warn("openResourceTab: invalid tabKey, skipping", { scopeKey, type, id });
          const scope = scopeOf(get(), scopeKey);
          if (silent && scope.closedKeys.includes(item.tabKey)) return;
          if (!silent && scope.activeKey !== item.tabKey) decide(scopeKey, "user", item.tabKey);

          change(scopeKey, (current) => {
            const originTabKey = current.items[item.tabKey]?.originTabKey;
            return withTab(current, { ...item, ...(originTabKey && { originTabKey }) }, !silent);
          });
        },

        openTableTab(scopeKey, tableId, activate = true, meta, title) {
          const tabKey = buildTabKey("kivdata", tableId);
          const stored = scopeOf(get(), scopeKey).items[tabKey];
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
          const scope = scopeOf(get(), scopeKey);
          const intent = intents.get(scopeKey);
          const nextActive = readTabKey(tabKey) ?? null;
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
          set((state) => withScope(state, scopeKey, { ...scopeOf(state, scopeKey), activeKey: nextActive }));
          return true;
        },

        getActiveKey: (scopeKey) => get().activeKeyBySpace[scopeKey] ?? null,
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

        batchCloseTab: (scopeKey, tabKeys) => change(scopeKey, (scope) => withoutTabs(scope, tabKeys)),

        closeResourceTabEverywhere(type, id) {
          const tabKey = buildTabKey(type, id);
          changeAll(tabKey, (scope) => withoutTabs(scope, [tabKey]));
        },

        splitTab(scopeKey, besideTabKey, tabKey, side) {
          const before = get().splitsBySpace[scopeKey];
          change(scopeKey, (scope) => withSplitTab(scope, besideTabKey, tabKey, side));
          return get().splitsBySpace[scopeKey] !== before;
        },

        leaveSplit: (scopeKey, tabKey) => change(scopeKey, (scope) => withoutSplitTab(scope, tabKey)),

        resizeSplit: (scopeKey, tabKey, path, sizes) =>
          change(scopeKey, (scope) => {
            const resized = splitOf(scope, tabKey);
            const splits = scope.splits.map((split) =>
              split === resized ? resize(split, path, sizes) : split,
            );
            return resized ? changed(scope, { splits }) : scope;
          }),

        replaceTabKey(scopeKey, oldKey, newKey, newId) {
          if (oldKey === newKey) return;
          const holds = (key: string) => Object.hasOwn(get().itemsBySpace[key] ?? {}, oldKey);
          const holder = holds(scopeKey) ? scopeKey : Object.keys(get().itemsBySpace).find(holds);
          if (holder) change(holder, (scope) => withRenamedTab(scope, oldKey, newKey, newId));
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
          const source = scopeOf(get(), from);
          if (!from || !to || from === to || isEmpty(source)) return false;
          change(to, (target) => joined(target, source));
          get().clearSpaceTabs(from);
          return true;
        },

        clearSpaceTabs(scopeKey) {
          intents.delete(scopeKey);
          set((state) => withScope(state, scopeKey, undefined));
        },
      };
    },
    withPersistSafety<TabsState, TabsRecord>({
      name: PERSIST_KEYS.tabs,
      version: 1,
      partialize: (state) => ({
        activeKeyBySpace: state.activeKeyBySpace,
        tabOrderBySpace: state.tabOrderBySpace,
        itemsBySpace: mapValues(state.itemsBySpace, withoutTransientMeta),
        explicitClosedTabKeysByScope: state.explicitClosedTabKeysByScope,
        splitsBySpace: state.splitsBySpace,
      }),
      migrate: (persisted) => persisted as TabsRecord,
      merge: (persisted, current) => ({ ...current, ...readTabsRecord(persisted) }),
    }),
  ),
);

registerStoreReset("context-tabs", useSpaceContextTabsStore);
registerResetAction("context-tabs", "spaceGone", (spaceId) => {
  const { clearSpaceTabs } = useSpaceContextTabsStore.getState();
  clearSpaceTabs(spaceId);
  clearSpaceTabs(draftScopeKey(spaceId));
});

contextRegistry.setCloseGuardSnapshotProvider((scopeKey) => {
  const { activeKey, order } = scopeOf(useSpaceContextTabsStore.getState(), scopeKey);
  return { activeKey, tabOrder: order };
});

function scopeOf(state: TabsRecord, scopeKey: string): TabScope {
  return {
    activeKey: state.activeKeyBySpace[scopeKey] ?? null,
    order: state.tabOrderBySpace[scopeKey] ?? EMPTY_SCOPE.order,
    items: state.itemsBySpace[scopeKey] ?? EMPTY_SCOPE.items,
    closedKeys: state.explicitClosedTabKeysByScope[scopeKey] ?? EMPTY_SCOPE.closedKeys,
    splits: state.splitsBySpace[scopeKey] ?? EMPTY_SCOPE.splits,
  };
}

/** What changes in the state with this scope, or without it. */
function withScope(state: TabsState, scopeKey: string, scope: TabScope | undefined): Partial<TabsState> {
  const put = <Value>(map: ById<Value>, value: Value | undefined, empty: Value): ById<Value> => {
    if (value === undefined) return withoutKey(map, scopeKey);
    return value === (map[scopeKey] ?? empty) ? map : { ...map, [scopeKey]: value };
  };
  return changeOnly(state, {
    activeKeyBySpace: put(state.activeKeyBySpace, scope?.activeKey, null),
    tabOrderBySpace: put(state.tabOrderBySpace, scope?.order, EMPTY_SCOPE.order),
    itemsBySpace: put(state.itemsBySpace, scope?.items, EMPTY_SCOPE.items),
    explicitClosedTabKeysByScope: put(
      state.explicitClosedTabKeysByScope,
      scope?.closedKeys,
      EMPTY_SCOPE.closedKeys,
    ),
    splitsBySpace: put(state.splitsBySpace, scope?.splits, EMPTY_SCOPE.splits),
  });
}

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
