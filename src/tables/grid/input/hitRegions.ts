/*
 * Decides which part of the grid lies under the pointer. The inputs carry the pointer's position,
 * the row and column already found for it, and the state of selection, gestures and active cell. A
 * list of small tests is asked in order, each giving a region or nothing, and the first region
 * wins; if none answers, the region is blank. Order therefore stands for what is drawn on top, and
 * several tests rely on an earlier one having taken its share. Regions are in the grid's own
 * coordinates, with scrolling already subtracted.
 */
import {
  activeCellBox,
  commentBadgeRect,
  commentCountFor,
  detailIconPosition,
  rowControlBox,
} from "../engine/places.ts";
import {
  FILL_HANDLE_HIT_SIZE,
  FREEZE_ZONE,
  HEADER_MENU_GAP,
  RESIZE_HIT_WIDTH,
  ROW_HEIGHT,
  SMALL_ICON,
  TREE_INDENT,
} from "../engine/sizes.ts";
import type {
  Box,
  GridGeometry,
  GridInputState,
  GridProps,
  HitRegion,
  HitRegionKind,
  LinearRow,
  RowControl,
} from "../engine/types.ts";
import { isWithinBox } from "./boxes.ts";

/** What of the grid lies under the pointer. */

export interface HitInputs
  extends
    Pick<
      GridInputState,
      | "selection"
      | "columnResizeState"
      | "columnFreezeState"
      | "scrollState"
      | "activeCellBound"
      | "activeCell"
      | "isFilling"
    >,
    Pick<
      GridProps,
      | "columnStatistics"
      | "rowControls"
      | "isColumnAppendEnable"
      | "isMultiSelectionEnable"
      | "isColumnHeaderMenuVisible"
      | "isColumnResizable"
      | "isColumnFreezable"
      | "columns"
      | "commentCountMap"
      | "getCellContent"
      | "getRowTreeData"
      | "onInsertSubRecord"
    > {
  coordInstance: GridGeometry;
  /** The height of the grid with the summary below the rows. */
  height: number;
  /**
   * Gives lines as they are shown, with group headers and lines that add a row among the records.
   * Selection and active cell count records instead, so their rows need real2RowIndex first.
   */
  getLinearRow(index: number): LinearRow | undefined;
  /** The linear row of a data row; nothing for one in a folded group. */
  real2RowIndex(realIndex: number): number | undefined;
  isFillEnabled: boolean;
  x: number;
  y: number;
  /** The linear row under the pointer; -1 in the header, minus infinity above the grid. */
  rowIndex: number;
  /** -1 in the row headers, -2 where columns are added, minus infinity left of the grid. */
  columnIndex: number;
  /**
   * Read by one test only; the summary and the box that selects all are asked before it and may
   * still answer.
   */
  isOutOfBounds: boolean;
}

/** Stands in place of a column's index right of the last one. */
export const BEHIND_COLUMNS = -2;

/**
 * Also the base for regions that have a kind but no box of their own; it is shared, so spread it
 * instead of changing it.
 */
export const EMPTY_REGION: HitRegion = { type: "Blank", x: 0, y: 0, width: 0, height: 0 };

/**
 * Undefined means that the next test is asked.
 */
type HitTest = (inputs: HitInputs) => HitRegion | undefined;

/** The first answer counts: what lies on top is asked first. */
export function findHitRegion(inputs: HitInputs): HitRegion {
  for (const test of TESTS) {
    const region = test(inputs);
    if (region) return region;
  }
  return EMPTY_REGION;
}

/** What lies under the pointer in a gesture, which keeps its region wherever the pointer goes. */
const hitGesture: HitTest = ({ columnFreezeState, columnResizeState, isFilling }) => {
  if (columnFreezeState.isFreezing) return { ...EMPTY_REGION, type: "ColumnFreezeHandler" };
  // A column index of 0 or more means that a resize is running.
  if (columnResizeState.columnIndex >= 0) return { ...EMPTY_REGION, type: "ColumnResizeHandler" };
  return isFilling ? { ...EMPTY_REGION, type: "FillHandler" } : undefined;
};

