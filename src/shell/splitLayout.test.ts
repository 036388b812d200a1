/*
 * Checks, on one nested split, the boxes and lines that the layout computes and the limits within
 * which a line can be dragged.
 */
import { expect, test } from "vitest";
import { layOutPanes, moveDivider } from "./splitLayout.ts";
import type { SplitNode } from "./splits.ts";

/** "a" on the left, "b" above "c" on the right. */
const SPLIT: SplitNode = {
  direction: "horizontal",
  sizes: [0.25, 0.75],
  children: [
    { key: "a" },
    { direction: "vertical", sizes: [0.5, 0.5], children: [{ key: "b" }, { key: "c" }] },
  ],
};

test("rows and columns fill the canvas, with a line between neighbours", () => {
  const { panes, dividers } = layOutPanes(SPLIT);
  expect(panes).toEqual([
    { key: "a", left: 0, top: 0, width: 0.25, height: 1 },
    { key: "b", left: 0.25, top: 0, width: 0.75, height: 0.5 },
    { key: "c", left: 0.25, top: 0.5, width: 0.75, height: 0.5 },
  ]);
  // Path [1] leads to the right column. Its room is 1 although it begins at 0.25, since a column
  // is measured by its height.
  expect(dividers.map(({ path, index, left, top, room }) => ({ path, index, left, top, room }))).toEqual([
    { path: [], index: 0, left: 0.25, top: 0, room: 1 },
    { path: [1], index: 0, left: 0.25, top: 0.5, room: 1 },
  ]);
});

// At 1000 px the least share is 160 / 1000 = 0.16. At 300 px that would be 0.53, so a quarter of
// both neighbours' room applies: 0.25.
test.each([
  ["moves", 0.25, 1000, [0.5, 0.5]],
  ["leaves a pane room to read", -0.9, 1000, [0.16, 0.84]],
  ["does so on the other side, too", 0.9, 1000, [0.84, 0.16]],
  ["still moves in a narrow canvas", 0.9, 300, [0.75, 0.25]],
])("a dragged line %s", (_what, distance, roomPx, expected) => {
  const line = layOutPanes(SPLIT).dividers.find(({ path }) => path.length === 0)!;
  expect(moveDivider(line, distance, roomPx).map((size) => Math.round(size * 100) / 100)).toEqual(expected);
});
