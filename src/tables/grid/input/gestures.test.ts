/*
 * Plays pointer gestures against a fixed test geometry and checks where drops land, which widths a
 * resize reports and how many columns a freeze leaves. The geometry has a header of 36 px, rows of
 * 32 px, row headers of 64 px and columns of 150 px, so the coordinates can be worked out by hand.
 * Drop targets come from plain functions, while the trackers keep state between their start, move
 * and end calls.
 */
import { expect, test } from "vitest";
import type { GroupPoint, HitRegionKind, MouseState, ScrollState } from "../engine/types.ts";
import { ColumnFreezeTracker, ColumnResizeTracker } from "./columnHandles.ts";
import { DragTracker, dropIndexAt, rowDropTargetAt } from "./drag.ts";
import { BEHIND_COLUMNS } from "./hitRegions.ts";
import { GridSelection } from "./selection.ts";
import { testGeometry } from "./testGrid.ts";

const { coordInstance, rows } = testGeometry();
const scrollState: ScrollState = { scrollLeft: 0, scrollTop: 0, isScrolling: false };
const scene = { coordInstance, scrollState, getLinearRow: rows.getLinearRow };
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
  // Row 3 begins at 36 + 3 * 32 = 132. Inside the row the index still follows the nearer edge: 3
  // at 8 px, 4 at 24 px.
  const y = coordInstance.getRowOffset(3) + below;
  expect(rowDropTargetAt(scene, { x: 10, y })).toEqual({
    dropIndex,
    mode,
    targetIndex: 3,
  });
});

/** Two groups, whose second one ends with a record below another one. */
const GROUPED: GroupPoint[] = [
  { type: "Group", id: "a", depth: 0, value: "a", isCollapsed: false },
  { type: "Row", count: 2 },
  { type: "Group", id: "b", depth: 0, value: "b", isCollapsed: false },
  { type: "Row", count: 3 },
];

test.each([
  ["the first group's header", 0, { dropIndex: 1, mode: "before", targetIndex: 1 }],
  ["the line that adds a row", 3, { dropIndex: 3, mode: "after", targetIndex: 2 }],
  ["the next group's header", 4, { dropIndex: 3, mode: "after", targetIndex: 2 }],
  ["the last line, below a branch", 8, { dropIndex: 8, mode: "after", targetIndex: 6 }],
] as const)("rows dropped anywhere on %s stand beside records, and below none", (_, line, target) => {
  const grouped = testGeometry(GROUPED);
  const top = grouped.coordInstance.getRowOffset(line);
  const tree = { treeHasChildren: false, treeExpanded: true };
  // In a record's row these heights would mean before, inside and after; here all three must give
  // one target.
  for (const below of [3, 16, 30])
    expect(
      rowDropTargetAt(
        {
          coordInstance: grouped.coordInstance,
          scrollState,
          getLinearRow: grouped.rows.getLinearRow,
          getRowTreeData: (row) => ({ ...tree, treeDepth: row === 4 ? 1 : 0 }),
        },
        { x: 10, y: top + below },
      ),
    ).toEqual(target);
});

test("a column goes to the nearer edge, also when the others have scrolled", () => {
  // This is 224, 10 px into column 1, which spans 214 to 364. Scrolled by 100 px, the same point
  // is 324 in the content, past the middle at 289, so the right edge wins.
  const x = 64 + 150 + 10;
  expect(dropIndexAt(scene, { x, y: 5 }, "Columns")).toBe(1);
  const scrolled = { ...scene, scrollState: { ...scrollState, scrollLeft: 100 } };
  expect(dropIndexAt(scrolled, { x, y: 5 }, "Columns")).toBe(2);
});

test("a small move is a press; what is dropped onto itself stays", () => {
  const dropped: unknown[] = [];
  const tracker = new DragTracker({
    ...scene,
    selection: new GridSelection("Rows", [[2, 4]]),
    draggable: "Row",
  });
  // Starts on row 3, within the chosen rows 2 to 4, so the whole range is carried.
  const drag = (to: number) => {
    tracker.onDragStart(mouse("RowHeaderDragHandler", 5, 36 + 3 * 32, -1, 3));
    tracker.onDragChange(mouse("RowHeader", 5, to));
    tracker.onDragEnd(mouse("RowHeader", 5, to), (...drop) => dropped.push(drop));
  };
  drag(36 + 3 * 32 + 4);
  // 28 px into row 4 means after it, which is where the range already ends.
  drag(36 + 4 * 32 + 28);
  expect(dropped).toEqual([]);
  // into the row above
  drag(36 + 1 * 32 + 20);
  // Index 2 is where the range already begins, yet 20 px into row 1 means inside that row, so the
  // drop is reported. The splice empties the list for the next check.
  expect(dropped.splice(0)).toEqual([[[[2, 4]], 2]]);
  drag(36 + 8 * 32 + 2);
  expect(dropped).toEqual([[[[2, 4]], 8]]);

  // With rows as what can be dragged, a press on a column header must not start anything.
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
  // From 150 px at 364, the pointer at 384 gives 170 and at 200 is held at 100. At 300 the width
  // would be 86, so nothing is reported until 324 gives 110.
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
  // 500 lies in column 2, which spans 364 to 514, so three columns end up frozen.
  freeze([500, 2]);
  freeze([10, -1]);
  // right of the last column
  freeze([5_000, BEHIND_COLUMNS]);
  expect(counts).toEqual([1, 3, 1, 6]);
});
