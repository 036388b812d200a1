import type { Box, CellAddress, GridGeometry, ScrollState } from "../engine/types.ts";

/** The size of a sign in a cell's upper right corner: a cell that shows less of itself has none. */
const SIGN = 24;

type Offsets = Pick<ScrollState, "scrollLeft" | "scrollTop">;

/** Where a cell stands, by its linear row; nothing when its upper right corner is out of sight. */
export function boxInSight(
  [column, row]: CellAddress,
  geometry: GridGeometry,
  scroll: Offsets,
): Box | undefined {
  const across = columnInSight(column, geometry, scroll);
  const y = geometry.getRowOffset(row) - scroll.scrollTop;
  const isDown = y >= geometry.rowInitSize - 4 && y <= geometry.containerHeight - SIGN;
  return across && isDown ? { ...across, y, height: geometry.getRowHeight(row) } : undefined;
}

export function columnInSight(column: number, geometry: GridGeometry, { scrollLeft }: Offsets) {
  const x = geometry.getColumnRelativeOffset(column, scrollLeft);
  const width = geometry.getColumnWidth(column);
  const isFrozen = column < geometry.freezeColumnCount;
  const isShown = x + width - SIGN >= geometry.freezeRegionWidth && x <= geometry.containerWidth;
  return isFrozen || isShown ? { x, width } : undefined;
}
