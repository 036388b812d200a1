/*
 * Lists an organisation's tables through a server object that other code plugs in, and narrows
 * them to one space unless the whole organisation is wanted. The query cache holds one list for
 * each organisation, so spaces of the same organisation share it. Table events counted in the
 * context items store mark the cached lists as outdated, and creating a table reads the list
 * again.
 */
import { useQuery, useQueryClient } from "@tanstack/react-query";
import { useEffect } from "react";
import { accounts } from "#src/services/accountsPort.ts";
import { useContextItemsStore } from "./useContextItemsStore.ts";
import { useSpaceStore } from "./useSpaceStore.ts";

interface TableEntry {
  id: string;
  name: string;
  space_id: string | null;
}

/** What the spaces ask of the server that keeps the tables. */
export interface TableServer {
  list(organizationId: string): Promise<TableEntry[]>;
  create(table: { name: string; organizationId: string; spaceId: string | null }): Promise<TableEntry>;
}

/** How long changes are gathered: several in a row bring one reload. */
const RELOAD_DELAY_MS = 600;
const NO_TABLES: readonly TableEntry[] = [];

/**
 * Has to be set before a render that should load: `enabled` is worked out while rendering, and
 * setting this renders nothing by itself.
 */
let server: TableServer | undefined;

/** The tables' own room says how they are listed and made. */
export function setTableServer(next: TableServer): void {
  server = next;
}

/** The tables that a space's asset browser shows: its own, or all of its organisation. */
export function useAssetBrowserTables(
  spaceId: string,
  organizationHint?: string | null,
  mode: "space" | "organization" = "space",
) {
  const ownOrganizationId = useSpaceStore(
    ({ spaces }) => spaces.find(({ id }) => id === spaceId)?.organization_id,
  );
  // The hint counts only while the space is not loaded or names no organisation; the account's
  // current organisation comes last.
  const resolvedOrganizationId = ownOrganizationId ?? organizationHint ?? accounts().organizationId();
  const { data, isLoading, error, refetch } = useQuery({
    queryKey: ["asset-browser-tables", resolvedOrganizationId],
    queryFn: () => server!.list(resolvedOrganizationId!),
    enabled: Boolean(server && resolvedOrganizationId),
  });
  useReloadOnTableEvents();

  const tables = data ?? NO_TABLES;
  const createTableInSpace = async (name: string, targetSpaceId: string | null) => {
    if (!server || !resolvedOrganizationId) throw new Error("Tables are not available here");
    const table = await server.create({
      name,
      organizationId: resolvedOrganizationId,
      spaceId: targetSpaceId,
    });
    // A failed refetch does not reject by default, so the caller still gets the table that was
    // created.
    await refetch();
    return table;
  };
  return {
    resolvedOrganizationId,
    spaceTables: tables,
    visibleTables: mode === "organization" ? tables : tables.filter(({ space_id }) => space_id === spaceId),
    isLoading,
    error: error?.message ?? null,
    createTable: (name: string) => createTableInSpace(name, spaceId || null),
    createTableInSpace,
  };
}

function useReloadOnTableEvents(): void {
  const queries = useQueryClient();
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const end = useContextItemsStore.subscribe((state, before) => {
      if (state.tableVersion === before.tableVersion) return;
      clearTimeout(timer);
      const reload = () => void queries.invalidateQueries({ queryKey: ["asset-browser-tables"] });
      // Events at 0 and 400 ms give one reload at 1000 ms.
      timer = setTimeout(reload, RELOAD_DELAY_MS);
    });
    return () => {
      clearTimeout(timer);
      end();
    };
  }, [queries]);
}
