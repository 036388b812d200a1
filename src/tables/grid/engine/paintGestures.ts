/*
 * Draws what lies over the cells while something is dragged, filled, resized or frozen, and the
 * handles for it. Each function stands alone: it reads its gesture from the frame, returns early
 * if there is nothing to show, and paints a few boxes. Where a drag would land is asked of the
 * input code, with `dropIndexAt` and `rowDropTargetAt`, and isn't worked out here. Horizontal
 * places come from relative offsets and rows have `scrollTop` taken off, so the boxes move with
 * the scrolled content.
 */
import { clipTo, paintBox } from "../cells/shapes.ts";
import { dropIndexAt, rowDropTargetAt } from "../input/drag.ts";
import { type Brush, cellBox, partOf } from "./brush.ts";
import { reachedRow } from "./linearRows.ts";
import { activeCellBox } from "./places.ts";
import { FILL_HANDLE_SIZE, TREE_INDENT } from "./sizes.ts";

/** What a gesture would do if it ended now, and the handles where gestures begin. */

/** The rows over which the selection would be drawn out. */
export function paintFillPreview(brush: Brush): void {
  const { ctx, frame, line, snap } = brush;
  const { selection, mouseState, getLinearRow, coordInstance, scrollState, theme } = frame;
  const [from, to] = selection.ranges;
  if (!frame.isFilling || !frame.isFillEnabled || selection.type !== "Cells" || !from || !to) return;
  // The two corners can come in any order, depending on which way the selection was drawn.
  const [top, bottom] = [Math.min(from[1], to[1]), Math.max(from[1], to[1])];
  const pointer = reachedRow(getLinearRow(mouseState.rowIndex), top);
  if (pointer === undefined) return;
  // While the pointer is still within the selected rows there is nothing to add.
  if (pointer >= top && pointer <= bottom) return;
  // Takes only the rows outside the selection. With rows 2 to 4 selected, a pointer at 7 gives 5
  // to 7, and a pointer at 0 gives 0 to 1.
  const first = cellBox(brush, 0, pointer > bottom ? bottom + 1 : pointer);
  const last = cellBox(brush, 0, pointer > bottom ? pointer : top - 1);
  if (!first || !last) return;
  const columnAt = (column: number) => coordInstance.getColumnRelativeOffset(column, scrollState.scrollLeft);
  const lastColumn = Math.max(from[0], to[0]);
  // Both edges are snapped and the width is their difference, so the right edge is snapped as
  // well.
  const left = snap(columnAt(Math.min(from[0], to[0])));
  const right = snap(columnAt(lastColumn) + coordInstance.getColumnWidth(lastColumn));
  // Reaches from the top of the first row to the bottom of the last, with whatever lies between
  // them, group rows included.
  const box = { x: left, y: first.y, width: right - left, height: last.y + last.height - first.y };
  paintBox(ctx, box, { stroke: theme.interactionLineColorHighlight, lineWidth: line });
}

/**
 * Puts the handle on the lower right corner of the selection. It stays away while a cell is edited
 * or a selection is still being drawn.
 */
export function paintFillHandle(brush: Brush): void {
  const { ctx, frame } = brush;
  const { selection, activeCellBound: bound, coordInstance, theme } = frame;
  const [from, to] = selection.ranges;
  if (!frame.isFillEnabled || frame.isEditing || frame.isSelecting) return;
  if (selection.type !== "Cells" || !from || !to) return;
  const [column, real] = [Math.max(from[0], to[0]), Math.max(from[1], to[1])];
  const isAlone = from[0] === to[0] && from[1] === to[1];
  // The active cell can have a box of its own, so when it alone is selected the handle goes to the
  // corner of that box.
  const isGrown = isAlone && bound?.columnIndex === column && bound.rowIndex === real;
  const cell = isGrown ? activeCellBox(frame) : cellBox(brush, column, real);
  if (!cell) return;
  const handle = {
    x: cell.x + cell.width - FILL_HANDLE_SIZE / 2 - 0.5,
    y: cell.y + cell.height - FILL_HANDLE_SIZE / 2 - 0.5,
    width: FILL_HANDLE_SIZE,
    height: FILL_HANDLE_SIZE,
  };
  // half of it lies over the next column, also over one that scrolls
  const { left } = partOf(brush, column);
  const { rowInitSize: y, containerHeight, containerWidth } = coordInstance;
  clipTo(ctx, { x: left, y, width: containerWidth - left, height: containerHeight - y }, () => {
    // The outline in the ground colour comes second and sets the handle off from the cells around
    // it.
    paintBox(ctx, handle, { fill: theme.cellLineColorActived });
    paintBox(ctx, handle, { stroke: theme.cellBg });
  });
}

/**
 * A resize under way wins over a merely hovered edge, so the grip stays with its column when the
 * pointer moves over others. -1 stands for no column.
 */
