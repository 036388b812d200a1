/*
 * Puts record ids in the order of a view and cuts the sorted list into nested groups. Both parts
 * compare the same prepared keys, and `buildGroups` only joins neighbours, so its ids must already
 * be sorted by the group columns, outermost first. Otherwise one group would fall into several
 * stretches.
 */
import type { CellKey } from "#protocol/tables/cellKeys.ts";
import { classOfField } from "#protocol/tables/fieldTypes.ts";
import { groupPath } from "#protocol/tables/groupPath.ts";
import type { GroupStretch } from "#protocol/tables/groupStretches.ts";
import type { CellValue, SortRule } from "#protocol/tables/model.ts";
import { isEmptyValue } from "#protocol/tables/rules.ts";
import type { RuledField } from "./filterRules.ts";

export interface SortColumn {
  /** What each record sorts by. */
  keys: ReadonlyMap<string, CellKey>;
  direction: SortRule["direction"];
}

/** Sorts records. Those that are alike stay as they stand. */
export function sortIds(ids: readonly string[], columns: readonly SortColumn[]): readonly string[] {
  if (columns.length === 0) return ids;
  return ids.toSorted((one, other) => {
    for (const { keys, direction } of columns) {
      const [a, b] = [keys.get(one) ?? null, keys.get(other) ?? null];
      if (a === b) continue;
      // Decided before the direction is looked at, so records without a key stand last both
      // ascending and descending.
      if (a === null || b === null) return a === null ? 1 : -1;
      // Descending with 2 and 5: `a < b` is true, the direction test is false, so the result is 1
      // and 5 comes first.
      return a < b === (direction === "asc") ? -1 : 1;
    }
    return 0;
  });
}

export interface GroupColumn extends SortColumn {
  field: RuledField;
  cell(id: string): CellValue | null | undefined;
}

/** The groups are the first that the list is sorted by, so that each is a stretch of it. */
export function buildGroups(ids: readonly string[], columns: readonly GroupColumn[]): GroupStretch[] {
  const build = (
    level: number,
    from: number,
    to: number,
    outer: readonly (CellValue | null)[],
  ): GroupStretch[] => {
    const column = columns[level];
    const found: GroupStretch[] = [];
    if (!column) return found;
    const { keys, cell, field } = column;
    // Each round takes one run of equal keys; its children are sought within that run, with places
    // still counted from the start of `ids`.
    for (let start = from; start < to;) {
      const key = keys.get(ids[start]!);
      let end = start + 1;
      while (end < to && keys.get(ids[end]!) === key) end++;
      const own = cell(ids[start]!);
      // An empty checkbox counts as unchecked, so its group has the value false, not null.
      const value = isEmptyValue(own) ? (classOfField(field.field_type) === "checkbox" ? false : null) : own!;
      const values = [...outer, value];
      const children = build(level + 1, start, end, values);
      found.push({ from: start, to: end, path: groupPath(values), value, children });
      start = end;
    }
    return found;
  };
  return build(0, 0, ids.length, []);
}
