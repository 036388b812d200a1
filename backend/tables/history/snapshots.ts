/*
 * Rebuilds a table or a single record as a history entry left it, for looking at and without
 * writing anything. The entry's id first becomes a state number, and fields, links and cells are
 * then all read for that same number. Fields the role may not see drop out before asRecords gives
 * the records the shape that clients get. Both snapshots answer null when the table or the entry
 * isn't found.
 */
import type { ResourceRole } from "#protocol/api/resource.ts";
import type { TableSnapshot } from "#protocol/api/table.ts";
import type { CellValue, TableRecord } from "#protocol/tables/model.ts";
import { fieldRecord, maySee, type StoredField } from "../fields.ts";
import { type RecordRow, recordsTable } from "../physical.ts";
import { ownValue } from "../recordRows.ts";
import type { HistoryRow } from "../records/history.ts";
import { findTable, type Source, type TableRow } from "../schema.ts";
import { fieldsAt, type PastRecord, recordsAt, stateAfter, VERSION_OF } from "./past.ts";
import { pastLinks } from "./pastLinks.ts";
import { createTitler } from "./titles.ts";

/**
 * Limits the records picked for a state, the deleted ones put beside them, and the merged list of
 * both.
 */
const MOST_RECORDS = 500;

export interface SnapshotQuestion {
  tableId: string;
  role: ResourceRole;
  historyId: string;
}

/** The table once this had been done, and beside it what this very change deleted. Null when there is no such entry. */
export function tableSnapshot(
  source: Source,
  { tableId, role, historyId }: SnapshotQuestion,
): TableSnapshot | null {
  const [table, at] = [findTable(source, tableId), stateAfter(source, tableId, historyId)];
  if (!table || at === undefined) return null;
  const fields = fieldsAt(source, tableId, at).filter((field) => maySee(field, role));
  const { first, total } = firstRecordsAt(source, table, at);
  const links = pastLinks(source, { tableId, at });
  const records = recordsAt(source, table, at, first, links);
  // These are gone at this state, so recordsAt can't deliver them here; they come from the state
  // before their deletion.
  const deleted = deletedBy(source, table, at);
  // Sorted together before the cut, so deleted records stand at their old places and count towards
  // the 500. With 499 records and 3 deleted ones, 502 is more than the 500 shown, and truncated is
  // true.
  const both = [...records, ...deleted]
    .toSorted(([, one], [, other]) => (one.position < other.position ? -1 : 1))
    .slice(0, MOST_RECORDS);
  return {
    fields: fields.map(fieldRecord),
    records: asRecords(source, table, fields, at, both),
    total,
    truncated: total + deleted.size > both.length,
    deleted_record_ids: both.flatMap(([id]) => (deleted.has(id) ? [id] : [])),
  };
}

export interface RecordSnapshotQuestion extends SnapshotQuestion {
  recordId: string;
}

/** A record as an entry of the history left it; for a deletion, what it deleted. */
export function recordSnapshot(
  source: Source,
  { tableId, role, historyId, recordId }: RecordSnapshotQuestion,
): { snapshot: TableRecord } | null {
  const [table, at] = [findTable(source, tableId), recordStateAfter(source, tableId, recordId, historyId)];
  if (!table || at === undefined) return null;
  const fields = fieldsAt(source, tableId, at).filter((field) => maySee(field, role));
  const links = pastLinks(source, { tableId, at });
  // If the record wasn't there at this state, recordsAt has no entry for it, the list is empty,
  // and the answer is null.
  const [snapshot] = asRecords(source, table, fields, at, [
    ...recordsAt(source, table, at, [recordId], links),
  ]);
  return snapshot ? { snapshot } : null;
}

/** Where the record is to be looked at; undefined when the entry isn't about it. */
export function recordStateAfter(
  source: Source,
  tableId: string,
  recordId: string,
  historyId: string,
): number | undefined {
  // An id that isn't a number becomes -1, which matches no entry. A creation without a record_id
  // is let through for any record, because imported records have no entry of their own for it.
  const [entry] = source.query<Pick<HistoryRow, "no" | "action">>({
    text: `SELECT no, action FROM table_history
      WHERE no = ? AND table_id = ? AND (record_id = ? OR (record_id IS NULL AND action = 'create'))`,
    values: [Number(historyId) || -1, tableId, recordId],
  });
  // A deletion with number 41 gives 40, the last state that still had the record. For other
  // entries stateAfter decides, and a missing entry stays undefined.
  return entry?.action === "delete" ? entry.no - 1 : entry && stateAfter(source, tableId, historyId);
}