/**
 * Covers two places: the summary bar below the rows, and the group headers among them.
 */
const hitStatistics: HitTest = (inputs) => {
  const { columnStatistics, rowIndex, columnIndex, x, y, height, coordInstance } = inputs;
  if (!columnStatistics) return undefined;
  const barHeight = height - coordInstance.containerHeight;
  // The line at containerHeight itself belongs to the bar. Body tests accept it as well, so this
  // one has to come earlier.
  if (y >= coordInstance.containerHeight && y <= height) {
    const top = coordInstance.containerHeight;
    if (columnIndex === -1)
      return { type: "RowCountLabel", x: 0, y: top, width: coordInstance.columnInitSize, height: barHeight };
    // Behind the last column the bar has nothing to press, and later tests decide.
    return columnIndex > -1
      ? { type: "ColumnStatistic", ...columnSpan(inputs), y: top, height: barHeight }
      : undefined;
  }
  if (rowIndex < 0 || columnIndex < 0 || inputs.getLinearRow(rowIndex)?.kind !== "Group") return undefined;
  const column = columnSpan(inputs);
  // The first column has the group's name, too.
  const zone = columnIndex === 0 ? Math.min(GROUP_SUMMARY_ZONE_WIDTH, column.width) : column.width;
  // A first column from 64 to 214 gives a zone of 90 px, so the statistics begin at 124; one
  // narrower than 90 px is all zone. The region returned still spans the whole column.
  if (x < column.x + column.width - zone) return undefined;
  return { type: "GroupStatistic", ...column, ...rowSpan(inputs) };
};
const GROUP_SUMMARY_ZONE_WIDTH = 90;

const hitAllCheckbox: HitTest = (inputs) => {
  const { isMultiSelectionEnable, rowIndex, columnIndex, rowControls, coordInstance } = inputs;
  const hasCheckbox = rowControls.some(({ type }) => type === "Checkbox");
  if (!isMultiSelectionEnable || rowIndex !== -1 || columnIndex !== -1 || !hasCheckbox) return undefined;
  // The box sits in the middle of the corner: at 32 and 18 for a corner of 64 by 36.
  const box = square(coordInstance.columnInitSize / 2, coordInstance.rowInitSize / 2, SMALL_ICON);
  return isWithinBox(inputs, box) ? { type: "AllCheckbox", ...box } : undefined;
};

/**
 * Asks from the right edge inwards: menu, description, the strip for resizing, then the rest of
 * the header. The menu thus wins where the strip overlaps it.
 */
const hitColumnHeader: HitTest = (inputs) => {
  const { rowIndex, columnIndex, columns, coordInstance, isColumnHeaderMenuVisible, x } = inputs;
  // The negative indices for row headers and added columns find no column here, which ends the
  // test.
  const column = columns[columnIndex];
  if (rowIndex !== -1 || !column) return undefined;
  const height = coordInstance.rowInitSize;
  const span = columnSpan(inputs);
  const right = span.x + span.width;
  const top = (height - SMALL_ICON) / 2;

  const hasMenu = column.hasMenu && isColumnHeaderMenuVisible;
  // Without a menu this is the right edge itself, so the description's sign moves into the free
  // place.
  const menuX = hasMenu ? right - HEADER_MENU_GAP / 2 - SMALL_ICON : right;
  // Only x is compared, so the menu can be pressed over the full height of the header.
  if (hasMenu && x >= menuX && x <= menuX + SMALL_ICON)
    return { type: "ColumnHeaderMenu", ...span, y: 0, width: SMALL_ICON, height };

  const left = menuX - SMALL_ICON - HEADER_MENU_GAP / 2;
  const description: Box = { x: left, y: top, width: SMALL_ICON, height: SMALL_ICON };
  if (column.description && isWithinBox(inputs, description))
    return { type: "ColumnDescription", ...description };

  // The strip straddles the border of two columns, and its right half belongs to the next column.
  // With a border at 364, the pointer at 366 is in the right column and near its left edge. The
  // first column has no neighbour on that side.
  const isAtEdge =
    (columnIndex !== 0 && x <= span.x + RESIZE_HIT_WIDTH / 2) ||
    (x >= right - RESIZE_HIT_WIDTH / 2 && x <= right);
  if (inputs.isColumnResizable && isAtEdge) return { ...EMPTY_REGION, type: "ColumnResizeHandler" };
  return { type: "ColumnHeader", ...span, y: 0, height };
};

