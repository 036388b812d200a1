import { expect, test } from "vitest";
import { layOutPanes } from "#src/shell/splitLayout.ts";
import type { SplitNode } from "#src/shell/splits.ts";
import { decideTabDrop } from "./tabDrop.ts";

/** "a" on the left, "b" above "c" on the right. */
const SPLIT: SplitNode = {
  direction: "horizontal",
  sizes: [0.25, 0.75],
  children: [
    { key: "a" },
    { direction: "vertical", sizes: [0.5, 0.5], children: [{ key: "b" }, { key: "c" }] },
  ],
};

const alone = layOutPanes({ key: "a" }).panes;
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
  ["along all others", three, "c", [0.6, 0.98], { side: "bottom", isAlongAll: true, box: { width: 1 } }],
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
