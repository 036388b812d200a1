import { createAccountRecords } from "#src/services/accountRecords.ts";
import { answerTo } from "#src/services/indexedDb.ts";
import { createLogger } from "#src/services/log.ts";
import { registerResetAction } from "#src/services/resets.ts";
import type { TableStructure } from "../server.ts";

interface KeptStructure extends TableStructure {
  id: string;
}

const log = createLogger("LiveTable");
const { read, change } = createAccountRecords("tables", 1, { structures: "id" });

/** Fields and views of a table, beside the copy of its records: for whoever opens it without a connection. */
export function keepStructure(structure: TableStructure): void {
  const kept: KeptStructure = { ...structure, id: structure.table.id };
  change("structures", (structures) => structures.put(kept)).catch((error: unknown) =>
    log.warn("a table's fields aren't kept here:", error),
  );
}

export const readStructure = (tableId: string): Promise<TableStructure | undefined> =>
  read("structures", (structures) => answerTo<KeptStructure | undefined>(structures.get(tableId)));

export const forgetStructure = (tableId: string): Promise<void> =>
  change("structures", (structures) => structures.delete(tableId));

// they go with the copies of the records
registerResetAction("kept-tables", "reset", () =>
  change("structures", (structures) => structures.clear()).catch(() => undefined),
);
