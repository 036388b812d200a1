import type { ViewRecordsQuery } from "#protocol/api/table.ts";
import type { TableRecord } from "#protocol/tables/model.ts";
import type { StoredField } from "../fields.ts";
import { recordsTable } from "../physical.ts";
import { readRecords } from "../recordRows.ts";
import type { Source, TableRow } from "../schema.ts";
import { type Asked, textsOf } from "./asked.ts";

type Wanted = Pick<Asked, "source" | "table" | "fields" | "files"> & {
  query: Pick<ViewRecordsQuery, "fields" | "field_key_type">;
};

/** Whether a view is asked for ids alone, as of very many records. */
export const wantsIdsOnly = ({ fields }: Pick<ViewRecordsQuery, "fields">) =>
  Array.isArray(fields) && fields.length === 0;

/** These records with the cells that were asked for, numbered from `first` on. */
export function pageRecords(
  { source, table, fields, query, files }: Wanted,
  ns: readonly number[],
  first = 0,
): TableRecord[] {
  const wanted = textsOf(query.fields);
  const read = wanted
    ? fields.filter(({ id, name }) => wanted.includes(id) || wanted.includes(name))
    : fields;
  const records = wantsIdsOnly(query)
    ? readIds(source, table, ns)
    : readRecords(source, table, read, ns, files);
  return records.map((record, index) => ({
    ...record,
    ...(query.field_key_type === "name" && record.fields && { fields: byName(read, record.fields) }),
    order: first + index,
  }));
}

export function idsOf(
  source: Source,
  { no }: Pick<TableRow, "no">,
  ns: readonly number[],
): Map<number, string> {
  const rows = source.query<{ n: number; id: string }>({
    text: `SELECT n, id FROM ${recordsTable(no)} WHERE n IN (SELECT value FROM json_each(?))`,
    values: [JSON.stringify(ns)],
  });
  return new Map(rows.map(({ n, id }) => [n, id]));
}

/** The number of a record; -1 for one that isn't in this table. */
export const numberOf = (source: Source, table: Pick<TableRow, "no">, recordId: string): number =>
  numbersOf(source, table, [recordId])[0] ?? -1;

/** The numbers of those records that are in this table, in any order. */
export const numbersOf = (
  source: Source,
  { no }: Pick<TableRow, "no">,
  recordIds: readonly string[],
): number[] =>
  source
    .query<{ n: number }>({
      text: `SELECT n FROM record_places
        WHERE record_id IN (SELECT value FROM json_each(?)) AND table_no = ?`,
      values: [JSON.stringify(recordIds), no],
    })
    .map(({ n }) => n);

function readIds(source: Source, table: TableRow, ns: readonly number[]): TableRecord[] {
  const ids = idsOf(source, table, ns);
  // whoever asks for ids reads nothing else
  return ns.flatMap((n) => (ids.has(n) ? [{ id: ids.get(n)! } as TableRecord] : []));
}

const byName = (fields: readonly StoredField[], cells: TableRecord["fields"]) =>
  Object.fromEntries(fields.flatMap(({ id, name }) => (cells[id] === undefined ? [] : [[name, cells[id]]])));
