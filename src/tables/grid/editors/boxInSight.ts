import type { Box, CellAddress, GridGeometry, ScrollState } from "../engine/types.ts";

/** The size of a sign in a cell's upper right corner: a cell that shows less of itself has none. */
const SIGN = 24;

type Offsets = Pick<ScrollState, "scrollLeft" | "scrollTop">;

/** What shows of a cell, by its linear row; nothing when its upper right corner is out of sight. */
export function boxInSight(
  [column, row]: CellAddress,
  geometry: GridGeometry,
  scroll: Offsets,
): Box | undefined {
  const across = columnInSight(column, geometry, scroll);
  const y = geometry.getRowOffset(row) - scroll.scrollTop;
  const isDown = y >= geometry.rowInitSize - 4 && y <= geometry.containerHeight - SIGN;
  const height = Math.min(geometry.getRowHeight(row), geometry.containerHeight - y);
  return across && isDown ? { ...across, y, height } : undefined;
}

export function columnInSight(column: number, geometry: GridGeometry, { scrollLeft }: Offsets) {
  const left = geometry.getColumnRelativeOffset(column, scrollLeft);
  const right = left + geometry.getColumnWidth(column);
  if (column < geometry.freezeColumnCount) return { x: left, width: right - left };
  if (right - SIGN < geometry.freezeRegionWidth || left > geometry.containerWidth) return undefined;
  // the rest lies below the frozen columns
  const x = Math.max(left, geometry.freezeRegionWidth);
  return { x, width: right - x };
}
