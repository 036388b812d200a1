import { expect, test } from "vitest";
import type { SplitNode } from "#src/shell/useSpaceContextTabsStore.ts";
import { layOutPanes, moveDivider } from "./paneLayout.ts";
import { decideTabDrop } from "./tabDrop.ts";

/** "a" on the left, "b" above "c" on the right. */
const SPLIT: SplitNode = {
  direction: "horizontal",
  sizes: [0.25, 0.75],
  children: [
    { tabKey: "a" },
    { direction: "vertical", sizes: [0.5, 0.5], children: [{ tabKey: "b" }, { tabKey: "c" }] },
  ],
};

test("rows and columns fill the canvas, with a line between neighbours", () => {
  const { panes, dividers } = layOutPanes(SPLIT);
  expect(panes).toEqual([
    { tabKey: "a", left: 0, top: 0, width: 0.25, height: 1 },
    { tabKey: "b", left: 0.25, top: 0, width: 0.75, height: 0.5 },
    { tabKey: "c", left: 0.25, top: 0.5, width: 0.75, height: 0.5 },
  ]);
  expect(dividers.map(({ path, index, left, top, room }) => ({ path, index, left, top, room }))).toEqual([
    { path: [], index: 0, left: 0.25, top: 0, room: 1 },
    { path: [1], index: 0, left: 0.25, top: 0.5, room: 1 },
  ]);
});

test.each([
  ["moves", 0.25, 1000, [0.5, 0.5]],
  ["leaves a pane room to read", -0.9, 1000, [0.16, 0.84]],
  ["does so on the other side, too", 0.9, 1000, [0.84, 0.16]],
  ["still moves in a narrow canvas", 0.9, 300, [0.75, 0.25]],
])("a dragged line %s", (_what, distance, roomPx, expected) => {
  const line = layOutPanes(SPLIT).dividers.find(({ path }) => path.length === 0)!;
  expect(moveDivider(line, distance, roomPx).map((size) => Math.round(size * 100) / 100)).toEqual(expected);
});

const alone = layOutPanes({ tabKey: "a" }).panes;
const three = layOutPanes(SPLIT).panes;

test.each([
  [
    "beside a single pane, also from its middle",
    alone,
    "x",
    [0.6, 0.45],
    { besideTabKey: "a", side: "right" },
  ],
  ["below it", alone, "x", [0.5, 0.9], { besideTabKey: "a", side: "bottom" }],
  ["nowhere beside itself", alone, "a", [0.9, 0.5], { blocked: "self" }],
  ["nowhere where three panes are", three, "x", [0.02, 0.5], { blocked: "full" }],
  ["to another place among them", three, "c", [0.02, 0.5], { besideTabKey: "a", side: "left" }],
  ["nowhere from the middle of one among several", three, "c", [0.125, 0.5], { blocked: "move_to_edge" }],
  ["nowhere outside", alone, "x", [1.2, 0.5], undefined],
] as const)("a tab that is let go shows %s", (_where, panes, draggedTabKey, [x, y], expected) => {
  const drop = decideTabDrop({ x, y, panes, draggedTabKey });
  if (expected) expect(drop).toMatchObject(expected);
  else expect(drop).toBeUndefined();
});

test("the shown half is the one that the tab takes", () => {
  expect(decideTabDrop({ x: 0.95, y: 0.7, panes: three, draggedTabKey: "a" })).toMatchObject({
    box: { left: 0.625, top: 0.5, width: 0.375, height: 0.5 },
  });
});
