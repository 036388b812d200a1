import type {
  DraggableSetting,
  DragKind,
  DragState,
  GridGeometry,
  IndexRange,
  LinearRow,
  MouseState,
  RowTreeData,
  ScrollState,
} from "../engine/types.ts";
import type { GridSelection } from "./selection.ts";

/** Dragging rows by their grip and columns by their header. */

type Point = { x: number; y: number };

/** What the grid shows while something is dragged over it. */
export interface DropScene {
  readonly coordInstance: GridGeometry;
  readonly scrollState: Pick<ScrollState, "scrollLeft" | "scrollTop">;
  getLinearRow(index: number): LinearRow | undefined;
  /** Where records hang below others. */
  getRowTreeData?: ((realIndex: number) => RowTreeData | undefined) | undefined;
}

export interface RowDropTarget {
  /** The rows go before this one. */
  dropIndex: number;
  mode: "before" | "inside" | "after";
  /** The data row beside or below which they would come to stand. */
  targetIndex: number;
}

/** The row or column before which the dragged ones would go. */
export function dropIndexAt(scene: DropScene, point: Point, kind: DragKind): number {
  if (kind === "Rows") return rowDropTargetAt(scene, point).dropIndex;
  if (kind !== "Columns") return -Infinity;
  const { coordInstance: geometry, scrollState } = scene;
  const x = point.x <= geometry.freezeRegionWidth ? point.x : scrollState.scrollLeft + point.x;
  const column = geometry.getColumnStartIndex(x);
  const left = geometry.getColumnOffset(column);
  return isFirstHalf(x, left, geometry.getColumnWidth(column)) ? column : column + 1;
}

/** Where dragged rows would go: between two others, or below one as its children. */
export function rowDropTargetAt(scene: DropScene, point: Point): RowDropTarget {
  const { coordInstance: geometry, scrollState } = scene;
  const y = point.y <= geometry.rowInitSize ? point.y : scrollState.scrollTop + point.y;
  const row = geometry.getRowStartIndex(y);
  if (scene.getLinearRow(row)?.kind !== "Row") return endOfRowsAbove(scene, row);
  const top = geometry.getRowOffset(row);
  const height = geometry.getRowHeight(row);
  const isUpper = isFirstHalf(y, top, height);
  const ratio = height > 0 ? (y - top) / height : 0;
  const isInside = ratio >= 0.25 && ratio <= 0.75;
  return {
    dropIndex: isUpper ? row : row + 1,
    mode: isInside ? "inside" : isUpper ? "before" : "after",
    targetIndex: row,
  };
}

/** Over a group's header or the line that adds a row: behind the last record before it, and below none. */
function endOfRowsAbove({ getLinearRow, getRowTreeData }: DropScene, line: number): RowDropTarget {
  let last = line - 1;
  while (last >= 0 && getLinearRow(last)?.kind !== "Row") last--;
  if (last < 0) {
    let first = line;
    while (getLinearRow(first) && getLinearRow(first)?.kind !== "Row") first++;
    return { dropIndex: first, mode: "before", targetIndex: first };
  }
  const depthAt = (index: number) => {
    const row = getLinearRow(index);
    return row?.kind === "Row" ? (getRowTreeData?.(row.realIndex)?.treeDepth ?? 0) : 0;
  };
  let root = last;
  while (depthAt(root) > 0) root--;
  return { dropIndex: last + 1, mode: "after", targetIndex: root };
}

const isFirstHalf = (at: number, start: number, size: number) => at >= start && at <= start + size / 2;

export const NO_DRAG: DragState = { type: "None", ranges: [], delta: 0, isDragging: false };

/** A press that moves less is a click. */
const DRAG_THRESHOLD = 5;

export interface DraggableGrid extends DropScene {
  readonly selection: GridSelection;
  readonly draggable: DraggableSetting;
}

export class DragTracker {
  dragState = NO_DRAG;
  private pressedAt = 0;
  private readonly grid: DraggableGrid;

  constructor(grid: DraggableGrid) {
    this.grid = grid;
  }

  setDragState(state: DragState) {
    this.dragState = state;
  }

  onDragStart(mouse: MouseState, start?: (kind: DragKind, ranges: readonly IndexRange[]) => void) {
    const { coordInstance, scrollState, selection, draggable } = this.grid;
    const { type, rowIndex, columnIndex, x, y } = mouse;
    const begin = (kind: "Rows" | "Columns", index: number, at: number, delta: number) => {
      const line = [index, index] as const;
      const ranges = selection.type === kind && selection.includes(line) ? selection.ranges : [line];
      this.pressedAt = at;
      start?.(kind, ranges);
      this.dragState = { type: kind, ranges, delta, isDragging: false };
    };
    if (type === "RowHeaderDragHandler" && (draggable === "All" || draggable === "Row"))
      begin("Rows", rowIndex, y, y + scrollState.scrollTop - coordInstance.getRowOffset(rowIndex));
    else if (type === "ColumnHeader" && (draggable === "All" || draggable === "Column")) {
      const left = coordInstance.getColumnRelativeOffset(columnIndex, scrollState.scrollLeft);
      begin("Columns", columnIndex, x, x - left);
    }
  }

  onDragChange({ x, y }: MouseState) {
    const { type, isDragging } = this.dragState;
    if (isDragging || type === "None") return;
    const moved = Math.abs((type === "Rows" ? y : x) - this.pressedAt);
    if (moved >= DRAG_THRESHOLD) this.dragState = { ...this.dragState, isDragging: true };
  }

  onDragEnd(mouse: MouseState, drop?: (ranges: readonly IndexRange[], dropIndex: number) => void) {
    const { type, ranges, isDragging } = this.dragState;
    this.dragState = NO_DRAG;
    if (!isDragging || !drop) return;
    const dropIndex = dropIndexAt(this.grid, mouse, type);
    // beside its neighbours a row may still come to hang below another one
    const at = type === "Rows" ? rowDropTargetAt(this.grid, mouse).targetIndex : dropIndex;
    const end = ranges.at(-1)![1] + (type === "Rows" ? 0 : 1);
    const isInPlace = at >= ranges[0]![0] && at <= end;
    if (!isInPlace) drop(ranges, dropIndex);
  }
}