/**
 * The test for the outside comes earlier, so only the part still within bounds adds a column.
 */
const hitAppendColumn: HitTest = ({
  rowIndex,
  columnIndex,
  isColumnAppendEnable,
  coordInstance,
  scrollState,
}) =>
  rowIndex === -1 && columnIndex === BEHIND_COLUMNS && isColumnAppendEnable
    ? {
        type: "AppendColumn",
        x: coordInstance.totalWidth - scrollState.scrollLeft,
        y: 0,
        width: SMALL_ICON,
        height: coordInstance.rowInitSize,
      }
    : undefined;

/**
 * The edge of the frozen part does not move with scrolling, so x is compared directly. The header
 * is left out, because there the same edge resizes a column.
 */
const hitFreezeHandle: HitTest = ({ isColumnFreezable, rowIndex, x, coordInstance }) =>
  isColumnFreezable && rowIndex >= 0 && Math.abs(x - coordInstance.freezeRegionWidth) <= FREEZE_ZONE
    ? { ...EMPTY_REGION, type: "ColumnFreezeHandler" }
    : undefined;

const hitCommentBadge: HitTest = (inputs) => {
  const { columnIndex, rowIndex } = inputs;
  // A column that is negative or not primary counts zero comments, so the spans below are asked
  // only for a real cell.
  if (isUnderActiveCell(inputs) || commentCount(inputs, columnIndex) === 0) return undefined;
  const badge = commentBadgeRect({ ...columnSpan(inputs), ...rowSpan(inputs) });
  return isWithinBox(inputs, badge) ? { type: "CommentCount", ...badge, rowIndex, columnIndex } : undefined;
};

/**
 * The handle lies half outside its cell, so it is placed from the selection and not from the cell
 * under the pointer. It must be asked before the cells that it overlaps.
 */
const hitFillHandle: HitTest = (inputs) => {
  const { isFillEnabled, selection, rowIndex, columnIndex, coordInstance, scrollState } = inputs;
  const [first, last] = selection.ranges;
  if (!isFillEnabled || selection.type !== "Cells" || !first || !last || rowIndex < 0 || columnIndex < 0)
    return undefined;
  // The two ranges are opposite corners in either order; corners at columns 2 and 1 put the handle
  // at column 2.
  const column = Math.max(first[0], last[0]);
  const realRow = Math.max(first[1], last[1]);
  const row = inputs.real2RowIndex(realRow);
  // A last row within a folded group is not shown and has no corner to hold the handle.
  if (row === undefined) return undefined;
  const { activeCell } = inputs;
  // If the selection is just the active cell, the handle follows the corner of its grown box, not
  // the row's lower edge.
  const isGrown =
    first[0] === last[0] && first[1] === last[1] && activeCell?.[0] === column && activeCell[1] === realRow;
  const grown = isGrown ? activeCellBox(inputs) : undefined;
  const right =
    coordInstance.getColumnRelativeOffset(column, scrollState.scrollLeft) +
    coordInstance.getColumnWidth(column);
  const bottom = grown
    ? grown.y + grown.height
    : coordInstance.getRowOffset(row) + coordInstance.getRowHeight(row) - scrollState.scrollTop;
  const box = square(right, bottom, FILL_HANDLE_HIT_SIZE);
  // The handle's own column counts here, so a handle scrolled behind the frozen columns cannot be
  // hit.
  return isInBodyPartOf(inputs, column) && isWithinBox(inputs, box)
    ? { type: "FillHandler", ...box }
    : undefined;
};

/**
 * These signs lie on top of the first column's cell, so this test stands before those for cells.
 * The sign that folds a branch is asked first, then the one that opens the record, then the one
 * that adds a record below.
 */
