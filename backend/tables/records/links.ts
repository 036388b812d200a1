import type { CellValue, LinkedRecord } from "#protocol/tables/model.ts";
import type { Database } from "../../core/database.ts";
import { type StoredField, toField } from "../fields.ts";
import { endsOf, readLinks } from "../recordRows.ts";
import { type FieldRow, findTable, type TableRow } from "../schema.ts";

/** Notes records that look different now although nobody wrote into them: by table, their numbers. */
export type Touched = Map<string, Set<number>>;

export function touch(touched: Touched, tableId: string, ns: Iterable<number>) {
  const known = touched.get(tableId) ?? new Set();
  for (const n of ns) known.add(n);
  touched.set(tableId, known);
}

/** Links a record to these and to no others. Answers what the cell held before. */
export function writeLinks(
  db: Database,
  field: StoredField,
  n: number,
  value: CellValue | null,
  touched: Touched,
): readonly LinkedRecord[] {
  const { foreignTableId = "", relationship, isOneWay } = field.options;
  const before = readLinks(db, field, [n]).get(n) ?? [];
  const other = findTable(db, foreignTableId);
  if (!other || field.link === null) return before;

  const [here, there] = endsOf(field);
  const wanted = numbersOf(db, other, (value ?? []) as readonly LinkedRecord[]);
  const linked = db
    .query<{ other: number }>({
      text: `SELECT ${there} AS other FROM record_links WHERE link = ? AND ${here} = ?`,
      values: [field.link, n],
    })
    .map((row) => row.other);
  const gone = linked.filter((one) => !wanted.includes(one));
  const added = wanted.filter((one) => !linked.includes(one));

  for (const one of gone)
    db.query({
      text: `DELETE FROM record_links WHERE link = ? AND ${here} = ? AND ${there} = ?`,
      values: [field.link, n, one],
    });
  if (relationship === "OneOne" || relationship === "OneMany")
    for (const one of added) {
      // each of them belongs to one record here: it leaves the one that it had
      const left = db.query<{ here: number }>({
        text: `DELETE FROM record_links WHERE link = ? AND ${there} = ? RETURNING ${here} AS here`,
        values: [field.link, one],
      });
      touch(
        touched,
        field.table_id,
        left.map((row) => row.here),
      );
    }
  for (const [place, one] of wanted.entries()) {
    const [source, target] = here === "source" ? [n, one] : [one, n];
    db.run`INSERT INTO record_links (link, source, target, place) VALUES (${field.link}, ${source}, ${target}, ${place})
      ON CONFLICT DO UPDATE SET place = iif(${here} = 'source', excluded.place, place)`;
  }
  if (!isOneWay) touch(touched, other.id, [...gone, ...added]);
  return before;
}

/** The record is deleted: all that linked to it looks different. */
export function removeLinks(db: Database, table: TableRow, n: number, touched: Touched) {
  for (const field of fieldsLinkingTo(db, table.id)) {
    const [here, there] = endsOf(field);
    const rows = db.query<{ here: number }>({
      text: `DELETE FROM record_links WHERE link = ? AND ${there} = ? RETURNING ${here} AS here`,
      values: [field.link, n],
    });
    touch(
      touched,
      field.table_id,
      rows.map((row) => row.here),
    );
  }
  db.run`DELETE FROM record_links WHERE source = ${n} AND link IN (
    SELECT no FROM table_fields WHERE table_id = ${table.id} AND link = no)`;
}

/** Records have another title: those that link to them show it. */
export function touchLinking(db: Database, table: TableRow, ns: readonly number[], touched: Touched) {
  for (const field of fieldsLinkingTo(db, table.id)) {
    const [here, there] = endsOf(field);
    const rows = db.query<{ here: number }>({
      text: `SELECT ${here} AS here FROM record_links
        WHERE link = ? AND ${there} IN (SELECT value FROM json_each(?))`,
      values: [field.link, JSON.stringify(ns)],
    });
    touch(
      touched,
      field.table_id,
      rows.map((row) => row.here),
    );
  }
}

const fieldsLinkingTo = (db: Database, tableId: string): StoredField[] =>
  db.all<FieldRow>`SELECT * FROM table_fields WHERE type = 'link' AND deleted_at IS NULL
    AND settings ->> '$.options.foreignTableId' = ${tableId}`.map(toField);

/** In the given order; whatever is no record of that table is left out. */
function numbersOf(db: Database, { no }: TableRow, links: readonly LinkedRecord[]): number[] {
  const ids = links.map(({ id }) => id);
  const rows = db.all<{ record_id: string; n: number }>`SELECT record_id, n FROM record_places
    WHERE table_no = ${no} AND record_id IN (SELECT value FROM json_each(${JSON.stringify(ids)}))`;
  const byId = new Map(rows.map(({ record_id, n }) => [record_id, n]));
  return ids.flatMap((id) => byId.get(id) ?? []);
}
