import type { GroupNode } from "../api/table.ts";
import type { CellValue } from "./model.ts";

/** A group as a stretch of a sorted list, up to `to`, which isn't part of it. */
export interface GroupStretch {
  from: number;
  to: number;
  path: string;
  value: CellValue | null;
  children: GroupStretch[];
}

/** All groups, each before those within it. */
export const everyGroup = (groups: readonly GroupStretch[]): GroupStretch[] =>
  groups.flatMap((group) => [group, ...everyGroup(group.children)]);

export const groupNode = ({ from, to, value, children }: GroupStretch): GroupNode => ({
  group_value: value,
  count: to - from,
  ...(children.length > 0 && { children: children.map(groupNode) }),
});

/** The list without what stands in these groups, named by their paths. */
export function withoutGroups<Item>(
  list: readonly Item[],
  groups: readonly GroupStretch[],
  skipped: ReadonlySet<string>,
): readonly Item[] {
  if (skipped.size === 0) return list;
  const shown: Item[] = [];
  const add = (nodes: readonly GroupStretch[]) => {
    for (const { from, to, path, children } of nodes)
      if (skipped.has(path)) continue;
      else if (children.length > 0) add(children);
      else for (let at = from; at < to; at++) shown.push(list[at]!);
  };
  add(groups);
  return shown;
}