/** The ids of the records that stood first, and how many there were. */
function firstRecordsAt(source: Source, { id, no }: TableRow, at: number) {
  // Goes back from today's table by way of the entries after this state. The order by no matters,
  // since the loop below relies on seeing each record's earliest entry first. The number is bound
  // twice because VERSION_OF brings a placeholder of its own.
  const changes = source.query<{ id: string; action: string; position: string | null; last: string | null }>({
    text: `SELECT record_id AS id, action, changes ->> '$.__position[0]' AS position,
        changes ->> '$.__record[0].position' AS last FROM table_history
      WHERE table_id = ? AND version >= ${VERSION_OF} AND no > ? AND record_id IS NOT NULL ORDER BY no`,
    values: [id, at, at],
  });
  /** The changed records: whether each was there, and its place if that is another one now. */
  const changed = new Map<string, { wasThere: boolean; position: string | undefined }>();
  for (const { id: recordId, action, position, last } of changes) {
    // The earliest entry decides: a record first created after this state wasn't there, while one
    // deleted at 11 and created again at 13 was.
    const known = changed.get(recordId) ?? { wasThere: action !== "create", position: undefined };
    // Keeps the first old position found. If a record moved from P to Q and then from Q to R, P is
    // the place it had.
    known.position ??= position ?? last ?? undefined;
    changed.set(recordId, known);
  }
  const imported = source.query<{ id: string }>({
    text: `SELECT id FROM ${recordsTable(no)} WHERE born IN (SELECT version FROM table_history
      WHERE table_id = ? AND version >= ${VERSION_OF} AND no > ? AND record_id IS NULL AND action = 'create')`,
    values: [id, at, at],
  });
  // Has to come after the loop. An imported record that was edited later has an update as its
  // first entry and would otherwise pass for one that was already there.
  for (const record of imported) changed.set(record.id, { wasThere: false, position: undefined });

  const name = recordsTable(no);
  // Changed records are filtered out again below, so as many more are read. With 30 changed ones
  // 530 rows are read, and at least 500 unchanged ones remain if the table has them.
  const present = source.query<{ id: string; position: string }>({
    text: `SELECT id, position FROM ${name} ORDER BY position LIMIT ?`,
    values: [MOST_RECORDS + changed.size],
  });
  // The changed records that still exist today. They give the place of those that never moved, and
  // their number is needed for the total.
  const standing = source.query<{ id: string; position: string }>({
    text: `SELECT id, position FROM ${name} WHERE n IN (SELECT n FROM record_places
      WHERE table_no = ? AND record_id IN (SELECT value FROM json_each(?)))`,
    values: [no, JSON.stringify([...changed.keys()])],
  });
  const places = new Map(standing.map((row) => [row.id, row.position]));
  const [{ count }] = source.query<{ count: number }>({ text: `SELECT count(*) AS count FROM ${name}` }) as [
    { count: number },
  ];

  const back = [...changed].flatMap(([recordId, { wasThere, position }]) =>
    wasThere ? [{ id: recordId, position: position ?? places.get(recordId) ?? "" }] : [],
  );
  const first = [...present.filter((row) => !changed.has(row.id)), ...back]
    .toSorted((one, other) => (one.position < other.position ? -1 : 1))
    .slice(0, MOST_RECORDS)
    .map((row) => row.id);
  // Takes out every changed record that stands today and adds those that were there. With 100
  // records now, 2 created and 4 edited since, and 4 deleted, that is 100 - 6 + 8 = 102.
  return { first, total: count - standing.length + back.length };
}

function deletedBy(source: Source, table: TableRow, at: number): Map<string, PastRecord> {
  const rows = source.query<{ id: string; no: number }>({
    text: `SELECT other.record_id AS id, other.no FROM table_history AS own JOIN table_history AS other
        ON other.table_id = own.table_id AND other.group_id = own.group_id
      WHERE own.no = ? AND own.table_id = ? AND other.action = 'delete' AND other.no <= own.no
      ORDER BY other.no LIMIT ${MOST_RECORDS}`,
    values: [at, table.id],
  });
  const ids = rows.map(({ id }) => id);
  // The rows are in order, so this is the state before the first deletion of the group, when all
  // of them still stood. Deletions at 20 and 22 give 19; without any, -1 leads to the empty map.
  const before = (rows[0]?.no ?? 0) - 1;
  return before < 0
    ? new Map()
    : recordsAt(source, table, before, ids, pastLinks(source, { tableId: table.id, at: before }));
}

function asRecords(
  source: Source,
  table: TableRow,
  fields: readonly StoredField[],
  at: number,
  records: readonly (readonly [string, PastRecord])[],
): TableRecord[] {
  const changes = lastChanges(
    source,
    at,
    records.map(([id]) => id),
  );
  const all = records.map(([id, record]) => {
    const { created_at, created_by } = record;
    // Stands in for a record without an entry up to this state, such as an imported one: last
    // changed when it was created, at version 0. The spread below replaces these values where
    // there is an entry.
    const own = { created_at, created_by, updated_at: created_at, updated_by: created_by, version: 0 };
    const row = { ...own, ...changes.get(id) };
    const cells = fields.flatMap((field): [StoredField, CellValue][] => {
      // What the row itself knows comes before the stored cell. A field with neither is left out,
      // whereas a stored null is kept.
      const value = ownValue(field, row) ?? record.cells.get(field.id);
      return value === undefined ? [] : [[field, value]];
    });
    return { id, row, cells };
  });
  // The titler is given the cells of all records at once, which is why they are collected first
  // and written out in a second pass.
  const titled = createTitler(
    source,
    all.flatMap(({ cells }) => cells),
  );
  // The order is the index in the sorted list, counted from 0, and not the stored position.
  return all.map(({ id, row, cells }, order) => ({
    id,
    table_id: table.id,
    fields: Object.fromEntries(cells.map(([field, value]) => [field.id, titled(field, value)])),
    order,
    version: row.version,
    created_at: row.created_at,
    updated_at: row.updated_at,
    created_by_id: row.created_by,
    updated_by_id: row.updated_by,
  }));
}

type LastChange = Pick<RecordRow, "version" | "updated_at" | "updated_by">;

function lastChanges(source: Source, at: number, ids: readonly string[]): Map<string, LastChange> {
  // SQLite takes the bare columns of a group from the row that holds max(no), so version, time and
  // user belong to the last entry. Without max(no) it could pick any row, although the number
  // itself isn't used afterwards.
  const rows = source.query<LastChange & { id: string }>({
    text: `SELECT record_id AS id, max(no), version, created_at AS updated_at, user_id AS updated_by
      FROM table_history WHERE record_id IN (SELECT value FROM json_each(?)) AND no <= ? GROUP BY record_id`,
    values: [JSON.stringify(ids), at],
  });
  return new Map(
    rows.map(({ id, version, updated_at, updated_by }) => [id, { version, updated_at, updated_by }]),
  );
}
