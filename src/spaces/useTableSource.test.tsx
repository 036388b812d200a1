/*
 * Checks where useTableSource finds the title of an open table, with one id for each source: the
 * organisation's list, the open tab, the store of known names and the placeholder. All sources are
 * filled before the hook renders inside its own query client, and the titles are read once the
 * list has arrived.
 */
import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { renderHook, waitFor } from "@testing-library/react";
import type { PropsWithChildren } from "react";
import { expect, test } from "vitest";
import { fillAccountsPort } from "#src/services/accountsPort.ts";
import i18n, { loadTexts } from "#src/services/i18n.ts";
import { useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { useTableStore } from "#src/tables/data/useTableStore.ts";
import { useTableSource } from "./useTableSource.ts";
import { setTableServer, type TableEntry } from "./useAssetBrowserTables.ts";

test("every open table has a title, whoever knows it", async () => {
  await i18n.changeLanguage("zh-CN");
  await loadTexts(["context"]);
  fillAccountsPort({ organizationId: () => "o" });
  const table = (id: string, name: string): TableEntry => ({ id, name, space_id: null });
  setTableServer({
    list: async () => [table("listed", "Plan"), table("nameless", "")],
    create: async () => table("new", ""),
  });
  useTableStore.setState({ tables: [{ id: "known", name: " Budget " }] });
  useSpaceContextTabsStore.getState().openTableTab("s", "nameless", true, {}, "Tab");

  // "listed" stands here twice but may give one item only, so five keys lead to four titles, in
  // the order of first appearance.
  const keys = ["listed", "nameless", "known", "listed", "strange"].map((id) => `kivdata:${id}`);
  const tabOrder = ["kivdoc:d", "broken", ...keys];
  const queries = new QueryClient();
  const { result } = renderHook(() => useTableSource({ spaceId: "s", tabOrder }), {
    wrapper: ({ children }: PropsWithChildren) => (
      <QueryClientProvider client={queries}>{children}</QueryClientProvider>
    ),
  });
  // The list answers asynchronously; until its two tables are there, "Plan" can't be found.
  await waitFor(() => expect(result.current.tables).toHaveLength(2));
  expect(result.current.items.map(({ title }) => title)).toEqual(["Plan", "Tab", "Budget", "未命名表格"]);
});