export function paintColumnResizeGrip({ ctx, frame }: Brush): void {
  const { columnResizeState, hoveredColumnResizeIndex, coordInstance, scrollState, theme } = frame;
  const hovered = frame.isColumnResizable ? hoveredColumnResizeIndex : -1;
  const column = columnResizeState.columnIndex > -1 ? columnResizeState.columnIndex : hovered;
  if (column < 0) return;
  const right =
    coordInstance.getColumnRelativeOffset(column, scrollState.scrollLeft) +
    coordInstance.getColumnWidth(column);
  // Lies 2 before the column's edge and 1 behind it, with 6 left free above and below.
  const grip = { x: right - 2, y: 6, width: 3, height: coordInstance.rowInitSize - 12 };
  paintBox(ctx, grip, { fill: theme.columnResizeHandlerBg, radius: 1.5 });
}

export function paintColumnDragIndicator({ ctx, frame }: Brush): void {
  const { dragState, mouseState, coordInstance, scrollState, theme } = frame;
  const column = dragState.ranges[0]?.[0];
  if (!dragState.isDragging || dragState.type !== "Columns" || column === undefined) return;
  const height = coordInstance.containerHeight;
  // The offset keeps the column where it was gripped: with the pointer at 200 and a delta of 30,
  // it is drawn from 170. The width is that of the first dragged column.
  const moved = {
    x: mouseState.x - dragState.delta,
    y: 0,
    width: coordInstance.getColumnWidth(column),
    height,
  };
  paintBox(ctx, moved, { fill: theme.columnDraggingPlaceholderBg });
  const target = dropIndexAt(frame, mouseState, "Columns");
  // The target's left edge is the gap where the columns would go in, and the line of 2 is centred
  // on it.
  const x = coordInstance.getColumnRelativeOffset(target, scrollState.scrollLeft) - 1;
  paintBox(ctx, { x, y: 0, width: 2, height }, { fill: theme.interactionLineColorHighlight });
}

/**
 * Draws the dragged row and then its target: a frame around a record that would take it in, or
 * else a line between two rows.
 */
export function paintRowDragIndicator({ ctx, frame }: Brush): void {
  const { dragState, mouseState, coordInstance, scrollState, theme, getLinearRow } = frame;
  const dragged = dragState.ranges[0]?.[0];
  if (!dragState.isDragging || dragState.type !== "Rows" || dragged === undefined) return;
  const width = coordInstance.containerWidth;
  const fill = theme.interactionLineColorHighlight;
  const moved = {
    x: 0,
    y: mouseState.y - dragState.delta,
    width,
    height: coordInstance.getRowHeight(dragged),
  };
  paintBox(ctx, moved, { fill: theme.columnDraggingPlaceholderBg });

  const { dropIndex, mode, targetIndex } = rowDropTargetAt(frame, mouseState);
  const target = getLinearRow(targetIndex);
  const tree = target?.kind === "Row" ? frame.getRowTreeData?.(target.realIndex) : undefined;
  // Dropping inside needs a data row that has tree data; otherwise the line below is drawn.
  if (mode === "inside" && tree) {
    const y = coordInstance.getRowOffset(targetIndex) - scrollState.scrollTop;
    const box = { x: 0, y, width, height: coordInstance.getRowHeight(targetIndex) };
    paintBox(ctx, box, { fill, radius: 4, opacity: 0.12 });
    paintBox(ctx, box, { stroke: fill, radius: 4 });
    return;
  }
  const y = coordInstance.getRowOffset(dropIndex) - scrollState.scrollTop;
  // beside others below the same record it begins at that record's line
  const x =
    tree && tree.treeDepth > 0
      ? coordInstance.getColumnRelativeOffset(0, scrollState.scrollLeft) +
        (tree.treeDepth - 0.5) * TREE_INDENT
      : 0;
  // At depth 2 the line starts 1.5 steps into column 0, just where `paintTree` draws the dashed
  // line of level 1. Without a parent it starts at 0.
  paintBox(ctx, { x, y: y - 1, width: width - x, height: 2 }, { fill });
  // A dot of 5 centred on the line's start marks the level; a line from the very edge has none.
  if (x > 0) paintBox(ctx, { x: x - 2.5, y: y - 2.5, width: 5, height: 5 }, { fill, radius: 2.5 });
}

/** Paints the edge of the frozen columns, and where it would go. */
export function paintColumnFreezeGrip({ ctx, frame }: Brush): void {
  const { columnFreezeState, mouseState, coordInstance, scrollState, theme } = frame;
  const { isFreezing, targetIndex } = columnFreezeState;
  if (!isFreezing && mouseState.type !== "ColumnFreezeHandler") return;
  const fill = theme.interactionLineColorHighlight;
  const height = coordInstance.containerHeight;
  // During the gesture the grip follows the pointer; before it, the grip rests on the present
  // edge.
  const x = isFreezing ? mouseState.x : coordInstance.freezeRegionWidth;
  if (isFreezing) {
    // `targetIndex` is the last column that would be frozen, so the edge lies where the next one
    // begins. -1 gives the start of column 0.
    const target = coordInstance.getColumnRelativeOffset(targetIndex + 1, scrollState.scrollLeft);
    paintBox(ctx, { x: target - 1, y: 0, width: 2, height }, { fill });
  }
  paintBox(ctx, { x: x - 4, y: mouseState.y - 16, width: 8, height: 32 }, { fill, radius: 4 });
  paintBox(ctx, { x: x - 1, y: 0, width: 2, height }, { fill });
}
