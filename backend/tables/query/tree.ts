import type { TreePlace } from "#protocol/api/table.ts";
import { endsOf } from "../recordRows.ts";
import type { Asked } from "./asked.ts";

/** Records of a view that hang below each other, by their numbers. */
export interface Tree {
  /** The records that hang below nothing; what a page counts. */
  roots: readonly number[];
  /** The record and all below it, each before its own. */
  withAllBelow(root: number): { n: number; depth: number; parent: number | null; hasChildren: boolean }[];
  /** The record at the top, also for one that stands deep below it. */
  rootOf(n: number): number;
}

/**
 * The tree of a view's records; undefined for one that shows them side by side. What stands above a match comes along.
 */
export function treeOf(asked: Asked, list: readonly number[]): Tree | undefined {
  const { source, lists, table, view, fields, groups, sorts } = asked;
  const field = fields.find(({ id }) => id === view.config.subRecordParentFieldId);
  if (!field || field.link === null || field.options.foreignTableId !== table.id) return undefined;

  const [here, there] = endsOf(field);
  const links = source.query<{ here: number; there: number }>({
    text: `SELECT ${here} AS here, ${there} AS there FROM record_links WHERE link = ? ORDER BY ${here}, place DESC`,
    values: [field.link],
  });
  const parents = new Map(links.map(({ here, there }) => [here, there]));

  const isShown = new Set(list);
  for (const n of list)
    for (
      let parent = parents.get(n);
      parent !== undefined && !isShown.has(parent);
      parent = parents.get(parent)
    )
      isShown.add(parent);
  const shown =
    isShown.size === list.length
      ? list
      : lists.of(table, [...groups, ...sorts], { text: "TRUE", values: [] }).filter((n) => isShown.has(n));

  const children = new Map<number, number[]>();
  for (const n of shown) {
    const parent = parents.get(n);
    if (parent === undefined) continue;
    const siblings = children.get(parent);
    if (siblings) siblings.push(n);
    else children.set(parent, [n]);
  }

  // records that hang below each other in a circle have no root: each shows as one
  const isReached = new Set<number>();
  const waiting = shown.filter((n) => !parents.has(n));
  for (let n = waiting.pop(); n !== undefined; n = waiting.pop()) {
    isReached.add(n);
    for (const child of children.get(n) ?? []) waiting.push(child);
  }
  const isRoot = (n: number) => !parents.has(n) || !isReached.has(n);

  return {
    roots: shown.filter(isRoot),
    withAllBelow(root) {
      const found: ReturnType<Tree["withAllBelow"]> = [];
      const add = (n: number, depth: number, parent: number | null) => {
        const below = isReached.has(n) ? (children.get(n) ?? []) : [];
        found.push({ n, depth, parent, hasChildren: below.length > 0 });
        for (const child of below) add(child, depth + 1, n);
      };
      add(root, 0, null);
      return found;
    },
    rootOf(n) {
      let root = n;
      while (!isRoot(root)) root = parents.get(root)!;
      return root;
    },
  };
}

/** Where the records of a page stand in their tree, by their ids. */
export function treePlaces(
  rows: ReturnType<Tree["withAllBelow"]>,
  ids: ReadonlyMap<number, string>,
): Record<string, TreePlace> {
  return Object.fromEntries(
    rows.map(({ n, depth, parent, hasChildren }) => [
      ids.get(n),
      { depth, has_children: hasChildren, parent_id: parent === null ? null : ids.get(parent) },
    ]),
  );
}
