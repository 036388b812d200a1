import { classOfField } from "#protocol/tables/fieldTypes.ts";
import type { AttachmentReference } from "#protocol/tables/model.ts";
import { sortKey } from "#protocol/tables/sortKey.ts";
import type { StoredField } from "../fields.ts";
import { recordsTable } from "../physical.ts";
import { readLinks } from "../recordRows.ts";
import type { TableRow } from "../schema.ts";
import { namesIn } from "./people.ts";
import type { ReadingSource } from "./source.ts";
import { cellOf } from "./where.ts";

/** What a cell is sorted by: all of a field are of one kind. Null for an empty one. */
export type Key = string | number | null;

/** Of the records that have changed since a version of the table, by their numbers. */
export function readKeys(
  source: ReadingSource,
  table: TableRow,
  field: StoredField,
  asGroup: boolean,
  since: number,
): (readonly [number, Key])[] {
  const rows = source.lists<[number, string | number | null]>({
    // the index of versions would only make it slower to read all of them
    text: `SELECT n, ${cellOf(field)} FROM ${recordsTable(table.no)} WHERE ${since < 0 ? "+" : ""}version > ?`,
    values: [since],
  });
  if (field.link !== null) {
    const links = readLinks(
      source,
      field,
      rows.map(([n]) => n),
    );
    return rows.map(([n]) => {
      const linked = links.get(n);
      if (!linked) return [n, null];
      const titles = sortKey(linked.map(({ title }) => title).join(", "));
      const ids = linked.map(({ id }) => id).sort();
      return [n, asGroup ? `${titles}\0${ids.join(",")}` : titles];
    });
  }
  // what was never filled counts as unchecked
  if (classOfField(field.field_type) === "checkbox") return rows.map(([n, cell]) => [n, cell ?? 0]);
  const keyOf = keyMaker(source, table, field, asGroup);
  return rows.map(([n, cell]) => [n, cell === null ? null : keyOf(cell)]);
}

function keyMaker(
  source: ReadingSource,
  table: TableRow,
  field: StoredField,
  asGroup: boolean,
): (cell: string | number) => Key {
  const whole = (text: string, cell: string) => (asGroup ? `${sortKey(text)}\0${cell}` : sortKey(text));
  switch (classOfField(field.field_type)) {
    case "number":
      return (cell) => (typeof cell === "number" ? cell : null);
    case "date":
      return String;
    case "attachment":
      return (cell) => {
        const files = JSON.parse(String(cell)) as AttachmentReference[];
        return whole(files.map(({ name }) => name).join(", "), String(cell));
      };
    case "select":
    case "multi_select": {
      // as their author has put them; those that aren't offered any more come behind
      const places = new Map((field.options.choices ?? []).map(({ value }, place) => [value, place]));
      const placeOf = (value: string) =>
        places.has(value) ? String(places.get(value)).padStart(4, "0") : `~${whole(value, value)}`;
      if (field.field_type !== "multi_select") return (cell) => placeOf(String(cell));
      return (cell) => (JSON.parse(String(cell)) as string[]).map(placeOf).sort().join(",");
    }
    case "user": {
      const names = namesIn(source, table);
      const nameOf = (id: string) => whole(names.get(id) ?? id, id);
      return (cell) =>
        field.slot === null
          ? nameOf(String(cell))
          : (JSON.parse(String(cell)) as string[]).map(nameOf).sort().join(",");
    }
    default:
      return (cell) => whole(String(cell), String(cell));
  }
}
