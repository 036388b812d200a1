import { isDeepStrictEqual } from "node:util";
import { type Doc, Map as SharedMap } from "yjs";
import { LIVE_META, LIVE_POSITION, LIVE_RECORDS, liveKey } from "#protocol/tables/liveTable.ts";
import type { Database } from "../../core/database.ts";
import { fieldsOf } from "../fields.ts";
import { recordsTable } from "../physical.ts";
import { type PlacedCells, readPlaced } from "../recordRows.ts";
import { lastDeletion } from "../records/history.ts";
import type { TableRow } from "../schema.ts";

/** Marks the backend's own changes of a document, by which it knows them. */
export const FROM_TABLE = { from: "table" };

const RECORDS_AT_ONCE = 300;

export const recordsIn = (document: Doc) => document.getMap<unknown>(LIVE_RECORDS);

/** The state of the table up to which the document is equal to it. */
export type TableState = Pick<TableRow, "version" | "schema_version">;

/** The state that a document holds of its table; undefined for a new one. */
function stateIn(document: Doc): TableState | undefined {
  const { version, schema_version } = document.getMap(LIVE_META).toJSON() as Partial<TableState>;
  return version === undefined || schema_version === undefined ? undefined : { version, schema_version };
}

export function noteStateIn(document: Doc, { version, schema_version }: TableState) {
  const state = { version, schema_version };
  if (isDeepStrictEqual(stateIn(document), state)) return;
  const meta = document.getMap(LIVE_META);
  document.transact(() => Object.entries(state).forEach(([key, value]) => meta.set(key, value)), FROM_TABLE);
}

/** Has these records stand in the document as they stand in the table, or not at all. */
export function fillIn(db: Database, table: TableRow, document: Doc, ids: readonly string[]) {
  const present = readPlaced(db, table, fieldsOf(db, table.id), ids);
  const records = recordsIn(document);
  document.transact(() => {
    for (const id of ids) {
      const record = present.get(id);
      if (record) fillRecord(records, id, record);
      else if (records.has(id)) records.delete(id);
    }
  }, FROM_TABLE);
}

/**
 * Does for every record what `fillIn` does for some, also for one that stands in the document alone; for `inSlices`.
 */
export function* fillAll(db: Database, table: TableRow, document: Doc) {
  const rows = db.query<{ id: string }>({
    text: `SELECT id FROM ${recordsTable(table.no)} ORDER BY position`,
  });
  const ids = [...new Set([...rows.map(({ id }) => id), ...recordsIn(document).keys()])];
  for (let at = 0; at < ids.length; at += RECORDS_AT_ONCE)
    yield fillIn(db, table, document, ids.slice(at, at + RECORDS_AT_ONCE));
}

/**
 * Nobody had it open: brings what has changed in the table since. Answers false where only `fillAll` can, as for a new
 * document, or when fields have changed, by which records differ that bear no sign of it.
 */
export function catchUp(db: Database, table: TableRow, document: Doc): boolean {
  const since = stateIn(document);
  if (since?.schema_version !== table.schema_version || !isToldSince(db, table, since.version)) return false;
  if (since.version !== table.version) fillIn(db, table, document, changedSince(db, table, since.version));
  return true;
}

/** Records that the document has, and the table never had. */
export function strangersIn(db: Database, table: TableRow, document: Doc): string[] {
  const since = stateIn(document);
  if (!since || !isToldSince(db, table, since.version)) return [];
  const ids = [...recordsIn(document).keys()];
  const standing = standingOf(db, table, ids);
  return ids.filter((id) => !standing.has(id) && !lastDeletion(db, table.id, id));
}

/** Those of these records that stand in the table. */
export function standingOf(db: Database, { no }: TableRow, ids: readonly string[]): Set<string> {
  const rows = db.all<{ id: string }>`SELECT record_id AS id FROM record_places
    WHERE table_no = ${no} AND record_id IN (SELECT value FROM json_each(${JSON.stringify(ids)}))`;
  return new Set(rows.map(({ id }) => id));
}

function fillRecord(records: SharedMap<unknown>, id: string, { position, cells }: PlacedCells) {
  const wanted = new Map<string, unknown>([
    [LIVE_POSITION, position],
    ...Object.entries(cells).map(([fieldId, value]) => [liveKey(fieldId), value] as const),
  ]);
  const record = records.get(id);
  if (!(record instanceof SharedMap)) return void records.set(id, new SharedMap(wanted));
  for (const key of record.keys()) if (!wanted.has(key)) record.delete(key);
  for (const [key, value] of wanted) if (!isDeepStrictEqual(record.get(key), value)) record.set(key, value);
}

/** The history tells which records were deleted, and doesn't last forever. */
function isToldSince(db: Database, { id, version }: TableRow, since: number): boolean {
  const row = db.get<{
    first: number | null;
  }>`SELECT min(version) AS first FROM table_history WHERE table_id = ${id}`;
  return since === version || (row!.first !== null && row!.first <= since + 1);
}

function changedSince(db: Database, { id, no }: TableRow, since: number): string[] {
  const rows = db.query<{ id: string }>({
    text: `SELECT id FROM ${recordsTable(no)} WHERE version > ?
      UNION SELECT record_id FROM table_history WHERE table_id = ? AND version > ? AND action = 'delete'`,
    values: [since, id, since],
  });
  return rows.map((row) => row.id);
}
