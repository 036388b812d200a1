import { create } from "zustand";

export interface TableSummary {
  id: string;
  name: string;
}

/** The tables that the workbench knows. */
export const useTableStore = create<{ tables: readonly TableSummary[] }>()(() => ({ tables: [] }));
