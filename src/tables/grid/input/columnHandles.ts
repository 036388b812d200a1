/*
 * Turns pointer states into new column widths and a new count of frozen columns. Each tracker
 * holds one state object: its start method fills it when the pointer is on the matching handle,
 * moves replace it, and its end method puts the resting constant back. Both trackers read geometry
 * and scroll position from the grid at each call, so they work with the layout of that moment. A
 * width is reported while the pointer moves, the count of frozen columns once at the end.
 */
import { RESIZE_HIT_WIDTH } from "../engine/sizes.ts";
import type {
  ColumnFreezeState,
  ColumnResizeState,
  GridGeometry,
  MouseState,
  ScrollState,
} from "../engine/types.ts";
import { BEHIND_COLUMNS } from "./hitRegions.ts";

/** The grips by which columns get wider, and the line by which they are frozen. */

interface SizedGrid {
  readonly coordInstance: GridGeometry;
  readonly scrollState: ScrollState;
}

/**
 * The index -1 marks that no resize is running; moves then track the hovered handle instead.
 */
export const NO_RESIZE: ColumnResizeState = { x: 0, columnIndex: -1, width: 0 };
const NARROWEST_COLUMN = 100;

export class ColumnResizeTracker {
  columnResizeState = NO_RESIZE;
  hoveredColumnResizeIndex = -1;
  private readonly grid: SizedGrid;

  constructor(grid: SizedGrid) {
    this.grid = grid;
  }

  setHoveredColumnResizeIndex(column: number) {
    this.hoveredColumnResizeIndex = column;
  }

  setColumnResizeState(state: ColumnResizeState) {
    this.columnResizeState = state;
  }

  onColumnResizeStart(mouse: MouseState) {
    if (mouse.type !== "ColumnResizeHandler") return;
    const columnIndex = this.columnAt(mouse);
    const width = this.grid.coordInstance.getColumnWidth(columnIndex);
    this.columnResizeState = { x: mouse.x, columnIndex, width };
  }

  onColumnResizeChange(mouse: MouseState, resize: (width: number, column: number) => void) {
    const { columnIndex, x, width: current } = this.columnResizeState;
    if (columnIndex < 0) {
      this.hoveredColumnResizeIndex = mouse.type === "ColumnResizeHandler" ? this.columnAt(mouse) : -1;
      return;
    }
    // From width 120 at x 300, a pointer at 260 wishes for 80 and gets 100. The stored x becomes
    // 260 + 100 - 80 = 280, so the column grows again once the pointer has passed 280.
    const wished = Math.round(current + mouse.x - x);
    const width = Math.max(NARROWEST_COLUMN, wished);
    // At its narrowest the column waits until the pointer is back at its edge.
    this.columnResizeState = { x: mouse.x + width - wished, columnIndex, width };
    if (width !== current) resize(width, columnIndex);
  }

  onColumnResizeEnd() {
    this.columnResizeState = NO_RESIZE;
  }

  /** The column that is meant at a place; beside a line it is the one on its left. */
  private columnAt({ x, columnIndex }: MouseState): number {
    const { coordInstance, scrollState } = this.grid;
    const left = coordInstance.getColumnRelativeOffset(columnIndex, scrollState.scrollLeft);
    // Half of the hit width right of a line still belongs to the column before it. The first
    // column has none before it and stands for itself.
    const isAtLeft = x >= left && x <= left + RESIZE_HIT_WIDTH / 2;
    return isAtLeft && columnIndex > 0 ? columnIndex - 1 : columnIndex;
  }
}

export const NO_FREEZING: ColumnFreezeState = { sourceIndex: -1, targetIndex: -1, isFreezing: false };

export class ColumnFreezeTracker {
  columnFreezeState = NO_FREEZING;
  private readonly grid: SizedGrid;

  constructor(grid: SizedGrid) {
    this.grid = grid;
  }

  onColumnFreezeStart({ type }: MouseState) {
    if (type !== "ColumnFreezeHandler") return;
    // With two frozen columns this is 1, with none it is -1. The target begins there too, so a
    // press without a move hands back the same count.
    const last = this.grid.coordInstance.freezeColumnCount - 1;
    this.columnFreezeState = { sourceIndex: last, targetIndex: last, isFreezing: true };
  }

  onColumnFreezeMove({ x, columnIndex }: MouseState) {
    if (!this.columnFreezeState.isFreezing) return;
    const { coordInstance, scrollState } = this.grid;
    const { columnCount } = coordInstance;
    const column = columnIndex === BEHIND_COLUMNS ? columnCount - 1 : Math.max(0, columnIndex);
    const left = coordInstance.getColumnRelativeOffset(column, scrollState.scrollLeft);
    // In the left half of column 3 the target is 2, which freezes three columns; in the right half
    // it is 3, which freezes four.
    const isLeftHalf = x < left + coordInstance.getColumnWidth(column) / 2;
    const target = isLeftHalf ? column - 1 : column;
    this.columnFreezeState = {
      ...this.columnFreezeState,
      targetIndex: Math.min(Math.max(target, 0), columnCount - 1),
    };
  }

  onColumnFreezeEnd(freeze: (count: number) => void) {
    const { isFreezing, targetIndex } = this.columnFreezeState;
    if (!isFreezing) return;
    // The state is at rest before the callback runs, so whatever that reads or paints sees no
    // freezing under way.
    this.columnFreezeState = NO_FREEZING;
    freeze(Math.max(0, targetIndex + 1));
  }
}
