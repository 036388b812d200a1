import { type RecordsAction, TABLE_EVENT } from "#protocol/api/table.ts";
import type { Backend } from "../../core/backend.ts";
import { tellTable } from "../events.ts";
import { fieldsOf, hasHiddenFields } from "../fields.ts";
import { recordsTable } from "../physical.ts";
import { readRecords } from "../recordRows.ts";
import { FILE_CONTEXT, findTable, type TableRow } from "../schema.ts";

/** How many changed records windows are told; they get more by asking. */
const RECORDS_TOLD = 50;

interface Told {
  action: RecordsAction;
  /** The numbers of the records that are other ones now. */
  ns: readonly number[];
  /** The ids of removed records. */
  removed?: readonly string[];
  groupId: string;
}

/**
 * Tells the windows that show the table which records are other ones now. `before` is the table as it was: they learn
 * both versions, and whoever doesn't hold the first one asks for what is missing.
 */
export function tellRecords(backend: Backend, before: TableRow, { action, ns, removed = [], groupId }: Told) {
  const { db, storage } = backend;
  const files = storage.addressesOf(FILE_CONTEXT, before.id);
  const fields = fieldsOf(db, before.id);
  // which of them are gone shows only where nothing else has happened
  const isPlain = removed.length === 0 || action === "records.deleted";
  const isShort = isPlain && ns.length <= RECORDS_TOLD && !hasHiddenFields(fields);
  const records = isShort ? readRecords(db, before, fields, ns, files) : undefined;
  const ids =
    records?.map(({ id }) => id) ??
    db
      .query<{ id: string }>({
        text: `SELECT id FROM ${recordsTable(before.no)} WHERE n IN (SELECT value FROM json_each(?))`,
        values: [JSON.stringify(ns)],
      })
      .map(({ id }) => id);
  tellTable(backend, before, TABLE_EVENT.DELTA, {
    table_id: before.id,
    action,
    ...(records && { records }),
    record_ids: [...ids, ...removed],
    latest_version: before.version + 1,
    previous_version: before.version,
    operation_group_id: groupId,
    metadata: { total: findTable(db, before.id)!.record_count },
  });
}

/** What kind of change windows are told of. `others` look different now although nobody wrote into them. */
export function actionOf(
  counts: Record<"created" | "updated" | "moved" | "removed", number>,
  others: number,
): RecordsAction {
  const kinds = Object.values(counts).filter((count) => count > 0).length;
  if (kinds > 1 || (counts.removed && others > 0)) return "records.changed";
  if (counts.created) return "records.created";
  if (counts.removed) return "records.deleted";
  return counts.moved ? "records.reordered" : "records.updated";
}
