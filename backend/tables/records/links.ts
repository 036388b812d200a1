import { linksOne, linksOwn } from "#protocol/tables/fieldTypes.ts";
import type { CellValue, LinkedRecord } from "#protocol/tables/model.ts";
import type { Database } from "../../core/database.ts";
import { type StoredField, toField } from "../fields.ts";
import { recordsTable } from "../physical.ts";
import { endsOf, readLinks } from "../recordRows.ts";
import { type FieldRow, findTable, type TableRow } from "../schema.ts";

/** Notes records that look different now although nobody wrote into them: by table, their numbers. */
export type Touched = Map<string, Set<number>>;

function touch(touched: Touched, tableId: string, ns: Iterable<number>) {
  const known = touched.get(tableId) ?? new Set();
  for (const n of ns) known.add(n);
  touched.set(tableId, known);
}

/** A record that had to give up links, since the linked ones belong to one record each. */
export interface Robbed {
  n: number;
  before: readonly LinkedRecord[];
  after: readonly LinkedRecord[];
}

/** Links a record to these and to no others. */
export function writeLinks(
  db: Database,
  field: StoredField,
  n: number,
  value: CellValue | null,
  touched: Touched,
): readonly Robbed[] {
  const { foreignTableId = "", isOneWay } = field.options;
  const other = findTable(db, foreignTableId);
  if (!other || field.link === null) return [];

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
  const robbed = linksOwn(field.options) ? rob(db, field, added) : [];
  touch(
    touched,
    field.table_id,
    robbed.map((record) => record.n),
  );
  for (const [place, one] of wanted.entries()) {
    const [source, target] = here === "source" ? [n, one] : [one, n];
    db.run`INSERT INTO record_links (link, source, target, place) VALUES (${field.link}, ${source}, ${target}, ${place})
      ON CONFLICT DO UPDATE SET place = iif(${here} = 'source', excluded.place, place)`;
  }
  if (!isOneWay) touch(touched, other.id, [...gone, ...added]);
  return robbed;
}

function rob(db: Database, field: StoredField, linked: readonly number[]): Robbed[] {
  const [here, there] = endsOf(field);
  const rows = db.query<{ n: number }>({
    text: `SELECT DISTINCT ${here} AS n FROM record_links
      WHERE link = ? AND ${there} IN (SELECT value FROM json_each(?))`,
    values: [field.link, JSON.stringify(linked)],
  });
  if (rows.length === 0) return [];
  const ns = rows.map(({ n }) => n);
  const before = readLinks(db, field, ns);
  db.query({
    text: `DELETE FROM record_links WHERE link = ? AND ${there} IN (SELECT value FROM json_each(?))`,
    values: [field.link, JSON.stringify(linked)],
  });
  const after = readLinks(db, field, ns);
  return ns.map((n) => ({ n, before: before.get(n) ?? [], after: after.get(n) ?? [] }));
}

/** Which records link to this one by fields that go one way, so that none of its own cells tells it: ids by field id. */
export function linksInto(
  db: Database,
  linking: readonly StoredField[],
  n: number,
): Record<string, string[]> {
  const into: Record<string, string[]> = {};
  for (const field of linking.filter(({ options }) => options.isOneWay)) {
    const [here, there] = endsOf(field);
    const rows = db.query<{ id: string }>({
      text: `SELECT id FROM record_links JOIN ${recordsTable(findTable(db, field.table_id)!.no)} AS own
        ON own.n = ${here} WHERE link = ? AND ${there} = ?`,
      values: [field.link, n],
    });
    if (rows.length > 0) into[field.id] = rows.map(({ id }) => id);
  }
  return into;
}

/** The record is back: those that linked to it do so again, unless they link elsewhere by now. */
export function restoreLinksInto(
  db: Database,
  linking: readonly StoredField[],
  n: number,
  into: Readonly<Record<string, readonly string[]>>,
  touched: Touched,
) {
  for (const field of linking) {
    const ids = into[field.id];
    if (!ids) continue;
    const [here, there] = endsOf(field);
    const isSingle = linksOne(field.options);
    const ns = numbersOf(
      db,
      findTable(db, field.table_id)!,
      ids.map((id) => ({ id })),
    );
    for (const one of linksOwn(field.options) ? ns.slice(0, 1) : ns) {
      const [last] = db.query<{ place: number | null }>({
        text: `SELECT max(place) AS place FROM record_links WHERE link = ? AND ${here} = ?`,
        values: [field.link, one],
      });
      const place = last?.place ?? null;
      if (isSingle && place !== null) continue;
      db.query({
        text: `INSERT INTO record_links (link, ${here}, ${there}, place) VALUES (?, ?, ?, ?) ON CONFLICT DO NOTHING`,
        values: [field.link, one, n, (place ?? -1) + 1],
      });
      touch(touched, field.table_id, [one]);
    }
  }
}

/** Those of these links whose record belongs to another one by now, and to which. */
export function takenLinks(
  db: Database,
  field: StoredField,
  recordId: string,
  linkedIds: readonly string[],
): { id: string; holder: string }[] {
  const [own, other] = [findTable(db, field.table_id), findTable(db, field.options.foreignTableId ?? "")];
  if (!own || !other || !linksOwn(field.options) || linkedIds.length === 0) return [];
  const [here, there] = endsOf(field);
  return db.query({
    text: `SELECT linked.id, own.id AS holder FROM record_links
      JOIN ${recordsTable(other.no)} AS linked ON linked.n = ${there}
      JOIN ${recordsTable(own.no)} AS own ON own.n = ${here}
      WHERE link = ? AND ${there} IN (SELECT n FROM record_places WHERE record_id IN (SELECT value FROM json_each(?)))
        AND own.id <> ?`,
    values: [field.link, JSON.stringify(linkedIds), recordId],
  });
}

/** The record is deleted: all that linked to it looks different. */
export function removeLinks(
  db: Database,
  tableId: string,
  linking: readonly StoredField[],
  n: number,
  touched: Touched,
) {
  for (const field of linking) {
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
    SELECT no FROM table_fields WHERE table_id = ${tableId} AND link = no)`;
}

/** Notes that records have another title: those that link to them show it. */
export function touchLinking(
  db: Database,
  linking: readonly StoredField[],
  ns: readonly number[],
  touched: Touched,
) {
  for (const field of linking) {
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

/** The fields of all tables whose cells show records of this one, or did until they were deleted. */
export const fieldsLinkingTo = (
  db: Database,
  tableId: string,
  { areDeleted = false }: { areDeleted?: boolean } = {},
): StoredField[] =>
  db.all<FieldRow>`SELECT * FROM table_fields WHERE type = 'link' AND (deleted_at IS NOT NULL) = ${Number(areDeleted)}
    AND settings ->> '$.options.foreignTableId' = ${tableId}`.map(toField);

/** The numbers of records in the given order; whatever is no record of that table is left out. */
function numbersOf(db: Database, { no }: TableRow, links: readonly LinkedRecord[]): number[] {
  const ids = links.map(({ id }) => id);
  const rows = db.all<{ record_id: string; n: number }>`SELECT record_id, n FROM record_places
    WHERE table_no = ${no} AND record_id IN (SELECT value FROM json_each(${JSON.stringify(ids)}))`;
  const byId = new Map(rows.map(({ record_id, n }) => [record_id, n]));
  return ids.flatMap((id) => byId.get(id) ?? []);
}
