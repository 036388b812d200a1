import type { SQLInputValue } from "node:sqlite";
import type { CellValue, LinkedRecord } from "#protocol/tables/model.ts";
import type { Database } from "../../core/database.ts";
import type { Actor } from "../../core/resourceDesk.ts";
import type { Source } from "../schema.ts";

/** Who asked for a change. */
export type WrittenVia = "request" | "document" | "import" | "form" | "undo" | "redo" | "restore" | "schema";

/** "schema": of fields as a whole. "made" and "trashed": of the table itself, by agents. */
export type HistoryAction = "create" | "update" | "delete" | "schema" | "made" | "trashed";

/**
 * The cells of a record before and after a change, by field id. A new record stores nothing: what it holds is there, or
 * in what was changed later. A deleted one stores all that it held.
 */
export interface RecordHistory {
  [fieldId: string]: readonly [unknown, unknown];
}

/** Stands beside the cells of a record that was moved, and of one that was deleted. */
export const POSITION = "__position";
export const RECORD = "__record";
/** Stands alone for all that an import made at once: how many there are. */
export const COUNT = "__count";

/** The group of what concerns no record and nobody did by itself: no entry of the history that people see. */
export const NO_GROUP = "";

/** What a deleted record needs beside its cells to come back as it was. */
export interface DeletedRecord {
  position: string;
  /** The version in which it was made: that of an import tells by it which records it has brought. */
  born?: number;
  created_at: string;
  created_by: string;
  /** Who linked to the record by fields that go one way: ids of records by field id. */
  links: Record<string, string[]>;
  /** What stands in the record's columns of deleted fields, by their ids: these can still come back. */
  hidden: Record<string, SQLInputValue>;
  /** The columns in which that was: after a conversion and its undo the fields have changed these. */
  slots?: Record<string, number>;
  /** To whom the record was linked by deleted fields: ids of records by field id. */
  hiddenLinks?: Record<string, string[]>;
}

export interface HistoryRow {
  no: number;
  version: number;
  group_id: string;
  /** Null for changes of fields, and for all that an import made in this version. */
  record_id: string | null;
  action: HistoryAction;
  /** JSON of a `RecordHistory`; of fields, of what was done to them. */
  changes: string;
}

interface Moment {
  tableId: string;
  version: number;
  groupId: string;
  who: Actor;
  via: WrittenVia;
  time: string;
}

/** Notes a change of a record. To be called within the transaction that made it. */
export function noteChange(
  db: Database,
  { tableId, version, groupId, who, via, time }: Moment,
  recordId: string | null,
  action: HistoryAction,
  changes: object = {},
) {
  db.run`INSERT INTO table_history (table_id, version, group_id, record_id, action, user_id, agent_run_id,
      agent_session_id, via, changes, created_at)
    VALUES (${tableId}, ${version}, ${groupId}, ${recordId}, ${action}, ${who.userId}, ${who.run?.id ?? null},
      ${who.run?.session_id ?? null}, ${via}, ${JSON.stringify(changes)}, ${time})`;
}

/** Those of these records that were deleted and haven't come back, and where they were. */
export const goneRecords = (db: Source, recordIds: readonly string[]) =>
  db.query<{ id: string; table_id: string }>({
    text: `SELECT DISTINCT record_id AS id, table_id FROM table_history
      WHERE record_id IN (SELECT value FROM json_each(?)) AND action = 'delete'
        AND NOT EXISTS (SELECT 1 FROM record_places WHERE record_places.record_id = table_history.record_id)`,
    values: [JSON.stringify(recordIds)],
  });

/** What the record was when it was last deleted. */
export function lastDeletion(
  db: Source,
  tableId: string,
  recordId: string,
): (DeletedRecord & { deleted_by: string }) | undefined {
  const [row] = db.query<{ changes: string; user_id: string }>({
    text: `SELECT changes, user_id FROM table_history
      WHERE record_id = ? AND +table_id = ? AND action = 'delete' ORDER BY no DESC LIMIT 1`,
    values: [recordId, tableId],
  });
  if (!row) return undefined;
  const [record] = (JSON.parse(row.changes) as RecordHistory)[RECORD]!;
  return { ...(record as DeletedRecord), deleted_by: row.user_id };
}

/** What stood in columns of deleted fields; `fields` are all there are and were. */
export function hiddenIn<Field extends { id: string; slot: number | null }>(
  { hidden, slots = {} }: DeletedRecord,
  fields: Iterable<Field>,
): { id: string; field: Field; stored: SQLInputValue }[] {
  const all = [...fields];
  return Object.entries(hidden).flatMap(([id, stored]) => {
    const field = all.find((one) => (id in slots ? one.slot === slots[id] : one.id === id));
    return field && field.slot !== null ? [{ id, field, stored }] : [];
  });
}

/** A cell's value without the titles of links: they change, so that only ids are kept. */
export function withoutTitles(value: CellValue | null): CellValue | null {
  if (!Array.isArray(value)) return value;
  return value.map((item) => (isLinked(item) ? { id: item.id } : item)) as CellValue;
}

const isLinked = (item: unknown): item is LinkedRecord =>
  typeof item === "object" && item !== null && "title" in item;

/** The records of a link field, as they are kept here. */
export const linkedIds = (value: unknown): string[] =>
  ((value ?? []) as readonly LinkedRecord[]).map(({ id }) => id);
