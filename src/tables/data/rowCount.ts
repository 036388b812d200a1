import type { ViewRows } from "./types.ts";

/** All records that match, also those in folded groups and below closed records. */
export function countRecords({ tree, groups, count }: ViewRows): number {
  if (tree) return tree.recordCount;
  return groups ? groups.nodes.reduce((sum, node) => sum + (node.depth === 0 ? node.count : 0), 0) : count;
}
