import { ROW_HEIGHT, SMALL_ICON } from "./sizes.ts";
import type { ActiveCellBound, Box, CanvasColumn, GridCell, GridGeometry, ScrollState } from "./types.ts";

/** Places that painting and the pointer share. */

/**
 * The upper edge of what has grown beyond its row: where the rows end, it reaches over those above it, so that all of it
 * shows.
 */
export function topOfGrown(
  { y, height }: Pick<Box, "y" | "height">,
  rowHeight: number,
  { top, bottom }: { top: number; bottom: number },
): number {
  const highest = Math.max(top, y + rowHeight - height);
  return Math.min(y, Math.max(highest, bottom - height));
}

interface ActiveCellPlace {
  coordInstance: GridGeometry;
  scrollState: Pick<ScrollState, "scrollLeft" | "scrollTop">;
  activeCellBound: ActiveCellBound | null;
  real2RowIndex(realIndex: number): number | undefined;
}

/** The active cell's box, grown to its content; nothing for one in a folded group. */
export function activeCellBox({
  coordInstance: geometry,
  scrollState,
  activeCellBound: bound,
  real2RowIndex,
}: ActiveCellPlace): Box | undefined {
  const row = bound ? real2RowIndex(bound.rowIndex) : undefined;
  if (!bound || row === undefined) return undefined;
  const { width, height } = bound;
  const y = geometry.getRowOffset(row) - scrollState.scrollTop;
  const { rowInitSize: top, containerHeight: bottom } = geometry;
  return {
    x: geometry.getColumnRelativeOffset(bound.columnIndex, scrollState.scrollLeft),
    y: topOfGrown({ y, height }, geometry.getRowHeight(row), { top, bottom }),
    width,
    height,
  };
}

// ---- Within a row's first cell. In high rows they stand at its top.

/** The room that is kept free at the cell's right end. */
const BADGE_ROOM = 44;
const BADGE_WIDTH = 36;
const BADGE_HEIGHT = 20;

export function commentBadgeRect({ x, y, width }: Box): Box {
  return {
    x: x + width - BADGE_ROOM + (BADGE_ROOM - BADGE_WIDTH) / 2,
    y: y + (ROW_HEIGHT - BADGE_HEIGHT) / 2,
    width: BADGE_WIDTH,
    height: BADGE_HEIGHT,
  };
}

/** The upper left corner of the sign that opens the record. */
export function detailIconPosition(cell: Box, hasCommentBadge: boolean): { x: number; y: number } {
  const right = cell.x + cell.width - (hasCommentBadge ? BADGE_ROOM : BADGE_ROOM - BADGE_WIDTH);
  return { x: right - SMALL_ICON, y: cell.y + (ROW_HEIGHT - SMALL_ICON) / 2 };
}

/** The number of comments on the record to which the cell belongs; 0 where there is none. */
export function commentCountFor(
  cell: Pick<GridCell, "id">,
  column: Pick<CanvasColumn, "id" | "isPrimary">,
  counts: Readonly<Record<string, number>>,
): number {
  if (!column.isPrimary || !cell.id) return 0;
  return counts[cell.id.slice(0, -column.id.length - 1)] ?? 0;
}

/** The sign at a row's number: tick box, grip, … `top` is the row's upper edge. */
export function rowControlBox(headerWidth: number, count: number, index: number, top: number): Box {
  return {
    x: (headerWidth / Math.max(1, count)) * (index + 0.5) - SMALL_ICON / 2,
    y: top + (ROW_HEIGHT - SMALL_ICON) / 2,
    width: SMALL_ICON,
    height: SMALL_ICON,
  };
}
