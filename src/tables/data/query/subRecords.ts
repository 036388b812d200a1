import type { TreePlace } from "#protocol/api/table.ts";

/** Records that hang below each other. */
export interface SubRecordTree {
  /** The records that hang below nothing; what a page counts. */
  roots: readonly string[];
  /** The record and all below it, each before its own. */
  withAllBelow(root: string): [id: string, place: TreePlace][];
  /** The record at the top, also for one that stands deep below it. */
  rootOf(id: string): string;
}

/** What stands above a match comes along. `all` are the records of the table in the order of the view. */
export function orderSubRecordTree(
  all: readonly string[],
  matching: readonly string[],
  parentOf: (id: string) => string | undefined,
): SubRecordTree {
  const isShown = new Set(matching);
  for (const id of matching)
    for (let above = parentOf(id); above !== undefined && !isShown.has(above); above = parentOf(above))
      isShown.add(above);
  const shown = all.filter((id) => isShown.has(id));
  const children = Map.groupBy(shown, parentOf);

  // records that hang below each other in a circle have no root: each shows as one
  const isReached = new Set<string>();
  const waiting = [...(children.get(undefined) ?? [])];
  for (let id = waiting.pop(); id !== undefined; id = waiting.pop()) {
    isReached.add(id);
    waiting.push(...(children.get(id) ?? []));
  }
  const isRoot = (id: string) => parentOf(id) === undefined || !isReached.has(id);

  return {
    roots: shown.filter(isRoot),
    withAllBelow(root) {
      const found: [string, TreePlace][] = [];
      const add = (id: string, depth: number, parent_id: string | null) => {
        const below = isReached.has(id) ? (children.get(id) ?? []) : [];
        found.push([id, { depth, has_children: below.length > 0, parent_id }]);
        for (const child of below) add(child, depth + 1, id);
      };
      add(root, 0, null);
      return found;
    },
    rootOf(id) {
      let root = id;
      while (!isRoot(root)) root = parentOf(root)!;
      return root;
    },
  };
}
