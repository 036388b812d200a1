/*
 * Asks the hit test about single points and checks which kind of region answers, above all where
 * several regions overlap. A helper builds a full set of inputs around a test geometry, derives
 * the row and column under the point from it, and lets each test replace what it is about. The
 * grid has six columns of 150 px, the first one frozen, so the frozen part ends at 64 + 150 = 214.
 */
import { expect, test } from "vitest";
import type { GroupPoint } from "../engine/types.ts";
import { commentBadgeRect } from "../engine/places.ts";
import { NO_FREEZING, NO_RESIZE } from "./columnHandles.ts";
import { BEHIND_COLUMNS, findHitRegion, type HitInputs } from "./hitRegions.ts";
import { GridSelection } from "./selection.ts";
import { testGeometry } from "./testGrid.ts";

const GROUPED: GroupPoint[] = [
  { type: "Group", id: "a", depth: 0, value: "a", isCollapsed: false },
  { type: "Row", count: 3 },
];

/**
 * Values in changed are spread last, so a test can also force a row or column index that does not
 * fit the point. The scroll state is read beforehand, because the indices depend on it.
 */
function hit(x: number, y: number, changed: Partial<HitInputs> = {}, points?: readonly GroupPoint[]) {
  const { rows, coordInstance } = testGeometry(points);
  const scrollState = changed.scrollState ?? { scrollLeft: 0, scrollTop: 0, isScrolling: false };
  // Frozen columns do not scroll: with 100 px scrolled, x 180 stays 180, but 230 becomes 330 in
  // the content.
  const contentX = x <= coordInstance.freezeRegionWidth ? x : x + scrollState.scrollLeft;
  return findHitRegion({
    coordInstance,
    scrollState,
    getLinearRow: rows.getLinearRow,
    real2RowIndex: rows.real2RowIndex,
    height: 400,
    columns: Array.from({ length: 6 }, (_, index) => ({
      id: `f${index}`,
      name: "",
      width: 150,
      icon: "text",
      hasMenu: true,
      isPrimary: index === 0,
    })),
    getCellContent: ([column, row]) => ({
      type: "Text",
      data: "",
      displayData: "",
      id: `r${row}-f${column}`,
    }),
    commentCountMap: { r2: 4 },
    selection: new GridSelection(),
    columnResizeState: NO_RESIZE,
    columnFreezeState: NO_FREEZING,
    activeCell: null,
    activeCellBound: null,
    isFilling: false,
    isFillEnabled: true,
    columnStatistics: { total: {} },
    rowControls: [{ type: "Drag" }, { type: "Checkbox" }],
    isColumnAppendEnable: true,
    isMultiSelectionEnable: true,
    isColumnHeaderMenuVisible: true,
    isColumnResizable: true,
    isColumnFreezable: true,
    x,
    y,
    rowIndex: y <= 36 ? -1 : coordInstance.getRowStartIndex(y + scrollState.scrollTop),
    columnIndex: x <= 64 ? -1 : coordInstance.getColumnStartIndex(contentX),
    isOutOfBounds: false,
    ...changed,
  });
}

/** The upper edge of a row. */
const top = (row: number) => 36 + row * 32;

// The two controls share the 64 px of the row header, so their middles are at 16 and 48. Column 1
// spans 214 to 364: 350 is its menu, even at the top of the header, while 366 is already column 2,
// close enough to its left edge to resize. 66 is just as close to the first column's left edge,
// where there is nothing to resize.
test.each([
  ["select all", 32, 18, "AllCheckbox"],
  ["a header", 290, 18, "ColumnHeader"],
  ["the sign of its type", 80, 18, "ColumnHeader"],
  ["its menu", 350, 4, "ColumnHeaderMenu"],
  ["between two headers", 366, 18, "ColumnResizeHandler"],
  ["left of the first column", 66, 4, "ColumnHeader"],
  ["a row's grip", 16, top(1) + 16, "RowHeaderDragHandler"],
  ["its box", 48, top(1) + 16, "RowHeaderCheckbox"],
  ["its number", 32, top(1) + 3, "RowHeader"],
  ["a cell", 300, top(1) + 10, "Cell"],
  ["the frozen edge", 216, top(1) + 10, "ColumnFreezeHandler"],
  ["the row count", 20, 390, "RowCountLabel"],
  ["the summary", 300, 390, "ColumnStatistic"],
])("%s", (_, x, y, type) => {
  expect(hit(x, y).type).toBe(type);
});

