/*
 * Runs the split functions on small hand-built trees and compares whole results, shares included.
 * The cases go from inserting and counting, through losing parts, to reading stored values, where
 * damage has to cost as little as possible.
 */
import { expect, test } from "vitest";
import {
  columnsOf,
  insertAlong,
  insertBeside,
  keepParts,
  readSplit,
  readSplits,
  splitKeys,
  type SplitNode,
} from "./splits.ts";

/**
 * Without sizes the children share evenly, which is also what an insertion into an existing row
 * yields.
 */
const row = (children: SplitNode[], sizes = children.map(() => 1 / children.length)): SplitNode => ({
  direction: "horizontal",
  children,
  sizes,
});
const [a, b, c, d] = ["a", "b", "c", "d"].map((key) => ({ key })) as [
  SplitNode,
  SplitNode,
  SplitNode,
  SplitNode,
];

test("a part joins the row of its neighbour, or makes a column in its place", () => {
  // Joining the row drops 0.7 and 0.3 for three equal shares; the new column instead inherits b's
  // 0.3 and halves it inside.
  expect(insertBeside(row([a, b], [0.7, 0.3]), "b", "c", "right")).toEqual(row([a, b, c]));
  expect(insertBeside(row([a, b], [0.7, 0.3]), "b", "c", "top")).toEqual(
    row([a, { direction: "vertical", children: [c, b], sizes: [0.5, 0.5] }], [0.7, 0.3]),
  );
});

test("a part along a side joins a row of all, or stands across it", () => {
  expect(insertAlong(row([a, b], [0.7, 0.3]), "c", "left")).toEqual(row([c, a, b]));
  expect(insertAlong(row([a, b], [0.7, 0.3]), "c", "bottom")).toEqual({
    direction: "vertical",
    children: [row([a, b], [0.7, 0.3]), c],
    sizes: [0.5, 0.5],
  });
});

test.each([
  [a, 1],
  [row([a, b, c]), 3],
  [{ direction: "vertical" as const, children: [row([a, b]), c], sizes: [0.5, 0.5] }, 2],
  [row([a, { direction: "vertical", children: [b, c], sizes: [0.5, 0.5] }]), 2],
])("the width that a split needs counts what stands beside each other", (split, columns) => {
  expect(columnsOf(split)).toBe(columns);
});

// Without c its column has one child left, so b replaces the column and keeps its 0.25.
test("what stood beside a lost part takes its room", () => {
  const nested = row(
    [a, { direction: "vertical", children: [b, c], sizes: [0.5, 0.5] }, d],
    [0.5, 0.25, 0.25],
  );
  expect(keepParts(nested, (key) => key !== "c")).toEqual(row([a, b, d], [0.5, 0.25, 0.25]));
  // The remaining 0.25 and 0.25 are divided by their total of 0.5.
  expect(keepParts(nested, (key) => key !== "a")).toMatchObject({ sizes: [0.5, 0.5] });
  // The same object must come back, since callers detect by reference that nothing changed.
  expect(keepParts(nested, () => true)).toBe(nested);
});

test.each([
  ["missing sizes", { direction: "horizontal", children: [a, b] }, row([a, b])],
  ["sizes that are none", row([a, b], [-1, 2]), row([a, b])],
  ["a part that can't be read", row([a, row([b, { nonsense: 1 } as never])]), row([a, b])],
  ["a split of one", { children: [a] }, a],
  ["nonsense", "nonsense", undefined],
])("a stored split with %s still shows what it can", (_, stored, expected) => {
  expect(readSplit(stored)).toEqual(expected);
});

test("the panes are counted as people read them", () => {
  expect(splitKeys(row([a, row([b, c]), d]))).toEqual(["a", "b", "c", "d"]);
});

// The second row keeps only c and is dropped, yet c counts as seen. The lone d is skipped before
// its key is noted, so the last row can still show d, e and f.
test("of damaged splits nothing shows twice, and no more than the most stand side by side", () => {
  const stored = [row([a, a, b]), row([b, c]), { key: "d" }, row([c, d, { key: "e" }, { key: "f" }]), 7];
  expect(readSplits(stored, 3).map(splitKeys)).toEqual([
    ["a", "b"],
    ["d", "e", "f"],
  ]);
});
