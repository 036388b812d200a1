import type { CellKey } from "#protocol/tables/cellKeys.ts";
import { classOfField } from "#protocol/tables/fieldTypes.ts";
import type { StoredField } from "../fields.ts";
import { recordsTable } from "../physical.ts";
import type { TableRow } from "../schema.ts";
import { readKeys } from "./keys.ts";
import { kept } from "./kept.ts";
import { namesIn } from "./people.ts";
import type { ReadingSource } from "./source.ts";

/** Where the cells of a field stand among each other. Equal ones share a rank. */
export interface Ranks {
  /** The rank of each record by its number; -1 for an empty cell. */
  of: Int32Array;
  /** How many different ones there are. */
  count: number;
}

interface Column {
  version: number;
  keys: (CellKey | undefined)[];
  /** The numbers of all records with a value, in the order of their keys; also of some that were deleted since. */
  sorted: number[];
  ranks: Ranks;
}

/** For how many cells keys are remembered, of some fifty bytes each. */
const CELLS_KEPT = 3_000_000;

/**
 * Texts take long to compare as people expect. So each field is sorted once, and then only whole numbers are compared.
 * A change of the table costs no more than finding a new place for the changed cells.
 */
export function createRanks(source: ReadingSource) {
  const columns = kept<Column>(CELLS_KEPT, ({ keys }) => keys.length);
  const empty = (): Column => ({
    version: -1,
    keys: [],
    sorted: [],
    ranks: { of: new Int32Array(), count: 0 },
  });

  return {
    /**
     * The order of a field's values. With `asGroup`, only equal cells are alike, however alike their texts are to
     * people.
     */
    of(table: TableRow, field: StoredField, asGroup = false): Ranks {
      const choices = field.options.choices?.map(({ value }) => value) ?? [];
      const isPeople = classOfField(field.field_type) === "user";
      // somebody with a new name stands elsewhere, although no cell has changed
      const names = isPeople ? [...namesIn(source, table).values()] : [];
      const name = JSON.stringify([
        table.no,
        field.no,
        field.slot,
        field.field_type,
        asGroup,
        choices,
        names,
      ]);
      const column = columns.get(name, empty);
      return refresh(column, table, () => readKeys(source, table, field, asGroup, column.version));
    },
    positions(table: TableRow): Ranks {
      const column = columns.get(`${table.no} position`, empty);
      return refresh(column, table, () =>
        source.lists<[number, string]>({
          text: `SELECT n, position FROM ${recordsTable(table.no)}
            ${column.version < 0 ? "ORDER BY position" : "WHERE version > ?"}`,
          values: column.version < 0 ? [] : [column.version],
        }),
      );
    },
  };
}

function refresh(
  column: Column,
  { version }: TableRow,
  read: () => Iterable<readonly [number, CellKey]>,
): Ranks {
  if (column.version === version) return column.ranks;
  const { keys } = column;
  const changed: number[] = [];
  for (const [n, key] of read()) {
    if (keys[n] === key) continue;
    // a list without gaps is read faster
    while (keys.length < n) keys.push(undefined);
    keys[n] = key;
    changed.push(n);
  }
  column.version = version;
  if (changed.length > 0) {
    column.sorted = placeAnew(column.sorted, changed, keys);
    column.ranks = rank(column.sorted, keys);
  }
  return column.ranks;
}

function placeAnew(sorted: readonly number[], changed: readonly number[], keys: Column["keys"]): number[] {
  const compare = (one: number, other: number) => {
    const [a, b] = [keys[one]!, keys[other]!];
    return a < b ? -1 : a > b ? 1 : 0;
  };
  const isChanged = new Set(changed);
  const stayed = sorted.length > 0 ? sorted.filter((n) => !isChanged.has(n)) : [];
  const news = changed.filter((n) => keys[n] !== null).sort(compare);
  if (stayed.length === 0) return news;

  const placed: number[] = [];
  let next = 0;
  for (const n of news) {
    const end = placeOf(stayed, n, next, compare);
    while (next < end) placed.push(stayed[next++]!);
    placed.push(n);
  }
  while (next < stayed.length) placed.push(stayed[next++]!);
  return placed;
}

function placeOf(
  sorted: readonly number[],
  n: number,
  from: number,
  compare: (one: number, other: number) => number,
): number {
  let to = sorted.length;
  while (from < to) {
    const middle = (from + to) >> 1;
    if (compare(sorted[middle]!, n) < 0) from = middle + 1;
    else to = middle;
  }
  return from;
}

function rank(sorted: readonly number[], keys: Column["keys"]): Ranks {
  const of = new Int32Array(keys.length).fill(-1);
  let count = 0;
  let last: CellKey | undefined;
  for (const n of sorted) {
    const key = keys[n]!;
    if (key !== last) count++;
    last = key;
    of[n] = count - 1;
  }
  return { of, count };
}
