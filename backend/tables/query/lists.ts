import type { StoredField } from "../fields.ts";
import { recordsTable } from "../physical.ts";
import type { TableRow } from "../schema.ts";
import { kept } from "./kept.ts";
import { createRanks, type Ranks } from "./ranks.ts";
import type { ReadingSource } from "./source.ts";
import type { Condition } from "./where.ts";

export interface Sorting {
  field: StoredField;
  direction: "asc" | "desc";
  /** Whether records with the same value come to stand together, whatever their texts are like. */
  asGroup?: boolean;
}

export type Lists = ReturnType<typeof createLists>;

/** How many records all remembered lists have together. */
const RECORDS_KEPT = 4_000_000;

/**
 * Every question about a table is one list: the numbers of the records that pass the rules, in their order. Its length
 * is the total and a stretch of it a page, wherever that lies.
 */
export function createLists(source: ReadingSource) {
  const ranks = createRanks(source);
  const lists = kept<readonly number[]>(RECORDS_KEPT, (list) => list.length + 1000);

  return {
    ranks,
    of(table: TableRow, sorts: readonly Sorting[], where: Condition): readonly number[] {
      const order = sorts.map(({ field, direction, asGroup }) => [field.no, direction, asGroup]);
      const name = [table.no, table.version, table.schema_version, order, where.text, where.values];
      return lists.get(JSON.stringify(name), () => {
        const rows = source.lists<[number]>({
          text: `SELECT n FROM ${recordsTable(table.no)} WHERE ${where.text}`,
          values: where.values,
        });
        // what is alike stands as people have put it
        let ns = inOrder(
          rows.map(([n]) => n),
          ranks.positions(table),
          "asc",
        );
        for (const { field, direction, asGroup } of sorts.toReversed())
          ns = inOrder(ns, ranks.of(table, field, asGroup), direction);
        return ns;
      });
    },
  };
}

/** Sorts records. Empty cells come last both ways; what has the same rank stays as it stands. */
function inOrder(ns: readonly number[], { of, count }: Ranks, direction: "asc" | "desc"): number[] {
  const placeOf = (n: number) => {
    const rank = of[n]!;
    return rank < 0 ? count : direction === "desc" ? count - 1 - rank : rank;
  };
  // how many stand before each rank
  const next = new Int32Array(count + 2);
  for (const n of ns) next[placeOf(n) + 1]!++;
  for (let rank = 1; rank < next.length; rank++) next[rank]! += next[rank - 1]!;
  const sorted = ns.slice();
  for (const n of ns) sorted[next[placeOf(n)]!++] = n;
  return sorted;
}
