/*
 * Registers a storage bucket whose size, list, clear and export functions pass on to the module of
 * unsent tables.
 */
import { registerBucket } from "#src/services/storageBuckets.ts";

/**
 * Loads that module only when one of the functions is called; later calls get the same instance.
 */
const load = () => import("#src/tables/data/unsentTables.ts");

/** Shows in the storage settings what was written in tables and no server has. */
export function registerOfflineEditsBucket(): void {
  registerBucket({
    id: "kivdata:offline-edits",
    category: "data",
    group: "business-app",
    displayName: "Norvane表格 未同步的编辑",
    description: "断网时在表格中编辑、还没同步到云端的内容。",
    warnings: ["所有尚未同步的表格编辑会永久丢失。"],
    requiresConfirmation: "soft",
    sizeFn: async () => (await load()).unsentTables.sizeFn(),
    listFn: async () => (await load()).unsentTables.listFn(),
    clearFn: async (options) => (await load()).unsentTables.clearFn(options),
    exportFn: async () => (await load()).exportUnsentTables(),
  });
}
