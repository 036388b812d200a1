/*
 * Keeps the known tables in one store, empty at first, and on import registers it for resets and
 * as the source of table names.
 */
import { create } from "zustand";
import { registerStoreReset } from "#src/services/resets.ts";
import { setTableNamesStore } from "#src/spaces/useTableSource.ts";

export interface TableSummary {
  id: string;
  name: string;
}

/** The tables that the workbench knows. */
export const useTableStore = create<{ tables: readonly TableSummary[] }>()(() => ({ tables: [] }));

registerStoreReset("tables", useTableStore);
setTableNamesStore(useTableStore);
