/*
 * Checks the selection values on their own first, then the tracker that builds them from pointer
 * events, with no canvas involved. Small builders make row and cell selections directly, while a
 * stub grid of ten plain rows, where linear and real index are the same, stands behind the
 * tracker. Each tracker keeps its state from one call to the next, so the steps within a test
 * depend on their order.
 */
import { expect, test } from "vitest";
import type { CellAddress, HitRegionKind, MouseState, SelectableSetting } from "../engine/types.ts";
import { GridSelection, NOTHING_SELECTED, SelectionTracker } from "./selection.ts";

const rows = (...ranges: [number, number][]) => new GridSelection("Rows", ranges);
const cells = (...ranges: [number, number][]) => new GridSelection("Cells", ranges);

test("lines join, split and go; cells keep the corner where they began", () => {
  // Neighbours join although they share no line: 4 directly follows the end of [1, 3].
  expect(rows([1, 3]).merge([4, 4]).ranges).toEqual([[1, 4]]);
  expect(rows([1, 4]).merge([2, 2]).ranges).toEqual([
    [1, 1],
    [3, 4],
  ]);
  // Taking away the last line answers the shared constant itself, hence `toBe` instead of a
  // comparison by content.
  expect(rows([2, 2]).merge([2, 2])).toBe(NOTHING_SELECTED);
  expect(rows([7, 8], [1, 2]).expand([2, 5]).ranges).toEqual([
    [1, 5],
    [7, 8],
  ]);
  // The first pair is where the drawing began, here the lower right corner. `serialize` and
  // `includes` sort the corners, `ranges` keeps them as given.
  const upwards = cells([3, 9], [1, 2]);
  expect(upwards.serialize()).toEqual([
    [1, 2],
    [3, 9],
  ]);
  expect(upwards.includes([2, 5])).toBe(true);
  expect(upwards.merge([5, 5]).ranges[0]).toEqual([3, 9]);
  expect(rows([0, 1], [4, 5]).flatten()).toEqual([0, 1, 4, 5]);
});

test("a selection that makes no sense is refused", () => {
  expect(() => NOTHING_SELECTED.set("Cells", [[0, 0]])).toThrow("length equal to 2");
  expect(() => NOTHING_SELECTED.set("Rows", [])).toThrow("at least 1");
  expect(() => NOTHING_SELECTED.set("Columns", [null as never])).toThrow("null or undefined");
});

function tracker({ selectable = "All" as SelectableSetting, isMultiple = true } = {}) {
  // Written by the stub's `setActiveCell` and read back by `now`.
  let active: CellAddress | null = null;
  const tracking = new SelectionTracker({
    coordInstance: { pureRowCount: 10 },
    selectable,
    isMultiSelectionEnable: isMultiple,
    getLinearRow: (index) => ({ kind: "Row", displayIndex: index + 1, realIndex: index }),
    setActiveCell: (cell) => void (active = cell),
    onSelectionChanged: () => undefined,
  });
  const at = (type: HitRegionKind, columnIndex: number, rowIndex: number): MouseState => ({
    type,
    columnIndex,
    rowIndex,
    x: 0,
    y: 0,
    isOutOfBounds: false,
  });
  const keys = (held?: "shift" | "command") => ({ shiftKey: held === "shift", metaKey: held === "command" });
  return {
    press: (column: number, row: number, held?: "shift") =>
      tracking.onSelectionStart(keys(held), at("Cell", column, row)),
    move: (column: number, row: number) => tracking.onSelectionChange(at("Cell", column, row)),
    click: (type: HitRegionKind, column: number, row: number, held?: "shift" | "command") =>
      tracking.onSelectionClick(keys(held), at(type, column, row)),
    menu: (type: HitRegionKind, column: number, row: number) =>
      tracking.onSelectionContextMenu(at(type, column, row), () => undefined),
    now: () => [tracking.selection.type, tracking.selection.ranges, active],
    tracking,
  };
}

test("cells are drawn over, extended with Shift, and stay as they are where only one can be chosen", () => {
  const many = tracker();
  // With nothing selected there is no corner to extend from, so Shift acts like a plain press and
  // sets the active cell.
  many.press(1, 1, "shift");
  expect(many.now()).toEqual([
    "Cells",
    [
      [1, 1],
      [1, 1],
    ],
    [1, 1],
  ]);
  many.move(2, 4);
  many.tracking.onSelectionEnd();
  // Ignored, because drawing ended on the line before.
  many.move(5, 5);
  expect(many.now()).toEqual([
    "Cells",
    [
      [1, 1],
      [2, 4],
    ],
    [1, 1],
  ]);
  // The corner [1, 1] and the active cell stay; only the second pair moves, even up and to the
  // left.
  many.press(0, 0, "shift");
  expect(many.now()).toEqual([
    "Cells",
    [
      [1, 1],
      [0, 0],
    ],
    [1, 1],
  ]);

  const single = tracker({ isMultiple: false });
  single.press(1, 1);
  single.move(2, 4);
  expect(single.now()[1]).toEqual([
    [1, 1],
    [1, 1],
  ]);
});

test("tick boxes of rows, all of them, and headers of columns", () => {
  const grid = tracker();
  grid.click("RowHeaderCheckbox", -1, 2);
  // The first click left row 2 as anchor, so Shift fills 2 to 5.
  grid.click("RowHeaderCheckbox", -1, 5, "shift");
  expect(grid.now()).toEqual(["Rows", [[2, 5]], null]);
  // Row 3 is already chosen, so a plain click cuts it out of [2, 5].
  grid.click("RowHeader", -1, 3);
  expect(grid.now()[1]).toEqual([
    [2, 2],
    [4, 5],
  ]);
  grid.click("AllCheckbox", -1, -1);
  expect(grid.now()[1]).toEqual([[0, 9]]);
  grid.click("AllCheckbox", -1, -1);
  expect(grid.now()[0]).toBe("None");
  grid.click("ColumnHeader", 3, -1);
  grid.click("ColumnHeader", 1, -1, "shift");
  expect(grid.now()[1]).toEqual([[1, 3]]);
  grid.click("ColumnHeader", 2, -1, "command");
  expect(grid.now()[1]).toEqual([
    [1, 1],
    [3, 3],
  ]);
});

test("a menu acts on the selection under it, else on the cell, row or column that was pressed", () => {
  const grid = tracker();
  grid.press(1, 1);
  grid.move(3, 3);
  // [2, 2] lies between the corners, so the selection is left alone.
  grid.menu("Cell", 2, 2);
  expect(grid.now()[1]).toEqual([
    [1, 1],
    [3, 3],
  ]);
  grid.menu("Cell", 5, 5);
  expect(grid.now()).toEqual([
    "Cells",
    [
      [5, 5],
      [5, 5],
    ],
    [5, 5],
  ]);
  grid.menu("RowHeader", -1, 4);
  expect(grid.now()).toEqual(["Rows", [[4, 4]], null]);
  grid.menu("ColumnHeader", 2, -1);
  expect(grid.now()).toEqual(["Columns", [[2, 2]], null]);
  // The menu chose column 2, which Shift now extends to 4.
  grid.click("ColumnHeader", 4, -1, "shift");
  grid.menu("ColumnHeader", 3, -1);
  expect(grid.now()[1]).toEqual([[2, 4]]);
});
