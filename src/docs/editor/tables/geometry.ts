/*
 * Measures a table on the screen so that controls can be drawn at its rows and columns.
 * `measureTableChrome` finds the table's element, cuts its box down to what the panes around it
 * let through, then reads the columns from the first row's cells and the rows from the row
 * elements. Document and screen meet in the `TableMap`, whose flat list holds, row by row, the
 * offset of the cell in each slot. When no part of the table shows, the result is null.
 */
import type { Editor } from "@tiptap/core";
import type { Node } from "@tiptap/pm/model";
import { TableMap } from "@tiptap/pm/tables";

type Box = Record<"left" | "top" | "right" | "bottom" | "width" | "height", number>;

/** Where a table and its lines are on the screen, in pixels of the window. */
export interface TableChromeGeometry {
  /**
   * Position just before the table; the offsets of its cells count from `tablePos + 1`.
   */
  tablePos: number;
  tableNode: Node;
  tableRect: Box;
  /** What hides the rest of the text: panes that scroll. */
  boundaryRect: Box;
  visibleRect: Box;
  colCount: number;
  rowCount: number;
  columns: { left: number; width: number }[];
  rows: { top: number; height: number }[];
}

export function measureTableChrome(
  { view }: Editor,
  tablePos: number,
  tableNode: Node,
): TableChromeGeometry | null {
  const shown = view.nodeDOM(tablePos);
  // The node may be drawn as a wrapper around the table, and then the inner table is what counts.
  const table = shown instanceof HTMLElement ? (shown.querySelector("table") ?? shown) : null;
  if (!table) return null;
  const tableRect = table.getBoundingClientRect();
  const boundaryRect = getClippingBounds(table);
  const visibleRect = overlap(tableRect, boundaryRect);
  const map = TableMap.get(tableNode);
  if (!visibleRect || map.width === 0 || map.height === 0) return null;
  const cellAt = (index: number) => {
    const cell = view.nodeDOM(tablePos + 1 + map.map[index]!);
    return cell instanceof HTMLElement ? cell : null;
  };
  // A missing `colspan` turns into NaN here, which `measureTableColumns` takes as 1.
  const columns = measureTableColumns(map, tableRect, cellAt, (column) =>
    Number(tableNode.nodeAt(map.map[column]!)?.attrs.colspan),
  );
  const rows = measureTableRows(map, table, tableRect, cellAt);
  if (columns.length !== map.width || rows.length !== map.height) return null;
  return {
    tablePos,
    tableNode,
    tableRect,
    boundaryRect,
    visibleRect,
    colCount: map.width,
    rowCount: map.height,
    columns,
    rows,
  };
}

type Size = Pick<TableMap, "width" | "height">;
type CellAt = (index: number) => HTMLElement | null;

/** The columns by the cells of the first row; one that spans several gives each the same part of its width. */
export function measureTableColumns(
  { width }: Pick<Size, "width">,
  tableRect: Pick<Box, "left" | "width">,
  cellAt: CellAt,
  spanAt: (column: number) => number,
): { left: number; width: number }[] {
  const share = tableRect.width / width;
  const columns: { left: number; width: number }[] = [];
  let end = tableRect.left;
  const add = (part: number) => {
    columns.push({ left: end, width: part });
    end += part;
  };
  // Goes by column, not by cell: after a cell over columns 0 and 1 the next one read is column 2.
  while (columns.length < width) {
    const column = columns.length;
    const cell = cellAt(column)?.getBoundingClientRect();
    if (!cell) {
      add(share);
      continue;
    }
    const span = Math.max(1, spanAt(column) || 1);
    end = cell.left;
    for (let part = 0; part < span && columns.length < width; part++) add(cell.width / span);
    // The cell's real right edge replaces the sum of the parts, so rounding doesn't pile up and a
    // column without an element starts where this cell ended.
    end = cell.right;
  }
  return columns;
}

function measureTableRows(
  { width, height }: Size,
  table: Element,
  tableRect: Pick<Box, "top" | "height">,
  cellAt: CellAt,
): { top: number; height: number }[] {
  // `:scope >` keeps out the rows of a table nested in a cell.
  const elements = table.querySelectorAll(":scope > tr, :scope > tbody > tr");
  let end = tableRect.top;
  return Array.from({ length: height }, (_, row) => {
    const own = elements[row]?.getBoundingClientRect();
    const cell = own ?? cellAt(row * width)?.getBoundingClientRect();
    // A cell that spans down from an earlier row begins above this one, so without a row element
    // the top is never less than `end`. With no cell either, three rows of a 300 px table that
    // starts at 0 get 0, 100 and 200.
    const top = own ? own.top : Math.max(cell?.top ?? end, end);
    const rowHeight = cell?.height ?? tableRect.height / height;
    end = Math.max(end, top + rowHeight);
    return { top, height: rowHeight };
  });
}

/** The part of the window in which an element can show. */
function getClippingBounds(element: Element): Box {
  const { clientWidth, clientHeight } = document.documentElement;
  let [left, top] = [0, 0];
  let right = clientWidth || window.innerWidth;
  let bottom = clientHeight || window.innerHeight;
  // Starts at the parent, since an element's own overflow cuts its content, not itself. A clipping
  // pane can only narrow the box, and only on the axis it clips.
  for (let around = element.parentElement; around; around = around.parentElement) {
    const { overflow, overflowX, overflowY } = getComputedStyle(around);
    const [clipsX, clipsY] = [overflowX || overflow, overflowY || overflow].map((value) => CLIPS.test(value));
    if (!clipsX && !clipsY) continue;
    const box = around.getBoundingClientRect();
    if (clipsX) [left, right] = [Math.max(left, box.left), Math.min(right, box.right)];
    if (clipsY) [top, bottom] = [Math.max(top, box.top), Math.min(bottom, box.bottom)];
  }
  // Panes that don't meet would give a negative size; this makes it 0, and `overlap` then finds
  // nothing in sight.
  return boxOf(left, top, Math.max(left, right), Math.max(top, bottom));
}

const CLIPS = /auto|scroll|hidden|clip/;

function overlap(a: Box, b: Box): Box | null {
  const left = Math.max(a.left, b.left);
  const top = Math.max(a.top, b.top);
  const right = Math.min(a.right, b.right);
  const bottom = Math.min(a.bottom, b.bottom);
  return right > left && bottom > top ? boxOf(left, top, right, bottom) : null;
}

const boxOf = (left: number, top: number, right: number, bottom: number): Box => ({
  left,
  top,
  right,
  bottom,
  width: right - left,
  height: bottom - top,
});
