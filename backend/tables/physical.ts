import type { Database } from "../core/database.ts";
import type { TableRow } from "./schema.ts";

/**
 * The records of each smart table stand in an SQLite table of its own, with a column for each field. Its name and
 * those of its columns are made of our own whole numbers, never of what people have typed.
 */

/** A change of the columns has every connection read those of all tables anew: a new table has many at once. */
const SLOTS_AT_ONCE = 24;

export const recordsTable = (no: number) => `records_${Math.trunc(no)}`;
export const column = (slot: number) => `c${Math.trunc(slot)}`;

/** What a row of a table holds beside its cells. */
export interface RecordRow {
  /** The record's number in this table, by which links and queries name it. */
  n: number;
  id: string;
  /** Records stand in the order of these (`protocol/tables/positions.ts`). */
  position: string;
  /** The table's version when the record last changed, and when it was made. */
  version: number;
  born: number;
  created_at: string;
  created_by: string;
  updated_at: string;
  updated_by: string;
}

export const FIRST_SLOTS = SLOTS_AT_ONCE;

export function createRecordsTable(db: Database, no: number, slotCount = FIRST_SLOTS) {
  const name = recordsTable(no);
  // Columns without a type keep what they get: a number stays one, and so does a text of digits. No number comes
  // again: links and what readers remember go by them.
  db.query({
    text: `CREATE TABLE ${name} (
      n INTEGER PRIMARY KEY AUTOINCREMENT,
      id TEXT NOT NULL,
      position TEXT NOT NULL,
      version INTEGER NOT NULL,
      born INTEGER NOT NULL,
      created_at TEXT NOT NULL,
      created_by TEXT NOT NULL,
      updated_at TEXT NOT NULL,
      updated_by TEXT NOT NULL,
      ${slots(1, slotCount).join(", ")}
    )`,
  });
  db.query({ text: `CREATE INDEX ${name}_by_position ON ${name} (position)` });
  db.query({ text: `CREATE INDEX ${name}_by_version ON ${name} (version)` });
}

/** A column that nothing uses, also no field that can still come back. To be called within a transaction. */
export function takeSlot(db: Database, table: TableRow): number {
  return freeSlots(db, table)[0] ?? addSlots(db, table);
}

/** Makes as many columns as soon will be taken, for `inSlices`. */
export function* makeSlots(db: Database, table: TableRow, count: number) {
  while (freeSlots(db, table).length < count) yield db.transaction(() => addSlots(db, table));
}

function freeSlots(db: Database, { id }: TableRow): number[] {
  const { slots: count } = db.get<{ slots: number }>`SELECT slots FROM tables WHERE id = ${id}`!;
  const used = db.all<{ slot: number }>`SELECT slot FROM table_fields
    WHERE table_id = ${id} AND slot IS NOT NULL`;
  const taken = new Set(used.map(({ slot }) => slot));
  return Array.from({ length: count }, (_, index) => index + 1).filter((slot) => !taken.has(slot));
}

/** Adds columns, and answers the first of them. */
function addSlots(db: Database, { id, no }: TableRow): number {
  const { slots: count } = db.get<{ slots: number }>`SELECT slots FROM tables WHERE id = ${id}`!;
  const name = recordsTable(no);
  const isEmpty = db.query({ text: `SELECT 1 FROM ${name} LIMIT 1` }).length === 0;
  const added = isEmpty ? SLOTS_AT_ONCE : 1;
  if (isEmpty) renewRecordsTable(db, no, count + added);
  // reads the columns of all tables itself, which takes 10 ms with 1,000 of them
  else db.query({ text: `ALTER TABLE ${name} ADD COLUMN ${column(count + 1)}` });
  db.run`UPDATE tables SET slots = ${count + added} WHERE id = ${id}`;
  return count + 1;
}

/** Makes the table of records anew for one that is empty: takes a moment, whatever else there is. */
function renewRecordsTable(db: Database, no: number, slotCount: number) {
  const name = recordsTable(no);
  const last = db.get<{ seq: number }>`SELECT seq FROM sqlite_sequence WHERE name = ${name}`;
  db.query({ text: `DROP TABLE ${name}` });
  createRecordsTable(db, no, slotCount);
  if (last) db.run`INSERT INTO sqlite_sequence (name, seq) VALUES (${name}, ${last.seq})`;
}

/** Deletes a table's records, for `inSlices`: a large one takes long, and nobody shall wait for it. */
export function* dropRecordsTable(db: Database, no: number) {
  const name = recordsTable(no);
  const text = `DELETE FROM ${name} WHERE n IN (SELECT n FROM ${name} LIMIT 500) RETURNING id`;
  for (;;) {
    const isEmpty = db.transaction(() => {
      const gone = db.query<{ id: string }>({ text });
      for (const { id } of gone) db.run`DELETE FROM record_places WHERE record_id = ${id}`;
      return gone.length === 0;
    });
    if (isEmpty) break;
    yield;
  }
  db.query({ text: `DROP TABLE ${name}` });
}

/**
 * Frees the columns of fields that were deleted before this time, which nobody brings back any more; for `inSlices`.
 */
export function* freeColumns(db: Database, before: string) {
  const fields = db.all<{
    id: string;
    slot: number | null;
    no: number;
  }>`SELECT table_fields.id, slot, tables.no
    FROM table_fields JOIN tables ON tables.id = table_id WHERE deleted_at < ${before}
      AND NOT EXISTS (SELECT 1 FROM table_versions AS kept
        WHERE kept.table_id = tables.id AND kept.snapshot_at <= deleted_at)`;
  for (const { id, slot, no } of fields) {
    const [name, cell] = [recordsTable(no), column(slot ?? 0)];
    const text = `UPDATE ${name} SET ${cell} = NULL
      WHERE n IN (SELECT n FROM ${name} WHERE ${cell} IS NOT NULL LIMIT 500) RETURNING n`;
    while (slot !== null && db.query({ text }).length > 0) yield;
    db.run`DELETE FROM table_fields WHERE id = ${id}`;
  }
  if (fields.length > 0) yield* dropLostLinks(db);
}

/** Deletes links that no field shows any more, from neither end; for `inSlices`. */
export function* dropLostLinks(db: Database) {
  const lost = db.all<{ link: number }>`SELECT DISTINCT link FROM record_links
    WHERE link NOT IN (SELECT link FROM table_fields WHERE link IS NOT NULL)`;
  for (const { link } of lost)
    while (
      db.run`DELETE FROM record_links WHERE link = ${link}
        AND source IN (SELECT source FROM record_links WHERE link = ${link} LIMIT 500)` > 0
    )
      yield;
}

/** Numbers of tables whose records are still there although they themselves are gone, as after their organisation's end. */
export function orphanedRecordsTables(db: Database): number[] {
  const rows = db.all<{ name: string }>`SELECT name FROM sqlite_schema
    WHERE type = 'table' AND name GLOB 'records_[0-9]*'
      AND CAST(substr(name, 9) AS INTEGER) NOT IN (SELECT no FROM tables)`;
  return rows.map(({ name }) => Number(name.slice("records_".length)));
}

const slots = (from: number, to: number) =>
  Array.from({ length: to - from + 1 }, (_, index) => column(from + index));
