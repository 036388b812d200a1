/*
 * Turns the order of open tabs into titled table items and hands them out with the organisation's
 * tables and the calls that create new ones. Tab keys are parsed to table ids first; each id then
 * gets a title from the list, the names store or its tab, with a translated placeholder as the
 * last resort. The names store is module state that another module can replace, so this one needs
 * no import of it.
 */
import { useEffect, useMemo } from "react";
import { useTranslation } from "react-i18next";
import { create, type StoreApi, useStore } from "zustand";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { traceWorkspaceEvent } from "#src/shell/trace.ts";
import { useTabScope } from "#src/shell/useSpaceContextTabsStore.ts";
import { useAssetBrowserTables } from "./useAssetBrowserTables.ts";

const TABLE_TAB = "kivdata";

interface TableNames {
  tables: readonly { id: string; name: string }[];
}
type TableNamesStore = Pick<StoreApi<TableNames>, "getState" | "getInitialState" | "subscribe">;

/**
 * Starts with no names, so the hook works before another store is set; titles then come from the
 * other sources.
 */
let tableNames: TableNamesStore = create<TableNames>()(() => ({ tables: [] }));

/** The tables' own room knows names of tables that are in no list. */
export function setTableNamesStore(store: TableNamesStore): void {
  // Nothing is told of the swap: a mounted hook subscribes to the new store at its next render.
  tableNames = store;
}

export interface TableTab {
  type: typeof TABLE_TAB;
  id: string;
  tabKey: string;
  title: string;
}

interface TableSourceOptions {
  spaceId?: string | null;
  /** By default the space's own tabs. */
  tabScopeKey?: string | null;
  tabOrder: readonly string[];
}

/** The tables of a space's organisation, and those that are open in tabs, each with a title. */
export function useTableSource({ spaceId, tabScopeKey, tabOrder }: TableSourceOptions) {
  const { t } = useTranslation("context");
  const ownSpaceId = spaceId ?? "";
  // An empty key counts as none, too, and falls back to the space.
  const scopeKey = tabScopeKey || ownSpaceId;
  const browser = useAssetBrowserTables(ownSpaceId, null, "organization");
  const { spaceTables: tables, isLoading, error } = browser;
  const { items: tabs } = useTabScope(scopeKey);
  const known = useStore(tableNames, (state) => state.tables);
  const untitled = t("label.untitledTable", "未命名表格");

  const openTableIds = useMemo(() => tableIdsOf(tabOrder), [tabOrder]);
  const items = useMemo(() => {
    const nameIn = (list: TableNames["tables"], id: string) => list.find((table) => table.id === id)?.name;
    return openTableIds.map((id): TableTab => {
      const tabKey = contextRegistry.buildTabKey(TABLE_TAB, id);
      const listed = nameIn(tables, id);
      // The order decides. A listed name that equals the placeholder counts as no name, so a table
      // listed as "未命名表格" whose tab says "Tab" shows "Tab". Blank names from the store or the tab
      // trim to nothing and are passed over.
      const title =
        (listed !== untitled && listed) ||
        nameIn(known, id)?.trim() ||
        tabs[tabKey]?.title?.trim() ||
        untitled;
      return { type: TABLE_TAB, id, tabKey, title };
    });
  }, [openTableIds, tables, known, tabs, untitled]);

  useEffect(() => {
    traceWorkspaceEvent("tableSource:state", {
      spaceId: ownSpaceId,
      tabOrder,
      openTableIds,
      itemKeys: items.map(({ tabKey }) => tabKey),
      tableIds: tables.map(({ id }) => id),
      isLoading,
      hasError: Boolean(error),
    });
  }, [ownSpaceId, tabOrder, openTableIds, items, tables, isLoading, error]);

  return {
    tables,
    items,
    openTableIds,
    isLoading,
    error,
    createTable: browser.createTable,
    createTableInSpace: browser.createTableInSpace,
    selectedOrganizationId: browser.resolvedOrganizationId,
  };
}

function tableIdsOf(tabOrder: readonly string[]): string[] {
  const tabs = tabOrder.map(contextRegistry.parseTabKey);
  // Keys that don't parse or belong to other kinds of tabs drop out before the id is read. The Set
  // keeps the first place of a repeated id, so the items follow the tab order.
  return [...new Set(tabs.filter((tab) => tab?.type === TABLE_TAB).map((tab) => tab!.id))];
}
