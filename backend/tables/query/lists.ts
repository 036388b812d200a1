import type { StoredField } from "../fields.ts";
import { recordsTable } from "../physical.ts";
import type { Source, TableRow } from "../schema.ts";
import { createKeys, type Keys } from "./keys.ts";
import type { Condition } from "./where.ts";

export interface Sorting {
  field: StoredField;
  direction: "asc" | "desc";
  /** Records with the same value come to stand together, whatever their texts are like. */
  asGroup?: boolean;
}

/** More changed rows than these, and sorting all of them anew is faster. */
const FEW = 2000;
const ORDERS_KEPT = 12;
const LISTS_KEPT = 40;

/**
 * Every question about a table is one list: the numbers of all records in their order, without those that the rules
 * leave out. Its length is the total and a stretch of it a page, wherever that lies. Orders outlive changes of the
 * table: only the changed records get a new place.
 */
export function createLists(source: Source) {
  const keys = createKeys(source);
  const orders = new Map<string, { version: number; ns: number[] }>();
  const lists = new Map<string, readonly number[]>();

  return {
    keys,
    of(table: TableRow, sorts: readonly Sorting[], where: Condition): readonly number[] {
      const order = JSON.stringify([
        table.no,
        table.schema_version,
        sorts.map(({ field, direction, asGroup }) => [field.no, direction, asGroup]),
      ]);
      const name = JSON.stringify([order, table.version, where.text, where.values]);
      return remember(lists, name, LISTS_KEPT, () => {
        const ns = orderOf(table, order, sorts);
        const passes = new Uint8Array(ns.reduce((most, n) => Math.max(most, n), 0) + 1);
        const rows = source.query<{ n: number }>({
          text: `SELECT n FROM ${recordsTable(table.no)} WHERE ${where.text}`,
          values: where.values,
        });
        for (const { n } of rows) passes[n] = 1;
        return ns.filter((n) => passes[n] === 1);
      });
    },
  };

  /** May still name records that were deleted since. */
  function orderOf(table: TableRow, name: string, sorts: readonly Sorting[]): number[] {
    const known = orders.get(name);
    const compare = comparer(table, sorts);
    const changed = known?.version === table.version ? [] : changedSince(table, known?.version ?? -1);
    let ns = known?.ns ?? [];
    if (!known || changed.length > FEW) ns = changedSince(table, -1).sort(compare);
    else if (changed.length > 0) {
      const moved = new Set(changed);
      ns = ns.filter((n) => !moved.has(n));
      for (const n of changed) ns.splice(placeOf(ns, n, compare), 0, n);
    }
    orders.delete(name);
    orders.set(name, { version: table.version, ns });
    if (orders.size > ORDERS_KEPT) orders.delete(orders.keys().next().value!);
    return ns;
  }

  function changedSince({ no }: TableRow, version: number): number[] {
    const rows = source.query<{ n: number }>({
      text: `SELECT n FROM ${recordsTable(no)} WHERE version > ?`,
      values: [version],
    });
    return rows.map(({ n }) => n);
  }

  /** Empty cells come last both ways; what is alike stands as people have put it. */
  function comparer(table: TableRow, sorts: readonly Sorting[]): (one: number, other: number) => number {
    const columns = sorts.map(({ field, direction, asGroup }) => ({
      keys: keys.of(table, field, asGroup),
      sign: direction === "desc" ? -1 : 1,
    }));
    const positions = keys.positions(table);
    return (one, other) => {
      for (const { keys, sign } of columns) {
        const result = compareKeys(keys, one, other, sign);
        if (result !== 0) return result;
      }
      return compareKeys(positions, one, other, 1) || one - other;
    };
  }
}

export type Lists = ReturnType<typeof createLists>;

function compareKeys(keys: Keys, one: number, other: number, sign: number): number {
  const [a, b] = [keys[one] ?? null, keys[other] ?? null];
  if (a === b) return 0;
  if (a === null) return 1;
  if (b === null) return -1;
  return a < b ? -sign : sign;
}

function placeOf(ns: readonly number[], n: number, compare: (one: number, other: number) => number): number {
  let [from, to] = [0, ns.length];
  while (from < to) {
    const middle = (from + to) >> 1;
    if (compare(ns[middle]!, n) < 0) from = middle + 1;
    else to = middle;
  }
  return from;
}

function remember<Value>(known: Map<string, Value>, name: string, most: number, make: () => Value): Value {
  const value = known.get(name) ?? make();
  known.delete(name);
  known.set(name, value);
  if (known.size > most) known.delete(known.keys().next().value!);
  return value;
}