test.each([
  ["its header", { rowIndex: -1 }, "AppendColumn"],
  ["farther right", { rowIndex: -1, isOutOfBounds: true }, "Blank"],
  ["a row", { rowIndex: 3 }, "Blank"],
  ["the line that adds a row", { rowIndex: 20 }, "Blank"],
])("behind the last column a field is added, but only at the top: %s", (_, place, type) => {
  // The columns end at 64 + 6 * 150 = 964, so 980 is behind them. The row index comes from the
  // table, not from y.
  expect(hit(980, 10, { columnIndex: BEHIND_COLUMNS, ...place }).type).toBe(type);
});

test("comments, and the sign beside them that opens the record", () => {
  const badge = commentBadgeRect({ x: 64, y: top(2), width: 150, height: 32 });
  expect(hit(badge.x + 5, badge.y + 5)).toMatchObject({ type: "CommentCount", rowIndex: 2, columnIndex: 0 });
  // One row lower is a record without comments, so the same spot carries no badge.
  expect(hit(badge.x + 5, badge.y + 5 + 32).type).not.toBe("CommentCount");
  expect(hit(badge.x - 10, badge.y + 8).type).toBe("RowHeaderExpandHandler");
});

test("the grown active cell covers the rows below it, but no header and no frozen column", () => {
  const bound = { columnIndex: 1, rowIndex: 1, width: 150, height: 120, totalHeight: 120, scrollTop: 0 };
  const active: Partial<HitInputs> = {
    activeCell: [1, 1],
    activeCellBound: { ...bound, scrollEnable: false },
  };
  // The cell begins at 68 and is 120 px high, so it reaches down to 188. The point at 137 is over
  // row 3, yet the answer names row 1.
  expect(hit(300, top(3) + 5, active)).toMatchObject({ type: "ActiveCell", rowIndex: 1, columnIndex: 1 });
  const scrolled = { ...active, scrollState: { scrollLeft: 100, scrollTop: 50, isScrolling: false } };
  // Scrolled, the cell would span 114 to 264 across and 18 to 138 down. Both points lie in that
  // box, but the frozen column covers the first and the header the second.
  expect(hit(180, top(1), scrolled).type).not.toBe("ActiveCell");
  expect(hit(230, 20, scrolled).type).toBe("ColumnHeader");
});

test("the fill handle straddles the selection's corner", () => {
  const selection = new GridSelection("Cells", [
    [2, 4],
    [1, 2],
  ]);
  // The corners are given in reverse, so the handle belongs to the largest column and row, 2 and
  // 4, whose corner is at 514 and 196. The point tested is in row 5 already, hence the plain cell
  // once filling is off.
  const [right, bottom] = [64 + 3 * 150, top(5)];
  expect(hit(right - 4, bottom + 4, { selection }).type).toBe("FillHandler");
  expect(hit(right - 4, bottom + 4, { selection, isFillEnabled: false }).type).toBe("Cell");
});

test("a group's header, its sign, its statistics, and the line that adds a row", () => {
  // The group's header is 36 px high, from 36 to 72. In the first column its statistics take the
  // last 90 px, from 124 on, so 80 still belongs to the name.
  expect(hit(10, 50, {}, GROUPED).type).toBe("RowGroupControl");
  expect(hit(80, 50, {}, GROUPED).type).toBe("RowGroupHeader");
  expect(hit(300, 50, {}, GROUPED).type).toBe("GroupStatistic");
  expect(hit(10, 36 + 36 + 3 * 32 + 10, {}, GROUPED).type).toBe("AppendRow");
});

test("a gesture keeps its region wherever the pointer is", () => {
  // Without the running gesture this point would be a column header.
  const columnFreezeState = { sourceIndex: 0, targetIndex: 0, isFreezing: true };
  expect(hit(300, 10, { columnFreezeState }).type).toBe("ColumnFreezeHandler");
});
