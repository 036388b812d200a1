import { type CellKey, createCellKeys } from "#protocol/tables/cellKeys.ts";
import { classOfField } from "#protocol/tables/fieldTypes.ts";
import { fromColumn } from "../columns.ts";
import type { StoredField } from "../fields.ts";
import { recordsTable } from "../physical.ts";
import { readLinks } from "../recordRows.ts";
import type { TableRow } from "../schema.ts";
import { namesIn } from "./people.ts";
import type { ReadingSource } from "./source.ts";
import { cellOf } from "./where.ts";

/** What a view sorts or groups by, of the records that have changed since a version of the table, by their numbers. */
export function readKeys(
  source: ReadingSource,
  table: TableRow,
  field: StoredField,
  asGroup: boolean,
  since: number,
): (readonly [number, CellKey])[] {
  const rows = source.lists<[number, string | number | null]>({
    // the index of versions would only make it slower to read all of them
    text: `SELECT n, ${cellOf(field)} FROM ${recordsTable(table.no)} WHERE ${since < 0 ? "+" : ""}version > ?`,
    values: [since],
  });
  const names = classOfField(field.field_type) === "user" ? namesIn(source, table) : undefined;
  const keyOf = createCellKeys(field, (id) => names?.get(id), asGroup);
  if (field.link === null) return rows.map(([n, cell]) => [n, keyOf(fromColumn(field, cell))]);
  const links = readLinks(
    source,
    field,
    rows.map(([n]) => n),
  );
  return rows.map(([n]) => [n, keyOf(links.get(n))]);
}