const hitRowHoverIcons: HitTest = (inputs) => {
  const { rowIndex, columnIndex } = inputs;
  const row = dataRow(inputs);
  if (!row || columnIndex !== 0 || isUnderActiveCell(inputs)) return undefined;
  const cell = { ...columnSpan(inputs), ...rowSpan(inputs) };
  const tree = inputs.getRowTreeData?.(row.realIndex);
  const found = (type: HitRegionKind, box: Box): HitRegion | undefined =>
    isWithinBox(inputs, box) ? { type, ...box, rowIndex } : undefined;
  // Each level moves the sign one indent to the right, and half an indent more centres it within
  // its own level.
  const toggle =
    tree?.treeHasChildren &&
    found(
      "RowTreeExpandHandler",
      square(cell.x + tree.treeDepth * TREE_INDENT + TREE_INDENT / 2, cell.y + ROW_HEIGHT / 2, 14),
    );
  if (toggle) return toggle;
  // With comments the sign gives way to the badge, so both must work from the same count.
  const detail = {
    ...detailIconPosition(cell, commentCount(inputs, 0) > 0),
    width: SMALL_ICON,
    height: SMALL_ICON,
  };
  return (
    found("RowHeaderExpandHandler", detail) ??
    (tree && inputs.onInsertSubRecord
      ? found("RowTreeAddSubRecord", { ...detail, x: detail.x - 20 })
      : undefined)
  );
};

/** Finds the active cell, which claims the other rows that it covers. */
const hitActiveCell: HitTest = (inputs) => {
  const box = inputs.activeCell ? activeCellBox(inputs) : undefined;
  if (!box || !isInBodyPartOf(inputs, inputs.activeCell![0]) || !isWithinBox(inputs, box)) return undefined;
  // The active cell holds the record's row, while regions name the line on screen, hence the
  // conversion. The indices are the active cell's, even when the pointer is over a row that it
  // covers.
  const [columnIndex, realRow] = inputs.activeCell!;
  return { type: "ActiveCell", ...box, rowIndex: inputs.real2RowIndex(realRow)!, columnIndex };
};

const hitRowHeader: HitTest = (inputs) => {
  const { rowIndex, columnIndex, rowControls, coordInstance } = inputs;
  // Asked before the index is checked, so getLinearRow has to accept negative numbers.
  const row = inputs.getLinearRow(rowIndex);
  if (rowIndex < 0 || columnIndex !== -1 || !row) return undefined;
  // In a group's line the whole row header folds the group, whatever controls the records have.
  if (row.kind === "Group") return { ...EMPTY_REGION, type: "RowGroupControl" };
  if (row.kind !== "Row") return undefined;
  const { y } = rowSpan(inputs);
  // The controls share the header's width evenly; with two in 64 px their middles are at 16 and
  // 48. What lies between them falls through to the plain row header.
  for (const [index, control] of rowControls.entries()) {
    const box = rowControlBox(coordInstance.columnInitSize, rowControls.length, index, y);
    if (isWithinBox(inputs, box)) return { type: ROW_CONTROL_REGIONS[control.type], ...box };
  }
  return { ...EMPTY_REGION, type: "RowHeader" };
};

/**
 * Expand shares its region with the sign shown in the first column, so both are treated alike.
 */
const ROW_CONTROL_REGIONS: Record<RowControl["type"], HitRegionKind> = {
  Checkbox: "RowHeaderCheckbox",
  Drag: "RowHeaderDragHandler",
  Expand: "RowHeaderExpandHandler",
};

const hitGroupRowHeader: HitTest = (inputs) => {
  if (inputs.columnIndex !== 0 || inputs.getLinearRow(inputs.rowIndex)?.kind !== "Group") return undefined;
  // The last y wins: it is the pointer's, not the line's upper edge. With statistics on, the right
  // part of this cell has been answered before.
  return { type: "RowGroupHeader", ...columnSpan(inputs), ...rowSpan(inputs), y: inputs.y };
};

