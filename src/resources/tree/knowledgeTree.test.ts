/*
 * Tries the tree's pure functions on one small tree: where a page may be nested, what a drop at a
 * given height means, and how siblings are put in order.
 */
import { expect, test } from "vitest";
import type { KnowledgeTreeNode } from "#protocol/api/resource.ts";
import {
  canNestKnowledgeItem,
  findNodeByContextItemId,
  reorderSiblingIds,
  resolveDropZone,
  visibleRows,
} from "./knowledgeTree.ts";

/**
 * Has only the fields that these functions read, hence the cast.
 */
const node = (id: string, ...children: KnowledgeTreeNode[]) =>
  ({ id, node_type: "kivdoc", children, child_count: children.length }) as unknown as KnowledgeTreeNode;

/**
 * `a` to `d` lie at depths 0 to 3 and fill all four levels.
 */
const tree = [node("a", node("b", node("c", node("d")))), node("e", node("f")), node("g")];
const rows = visibleRows(tree, new Set(["a", "b", "c", "e"]));

// `e` is two levels high: below `b`, at depth 1, it ends at level 4 and fits; below `c` it would
// need a fifth.
test.each([
  ["g", "c", true],
  ["g", "d", false],
  ["e", "b", true],
  ["e", "c", false],
  ["a", "c", false],
  ["a", "a", false],
  ["elsewhere", "c", true],
])("%s below %s: %s", (id, target, isAllowed) => {
  const row = rows.find((one) => one.node.id === target)!;
  expect(canNestKnowledgeItem({ id, node: findNodeByContextItemId(tree, id) }, row)).toBe(isAllowed);
});

// Both edges of the middle, 0.25 and 0.75, still belong to nesting.
test.each([
  [0.24, true, true, "before"],
  [0.25, true, true, "nest"],
  [0.75, true, true, "nest"],
  [0.8, true, true, "after"],
  [0.8, false, true, "nest"],
  [0.4, true, false, "before"],
  [0.5, true, false, "after"],
  [0.5, false, false, undefined],
])("at %f, sibling %s, may nest %s: %s", (ratio, isSibling, mayNest, zone) => {
  expect(resolveDropZone(ratio, isSibling, mayNest)).toBe(zone);
});

// The dragged one is taken out first: `c` then stands at 1 in `bc`, so after it means 2.
test.each([
  ["a", "c", "after", "bca"],
  ["a", "c", "before", "bac"],
  ["a", "a", "after", undefined],
  ["a", "x", "after", undefined],
] as const)("%s dropped at %s, %s", (dragged, target, position, order) => {
  expect(reorderSiblingIds(["a", "b", "c"], dragged, target, position)?.join("")).toBe(order);
});
