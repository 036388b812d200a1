/*
 * Cuts a sorted list of record numbers into nested stretches, one level for each group field. A
 * first pass compares only ranks and leaves values and paths blank; a second reads the first
 * record of each stretch and fills them in, from the outer level inwards. The list must already be
 * sorted by these same groups in this order, since only neighbours are compared.
 */
import { classOfField } from "#protocol/tables/fieldTypes.ts";
import { groupPath } from "#protocol/tables/groupPath.ts";
import { everyGroup, type GroupStretch } from "#protocol/tables/groupStretches.ts";
import type { CellValue } from "#protocol/tables/model.ts";
import { readRecords } from "../recordRows.ts";
import type { Asked } from "./asked.ts";

/** The groups are the first that the list is sorted by, so that each is a stretch of it. */
export function groupsOf(
  { source, lists, table, groups }: Pick<Asked, "source" | "lists" | "table" | "groups">,
  list: readonly number[],
): GroupStretch[] {
  const ranks = groups.map(({ field }) => lists.ranks.of(table, field, true).of);
  const build = (level: number, from: number, to: number): GroupStretch[] => {
    const found: GroupStretch[] = [];
    const own = ranks[level];
    if (!own) return found;
    for (let start = from; start < to;) {
      const rank = own[list[start]!];
      let end = start + 1;
      // With the ranks 2, 2, 5 this gives the stretches 0 to 2 and 2 to 3: `to` is exclusive.
      while (end < to && own[list[end]!] === rank) end++;
      found.push({ from: start, to: end, path: "", value: null, children: build(level + 1, start, end) });
      start = end;
    }
    return found;
  };
  const tree = build(0, 0, list.length);

  const fields = groups.map(({ field }) => field);
  // An outer group and its first inner one start at the same record, which the set keeps from
  // being read twice.
  const firsts = [...new Set(everyGroup(tree).map(({ from }) => list[from]!))];
  const records = readRecords(source, table, fields, firsts);
  // Pairs by position, so the records have to come back in the order of `firsts`.
  const cells = new Map(records.map((record, index) => [firsts[index]!, record.fields]));
  const name = (nodes: readonly GroupStretch[], level: number, outer: readonly (CellValue | null)[]) => {
    const field = fields[level]!;
    for (const node of nodes) {
      // what was never filled counts as unchecked
      const empty = classOfField(field.field_type) === "checkbox" ? false : null;
      node.value = cells.get(list[node.from]!)?.[field.id] ?? empty;
      const values = [...outer, node.value];
      node.path = groupPath(values);
      if (node.children.length > 0) name(node.children, level + 1, values);
    }
  };
  if (tree.length > 0) name(tree, 0, []);
  return tree;
}
