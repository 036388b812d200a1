import { classOfField } from "#protocol/tables/fieldTypes.ts";
import { sortKey } from "#protocol/tables/sortKey.ts";
import type { StoredField } from "../fields.ts";
import { recordsTable } from "../physical.ts";
import { readLinks } from "../recordRows.ts";
import type { Source, TableRow } from "../schema.ts";
import { cellOf } from "./where.ts";

/** By the number of the record. Null for an empty cell, which stands last either way. */
export type Keys = (string | number | null)[];

interface Kept {
  version: number;
  keys: Keys;
}

/** Some megabytes each. */
const MOST_KEPT = 40;

/**
 * What the cells of fields are sorted by. Texts take long to compare as people expect, so their keys are kept, and
 * only those of changed records are made anew.
 */
export function createKeys(source: Source) {
  const kept = new Map<string, Kept>();

  return {
    /** With `asGroup`, different values never have the same key, or groups would fall apart. */
    of(table: TableRow, field: StoredField, asGroup = false): Keys {
      const choices = field.options.choices?.map(({ value }) => value) ?? [];
      const name = JSON.stringify([table.no, field.no, field.field_type, asGroup, choices]);
      return refresh(name, table, (since) => readKeys(table, field, asGroup, since));
    },
    positions: (table: TableRow): Keys =>
      refresh(`${table.no} position`, table, (since) => read(table, "position", since)),
  };

  function refresh(
    name: string,
    table: TableRow,
    readSince: (version: number) => Iterable<[number, string | number | null]>,
  ) {
    const known = kept.get(name) ?? { version: -1, keys: [] };
    if (known.version < table.version) for (const [n, key] of readSince(known.version)) known.keys[n] = key;
    known.version = table.version;
    kept.delete(name);
    kept.set(name, known);
    if (kept.size > MOST_KEPT) kept.delete(kept.keys().next().value!);
    return known.keys;
  }

  function read(table: TableRow, cell: string, since: number): [number, string | number | null][] {
    return source
      .query<{ n: number; cell: string | number | null }>({
        text: `SELECT n, ${cell} AS cell FROM ${recordsTable(table.no)}${since < 0 ? "" : " WHERE version > ?"}`,
        values: since < 0 ? [] : [since],
      })
      .map(({ n, cell }) => [n, cell]);
  }

  function* readKeys(
    table: TableRow,
    field: StoredField,
    asGroup: boolean,
    since: number,
  ): Iterable<[number, string | number | null]> {
    if (field.link !== null) {
      const ns = read(table, "n", since).map(([n]) => n);
      const links = readLinks(source, field, ns);
      for (const n of ns) {
        const titles = links.get(n)?.map(({ title = "" }) => title);
        yield [n, titles ? sortKey(titles.join(", ")) : null];
      }
      return;
    }
    const keyOf = keyMaker(source, field, asGroup);
    for (const [n, cell] of read(table, cellOf(field), since)) yield [n, cell === null ? null : keyOf(cell)];
  }
}

function keyMaker(
  source: Source,
  field: StoredField,
  asGroup: boolean,
): (cell: string | number) => string | number {
  const whole = (text: string, cell: string) => (asGroup ? `${sortKey(text)}\0${cell}` : sortKey(text));
  switch (classOfField(field.field_type)) {
    case "number":
    case "checkbox":
      return (cell) => cell;
    case "date":
      return (cell) => String(cell);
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
      const names = namesOfPeople(source);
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

const namesOfPeople = (source: Source) =>
  new Map(
    source
      .query<{ id: string; name: string }>({ text: "SELECT id, nickname AS name FROM users" })
      .map(({ id, name }) => [id, name]),
  );
