import type { GroupNode, GroupTree } from "#protocol/api/table.ts";
import { groupPath } from "#protocol/tables/groupPath.ts";
import type { CellValue } from "#protocol/tables/model.ts";
import type { GroupNodes, GroupRow } from "../types.ts";

/** A group in the order of the server, which counts the rows of folded ones, too. */
export interface GroupPlace extends Omit<GroupRow, "firstRow" | "rowCount" | "isFolded" | "isHidden"> {
  place: number;
  isLeaf: boolean;
}

/** All groups of a table, each before those within it. */
export function placeGroups({ fields, nodes }: GroupTree): GroupPlace[] {
  const places: GroupPlace[] = [];
  let place = 0;
  const walk = (siblings: readonly GroupNode[], above: readonly (CellValue | null)[]) => {
    for (const { group_value: value, count, children = [] } of siblings) {
      const path = [...above, value];
      const values = Object.fromEntries(path.map((own, depth) => [fields[depth]?.field_id ?? "", own]));
      const isLeaf = children.length === 0;
      places.push({ path: groupPath(path), depth: above.length, value, values, count, place, isLeaf });
      if (isLeaf) place += count;
      else walk(children, path);
    }
  };
  walk(nodes, []);
  return places;
}

/** A row counted from 1 within its innermost group. */
export function numberInGroup(groups: readonly GroupPlace[], place: number): number {
  let [first, behind] = [0, groups.length];
  while (first < behind) {
    const middle = (first + behind) >> 1;
    if (groups[middle]!.place <= place) first = middle + 1;
    else behind = middle;
  }
  return place + 1 - (groups[first - 1]?.place ?? 0);
}

/** The places of the rows that don't show. */
export const foldedPlaces = (groups: readonly GroupPlace[], folded: ReadonlySet<string>) =>
  groups.filter(({ path }) => folded.has(path)).map(({ place, count }) => [place, place + count] as const);

export function groupRows(
  fields: GroupNodes["fields"],
  groups: readonly GroupPlace[],
  folded: ReadonlySet<string>,
  rowsBefore: (place: number) => number,
): GroupNodes {
  /** The depth of the folded group whose contents follow. */
  let hiddenBelow = Infinity;
  const nodes = groups.map(({ place, path, depth, value, values, count }): GroupRow => {
    if (depth <= hiddenBelow) hiddenBelow = Infinity;
    const isHidden = depth > hiddenBelow;
    const isFolded = folded.has(path);
    if (isFolded && !isHidden) hiddenBelow = depth;
    const firstRow = rowsBefore(place);
    const rowCount = rowsBefore(place + count) - firstRow;
    return { path, depth, value, values, count, isFolded, isHidden, firstRow, rowCount };
  });
  return { fields, nodes };
}
