import { expect, test } from "vitest";
import type { HitRegionKind, MouseState, ScrollState } from "../engine/types.ts";
import { ColumnFreezeTracker, ColumnResizeTracker } from "./columnHandles.ts";
import { DragTracker, dropIndexAt, rowDropTargetAt } from "./drag.ts";
import { GridSelection } from "./selection.ts";
import { testGeometry } from "./testGrid.ts";

const { coordInstance } = testGeometry();
const scrollState: ScrollState = { scrollLeft: 0, scrollTop: 0, isScrolling: false };
const mouse = (type: HitRegionKind, x: number, y: number, columnIndex = -1, rowIndex = -1): MouseState => ({
  type,
  x,
  y,
  columnIndex,
  rowIndex,
  isOutOfBounds: false,
});

test.each([
  [0, "before", 3],
  [7, "before", 3],
  [8, "inside", 3],
  [24, "inside", 4],
  [25, "after", 4],
] as const)("rows dropped %i px below a row's edge", (below, mode, dropIndex) => {
  const y = coordInstance.getRowOffset(3) + below;
  expect(rowDropTargetAt(coordInstance, { x: 10, y }, scrollState)).toEqual({
    dropIndex,
    mode,
    targetIndex: 3,
  });
});

test("a column goes to the nearer edge, also when the others have scrolled", () => {
  const x = 64 + 150 + 10;
  expect(dropIndexAt(coordInstance, { x, y: 5 }, scrollState, "Columns")).toBe(1);
  expect(dropIndexAt(coordInstance, { x, y: 5 }, { ...scrollState, scrollLeft: 100 }, "Columns")).toBe(2);
});

test("a small move is a press; what is dropped onto itself stays", () => {
  const dropped: unknown[] = [];
  const tracker = new DragTracker({
    coordInstance,
    scrollState,
    selection: new GridSelection("Rows", [[2, 4]]),
    draggable: "Row",
  });
  const drag = (to: number) => {
    tracker.onDragStart(mouse("RowHeaderDragHandler", 5, 36 + 3 * 32, -1, 3));
    tracker.onDragChange(mouse("RowHeader", 5, to));
    tracker.onDragEnd(mouse("RowHeader", 5, to), (...drop) => dropped.push(drop));
  };
  drag(36 + 3 * 32 + 4);
  drag(36 + 4 * 32 + 28);
  expect(dropped).toEqual([]);
  // into the row above
  drag(36 + 1 * 32 + 20);
  expect(dropped.splice(0)).toEqual([[[[2, 4]], 2]]);
  drag(36 + 8 * 32 + 2);
  expect(dropped).toEqual([[[[2, 4]], 8]]);

  tracker.onDragStart(mouse("ColumnHeader", 300, 5, 1));
  expect(tracker.dragState.type).toBe("None");
});

test("a column at its narrowest waits until the pointer is back at its edge", () => {
  const tracker = new ColumnResizeTracker({ coordInstance, scrollState });
  const widths: number[] = [];
  const move = (x: number) =>
    tracker.onColumnResizeChange(mouse("ColumnHeader", x, 5), (width) => widths.push(width));
  // the left edge of the third column is the right one of the second
  tracker.onColumnResizeStart(mouse("ColumnResizeHandler", 364, 5, 2));
  expect(tracker.columnResizeState.columnIndex).toBe(1);
  for (const x of [384, 200, 300, 324]) move(x);
  expect(widths).toEqual([170, 100, 110]);
});

test("frozen columns: nothing moved changes nothing, then at least one", () => {
  const counts: number[] = [];
  const tracker = new ColumnFreezeTracker({ coordInstance, scrollState });
  const freeze = (...at: [x: number, column: number][]) => {
    tracker.onColumnFreezeStart(mouse("ColumnFreezeHandler", 214, 100));
    for (const [x, column] of at) tracker.onColumnFreezeMove(mouse("Cell", x, 100, column));
    tracker.onColumnFreezeEnd((count) => counts.push(count));
  };
  freeze();
  freeze([500, 2]);
  freeze([10, -1]);
  expect(counts).toEqual([1, 3, 1]);
});