/**
 * The whole line counts, row header included, but not the place behind the last column.
 */
const hitAppendRow: HitTest = (inputs) =>
  inputs.rowIndex >= 0 &&
  inputs.columnIndex !== BEHIND_COLUMNS &&
  inputs.getLinearRow(inputs.rowIndex)?.kind === "Append"
    ? { type: "AppendRow", x: 0, width: inputs.coordInstance.containerWidth, ...rowSpan(inputs) }
    : undefined;

const hitCell: HitTest = (inputs) =>
  inputs.columnIndex >= 0 && dataRow(inputs)
    ? { type: "Cell", ...columnSpan(inputs), ...rowSpan(inputs), height: inputs.coordInstance.rowHeight }
    : undefined;

/** Says that there is nothing to press behind the last row and column. */
const hitOutside: HitTest = ({ isOutOfBounds }) => (isOutOfBounds ? EMPTY_REGION : undefined);

/**
 * The order is a rule. A running gesture comes first so that nothing interrupts it; badge, fill
 * handle and signs come before the active cell, and plain cells last. As the badge and the signs
 * are asked before the active cell, they check for themselves whether it covers them.
 */
const TESTS: readonly HitTest[] = [
  hitGesture,
  hitStatistics,
  hitAllCheckbox,
  hitOutside,
  hitAppendColumn,
  hitColumnHeader,
  hitFreezeHandle,
  hitCommentBadge,
  hitFillHandle,
  hitRowHoverIcons,
  hitActiveCell,
  hitRowHeader,
  hitGroupRowHeader,
  hitAppendRow,
  hitCell,
];

function dataRow({ rowIndex, getLinearRow }: HitInputs): Extract<LinearRow, { kind: "Row" }> | undefined {
  const row = rowIndex >= 0 ? getLinearRow(rowIndex) : undefined;
  return row?.kind === "Row" ? row : undefined;
}

/**
 * Only for an index of a real column; callers rule out the negative ones first. The same goes for
 * rowSpan and rows.
 */
function columnSpan({ coordInstance, scrollState, columnIndex }: HitInputs) {
  return {
    x: coordInstance.getColumnRelativeOffset(columnIndex, scrollState.scrollLeft),
    width: coordInstance.getColumnWidth(columnIndex),
  };
}

function rowSpan({ coordInstance, scrollState, rowIndex }: HitInputs) {
  return {
    y: coordInstance.getRowOffset(rowIndex) - scrollState.scrollTop,
    height: coordInstance.getRowHeight(rowIndex),
  };
}

/** The number of comments that stands beside the record's title under the pointer. */
function commentCount(inputs: HitInputs, columnIndex: number): number {
  const row = dataRow(inputs);
  const column = inputs.columns[columnIndex];
  if (!row || !column?.isPrimary) return 0;
  // Cells are asked for by the record's index, not by the line on screen.
  const cell = inputs.getCellContent([columnIndex, row.realIndex]);
  return commentCountFor(cell, column, inputs.commentCountMap);
}

/** The grown active cell hides the signs of the rows that it covers. */
function isUnderActiveCell(inputs: HitInputs): boolean {
  const region = hitActiveCell(inputs);
  // In its own row the region names the same line, so the active cell keeps its own signs.
  return region !== undefined && region.rowIndex !== inputs.rowIndex;
}

/** Cells go behind the header, the frozen columns and the summary. */
function isInBodyPartOf({ x, y, coordInstance }: HitInputs, column: number): boolean {
  const { freezeColumnCount, freezeRegionWidth, rowInitSize, containerHeight } = coordInstance;
  // With a header of 36 px, y 36 still belongs to the header and 37 to the body. A frozen column
  // needs no check of x, as nothing covers it sideways.
  return y > rowInitSize && y <= containerHeight && (column < freezeColumnCount || x > freezeRegionWidth);
}

/**
 * The point is the middle: a size of 14 around 100 and 50 begins at 93 and 43.
 */
const square = (x: number, y: number, size: number): Box => ({
  x: x - size / 2,
  y: y - size / 2,
  width: size,
  height: size,
});
