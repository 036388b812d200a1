import { clipTo } from "../cells/shapes.ts";
import type { GridFrameInputs } from "./frame.ts";
import { regionInSight } from "./geometry.ts";
import type { Box, CanvasColumn, CanvasTheme, LinearRow, VisibleRegion } from "./types.ts";

/** What all painters of one frame share. */
export interface Brush {
  ctx: CanvasRenderingContext2D;
  frame: GridFrameInputs;
  visibleRegion: VisibleRegion;
  /** The frozen columns with the row headers, and those that scroll. */
  parts: readonly [FramePart, FramePart];
  /** A thin line, in whole pixels of the screen. */
  line: number;
  /** Moves an edge onto a pixel of the screen. */
  snap(at: number): number;
}

export interface FramePart {
  isFrozen: boolean;
  left: number;
  right: number;
  columns: readonly FrameColumn[];
}

export interface FrameColumn {
  index: number;
  column: CanvasColumn;
  /** The grid's, with the column's own on top. */
  theme: CanvasTheme;
  x: number;
  width: number;
}

export function createBrush(ctx: CanvasRenderingContext2D, given: GridFrameInputs, ratio: number): Brush {
  const snap = (at: number) => Math.round(at * ratio) / ratio;
  const { scrollState, coordInstance: geometry, columns, theme } = given;
  const frame = {
    ...given,
    scrollState: {
      ...scrollState,
      scrollLeft: snap(scrollState.scrollLeft),
      scrollTop: snap(scrollState.scrollTop),
    },
  };
  const visibleRegion = regionInSight(geometry, frame.scrollState);
  const columnsBetween = (from: number, to: number): FrameColumn[] =>
    columns.slice(from, Math.max(from, to)).map((column, at) => {
      const index = from + at;
      const x = snap(geometry.getColumnRelativeOffset(index, frame.scrollState.scrollLeft));
      return {
        index,
        column,
        theme: column.customTheme ? { ...theme, ...column.customTheme } : theme,
        x,
        width: snap(x + geometry.getColumnWidth(index)) - x,
      };
    });
  const { freezeColumnCount, freezeRegionWidth, containerWidth } = geometry;
  return {
    ctx,
    frame,
    visibleRegion,
    line: Math.max(1, Math.floor(ratio)) / ratio,
    snap,
    parts: [
      { isFrozen: true, left: 0, right: freezeRegionWidth, columns: columnsBetween(0, freezeColumnCount) },
      {
        isFrozen: false,
        left: freezeRegionWidth,
        right: containerWidth,
        columns: columnsBetween(
          Math.max(freezeColumnCount, visibleRegion.startColumnIndex),
          visibleRegion.stopColumnIndex + 1,
        ),
      },
    ],
  };
}

/** The rows in sight, from top to bottom. */
export function rowsInSight({ frame, visibleRegion, snap }: Brush): (RowPlace & { row: LinearRow })[] {
  const { coordInstance, scrollState, getLinearRow } = frame;
  const rows = [];
  if (coordInstance.rowCount === 0) return [];
  for (let index = visibleRegion.startRowIndex; index <= visibleRegion.stopRowIndex; index++) {
    const row = getLinearRow(index);
    const y = snap(coordInstance.getRowOffset(index) - scrollState.scrollTop);
    if (row) rows.push({ row, index, y, height: snap(y + coordInstance.getRowHeight(index)) - y });
  }
  return rows;
}

export interface RowPlace {
  /** The row's linear index. */
  index: number;
  y: number;
  height: number;
}

/** Within the rows of a part, below the header and above the summary. */
export function inBody({ ctx, frame }: Brush, { left, right }: FramePart, paint: () => void): void {
  const { rowInitSize, containerHeight } = frame.coordInstance;
  clipTo(ctx, { x: left, y: rowInitSize, width: right - left, height: containerHeight - rowInitSize }, paint);
}

/** Where a cell stands now; nothing for one in a folded group. */
export function cellBox(brush: Brush, columnIndex: number, realIndex: number): Box | null {
  const { coordInstance, scrollState, real2RowIndex } = brush.frame;
  const row = real2RowIndex(realIndex);
  if (row === undefined || columnIndex < 0 || columnIndex >= coordInstance.columnCount) return null;
  return onPixels(brush, {
    x: coordInstance.getColumnRelativeOffset(columnIndex, scrollState.scrollLeft),
    y: coordInstance.getRowOffset(row) - scrollState.scrollTop,
    width: coordInstance.getColumnWidth(columnIndex),
    height: coordInstance.getRowHeight(row),
  });
}

/** A box with its edges on pixels of the screen. */
export function onPixels({ snap }: Brush, box: Box): Box {
  const [x, y] = [snap(box.x), snap(box.y)];
  return { x, y, width: snap(x + box.width) - x, height: snap(y + box.height) - y };
}

export const partOf = ({ frame, parts }: Brush, columnIndex: number): FramePart =>
  parts[columnIndex < frame.coordInstance.freezeColumnCount ? 0 : 1];
