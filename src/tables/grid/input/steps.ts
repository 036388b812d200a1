/** Where keys take the active cell, and how far the grid scrolls to show it. Rows are data rows. */

export type ArrowDirection = "up" | "down" | "left" | "right";

const DIRECTIONS: readonly ArrowDirection[] = ["up", "down", "left", "right"];

export function arrowDirectionOf(
  event: Pick<KeyboardEvent, "key">,
  hotkey?: { keys?: readonly string[] },
): ArrowDirection | undefined {
  const keys = (hotkey?.keys ?? []).map((key) => key.toLowerCase());
  const pressed = event.key.toLowerCase();
  return DIRECTIONS.find(
    (direction) =>
      keys.includes(direction) || keys.includes(`arrow${direction}`) || pressed === `arrow${direction}`,
  );
}

export interface CellPosition {
  columnIndex: number;
  rowIndex: number;
}

export function stepCellPosition({
  direction,
  columnCount,
  pureRowCount,
  isMod = false,
  columnIndex,
  rowIndex,
}: CellPosition & {
  direction: ArrowDirection;
  columnCount: number;
  pureRowCount: number;
  /** Whether to go to the edge. */
  isMod?: boolean;
}): CellPosition {
  if (columnCount <= 0 || pureRowCount <= 0) return { columnIndex, rowIndex };
  const step = (direction === "up" || direction === "left" ? -1 : 1) * (isMod ? Infinity : 1);
  return direction === "up" || direction === "down"
    ? { columnIndex, rowIndex: within(rowIndex + step, pureRowCount) }
    : { columnIndex: within(columnIndex + step, columnCount), rowIndex };
}

/** How many rows a page down or up goes: one of the last page stays in sight. */
export function pageRowDelta(sizes: {
  containerHeight: number;
  rowInitSize: number;
  rowHeight: number;
}): number {
  const room = Math.max(0, sizes.containerHeight - sizes.rowInitSize);
  const rows = sizes.rowHeight > 0 ? Math.floor(room / sizes.rowHeight) : 1;
  return Math.max(1, rows - 1);
}

export function pageRowIndex(page: {
  rowIndex: number;
  direction: string;
  pureRowCount: number;
  pageRowDelta: number;
}): number {
  if (page.pureRowCount <= 0) return page.rowIndex;
  const step = Math.max(1, page.pageRowDelta) * (page.direction === "up" ? -1 : 1);
  return within(page.rowIndex + step, page.pureRowCount);
}

const within = (index: number, count: number) => Math.min(Math.max(index, 0), count - 1);

/** What stays visible beside a cell that the keyboard reached. */
const CELL_SCROLL_BUFFER = 24;

export function scrollDeltaToReveal({
  columnIndex,
  scrollLeft,
  scrollTop,
  containerWidth,
  containerHeight,
  freezeRegionWidth,
  freezeColumnCount,
  rowInitSize,
  columnOffset,
  columnWidth,
  rowOffset,
  rowHeight,
  cellScrollBuffer = CELL_SCROLL_BUFFER,
}: {
  columnIndex: number;
  scrollLeft: number;
  scrollTop: number;
  containerWidth: number;
  containerHeight: number;
  freezeRegionWidth: number;
  freezeColumnCount: number;
  rowInitSize: number;
  columnOffset: number;
  columnWidth: number;
  rowOffset: number;
  rowHeight: number;
  cellScrollBuffer?: number;
}): { scrollLeft?: number; scrollTop?: number } {
  /** Where the column begins at the frozen edge: what has no room beside that stays hidden at its end. */
  const leftmost = columnOffset - freezeRegionWidth;
  const behind = Math.max(0, columnOffset + columnWidth - scrollLeft - containerWidth);
  const above = Math.min(0, rowOffset - scrollTop - rowInitSize);
  const below = Math.max(0, rowOffset + rowHeight - scrollTop - containerHeight);
  const across =
    leftmost < scrollLeft
      ? leftmost - cellScrollBuffer
      : behind > 0
        ? Math.min(scrollLeft + behind + cellScrollBuffer, leftmost)
        : scrollLeft;
  return {
    ...(columnIndex >= freezeColumnCount && across !== scrollLeft && { scrollLeft: across }),
    ...(above + below !== 0 && { scrollTop: scrollTop + above + below }),
  };
}

/** Marks whatever floats over the grid: its presses aren't meant for the cells below. */
const OVERLAY_MARK = "data-grid-overlay";

export function isInsideGridOverlay(target: EventTarget | null): boolean {
  return target instanceof Element && target.closest(`[${OVERLAY_MARK}]`) !== null;
}
