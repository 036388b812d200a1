/*
 * Lays marks over the cells of the grid: frames for collaborators, search, selection and active
 * cell, and the signs of a hovered row. Each painter reads its state from `brush.frame`, turns a
 * column and data row into a box, and paints nothing when there is no box. Frames go through
 * `paintFrame`, which has a clip of its own, while names, content and signs go through `inBody`.
 * Nothing is kept between calls, but their order shows: the active cell fills its ground and so
 * hides marks painted there earlier.
 */
import { collaboratorColour } from "../cells/colours.ts";
import { fontsOf } from "../cells/renderer.ts";
import { clipTo, paintBox } from "../cells/shapes.ts";
import { clipText, paintClippedText } from "../cells/text.ts";
import { type Brush, cellBox, type FrameColumn, type FramePart, inBody, onPixels, partOf } from "./brush.ts";
import { HOVER_REGION_KINDS } from "./frame.ts";
import { paintCellContent, treeIndent } from "./paintBody.ts";
import { activeCellBox, commentCountFor, detailIconPosition } from "./places.ts";
import { ROW_HEIGHT, SMALL_ICON } from "./sizes.ts";
import type { ActiveCellBound, Box } from "./types.ts";

/** What lies over single cells: where people are, and where the search stands. */

/**
 * The part of a cell for its content, without the room that the titles of records leave where these hang below others.
 */
function contentBox(brush: Brush, column: number, real: number): Box | null {
  const box = cellBox(brush, column, real);
  const indent = column === 0 ? treeIndent(brush.frame.getRowTreeData?.(real)) : 0;
  return box && { ...box, x: box.x + indent, width: box.width - indent };
}

/** A frame in the person's colour; their name covers no text. */
export function paintCollaboratorCursors(brush: Brush): void {
  const { ctx, frame } = brush;
  const { theme, columns, rows } = frame;
  const marked = new Set<string>();
  // who writes is more telling than who looks
  const collaborators = frame.collaborators.toSorted((a, b) => Number(b.isEditing) - Number(a.isEditing));
  for (const { cellId, color: chosen, name } of collaborators) {
    const index = columns.findIndex(({ id }) => cellId.endsWith(`-${id}`));
    // Cutting by the length of the column's id keeps hyphens within the record's id: "a-b-f1" with
    // column "f1" gives "a-b". An unknown column or record ends without a box and is skipped.
    const real = index < 0 ? undefined : rows.indexOf(cellId.slice(0, -columns[index]!.id.length - 1));
    const box = real === undefined ? null : contentBox(brush, index, real);
    if (!box || marked.has(cellId)) continue;
    marked.add(cellId);
    const color = collaboratorColour(chosen, theme.themeKey);
    paintFrame(brush, partOf(brush, index), box, color);
    inBody(brush, partOf(brush, index), () => {
      if (!name.trim()) return;
      const font = fontsOf(theme).face;
      // The name is cut to leave 4 pixels free on either side: 30 pixels of text make a label 38
      // wide, set into the lower right corner.
      const width = (clipText(font, name, box.width - 8).lines[0]?.width ?? 0) + 8;
      const label = { x: box.x + box.width - width, y: box.y + box.height - 14, width, height: 14 };
      paintBox(ctx, label, { fill: color, radius: [4, 0, 0, 0] });
      paintClippedText(ctx, {
        font,
        text: name,
        x: label.x + 4,
        y: label.y,
        maxWidth: width - 8,
        lineHeight: 14,
        fill: "#ffffff",
      });
    });
  }
}

/** Paints a frame around a cell, on the lines around it, also on that of the header. */
function paintFrame(brush: Brush, part: FramePart, cell: Box, stroke: string, lineWidth = 2): void {
  const { ctx, frame, line } = brush;
  const { rowInitSize: top, containerHeight } = frame.coordInstance;
  // The clip below reaches one line into the header and past the part's left edge, so a cell
  // scrolled wholly behind them could still leave a stroke there.
  if (cell.y + cell.height <= top || cell.x + cell.width <= part.left) return;
  const [x, y] = [part.left - line, top - line];
  clipTo(ctx, { x, y, width: part.right - x, height: containerHeight - y }, () => {
    const box = { x: cell.x - line, y: cell.y - line, width: cell.width + line, height: cell.height + line };
    paintBox(ctx, box, { stroke, lineWidth });
  });
}

export function paintSearchCursor(brush: Brush): void {
  const { frame } = brush;
  // Without a search cursor both are -1, a place for which `cellBox` has to answer null, or a
  // frame would appear.
  const [column, row] = frame.searchCursor ?? [-1, -1];
  const box = contentBox(brush, column, row);
  if (box) paintFrame(brush, partOf(brush, column), box, frame.theme.iconFgHighlight);
}

/** Paints the frame around several cells at once. */
export function paintSelectionFrame(brush: Brush): void {
  const { frame, line } = brush;
  const { selection, theme, coordInstance, scrollState } = frame;
  const [from, to] = selection.ranges;
  if (selection.type !== "Cells" || !from || !to || (from[0] === to[0] && from[1] === to[1])) return;
  // Only the vertical extent is used, so column 0 serves for any selection. The ranges start where
  // the selection began, hence the smaller and greater row are sought.
  const first = cellBox(brush, 0, Math.min(from[1], to[1]));
  const last = cellBox(brush, 0, Math.max(from[1], to[1]));
  if (!first || !last) return;
  for (const part of brush.parts) {
    // as if all its columns moved like this part's own; the rest is cut off
    const moved = part.isFrozen ? 0 : scrollState.scrollLeft;
    const left = brush.snap(coordInstance.getColumnOffset(Math.min(from[0], to[0])) - moved);
    // Ends are included, so the right edge is where the next column begins. With offsets 300 to
    // 500 and 100 scrolled, the frozen part frames 300 to 500 and the scrolling one 200 to 400,
    // each clipped to itself.
    const right = brush.snap(coordInstance.getColumnOffset(Math.max(from[0], to[0]) + 1) - moved);
    const box = { x: left, y: first.y, width: right - left, height: last.y + last.height - first.y };
    paintFrame(brush, part, box, theme.cellLineColorActived, line);
  }
}

/** Grown to its content; what is longer still scrolls within it. The editor covers it. */
export function paintActiveCell(brush: Brush): void {
  const { ctx, frame } = brush;
  const { activeCellBound: bound, theme, isEditing, columns } = frame;
  if (isEditing || !bound) return;
  const { columnIndex, rowIndex: real } = bound;
  const place = activeCellBox(frame);
  const column = columns[columnIndex];
  if (!place || !column || frame.rows.idAt(real) === undefined) return;
  const box = onPixels(brush, place);
  const part = partOf(brush, columnIndex);
  const shown: FrameColumn = {
    index: columnIndex,
    column,
    theme: column.customTheme ? { ...theme, ...column.customTheme } : theme,
    x: box.x,
    width: box.width,
  };
  const indent = columnIndex === 0 ? treeIndent(frame.getRowTreeData?.(real)) : 0;
  const inner = { ...box, x: box.x + indent, width: box.width - indent };

  inBody(brush, part, () => {
    // The grown box can lie over neighbouring rows, whose content has to be covered first.
    paintBox(ctx, inner, { fill: shown.theme.cellBg });
    const cell = frame.getCellContent([columnIndex, real]);
    const { contentScrollTop, scrollBarHeight, scrollBarScrollTop } = activeCellScrollMetrics(bound);
    clipTo(ctx, inner, () => {
      // Moved within the clip's callback only, so that the thumb below keeps its place while the
      // text scrolls.
      ctx.translate(0, -contentScrollTop);
      paintCellContent(brush, shown, { cell, real, box, isActive: true });
    });
    if (bound.scrollEnable) {
      const thumb = {
        x: box.x + box.width - 8,
        y: box.y + 3 + scrollBarScrollTop,
        width: 4,
        height: scrollBarHeight,
      };
      paintBox(ctx, thumb, { fill: theme.scrollBarBg, radius: 2 });
    }
  });
  paintFrame(brush, part, inner, theme.cellLineColorActived);
}

/**
 * Works out thumb and text shift together, so that they reach their ends at once. Height 200 of
 * 400, scrolled by 100: the track is 194, the thumb 97 and its top 48.5. Where nothing is hidden
 * all are 0, which also avoids dividing by zero.
 */
function activeCellScrollMetrics({ height, totalHeight, scrollTop, scrollEnable }: ActiveCellBound) {
  // Leaves 3 pixels free above and below the thumb.
  const track = height - 6;
  const hidden = totalHeight - height;
  if (!scrollEnable || hidden <= 0) return { scrollBarHeight: 0, scrollBarScrollTop: 0, contentScrollTop: 0 };
  // At least 16 pixels, so that long texts keep a visible thumb, but never longer than the track.
  const scrollBarHeight = Math.min(track, Math.max(16, (track * height) / totalHeight));
  const contentScrollTop = Math.min(hidden, Math.max(0, scrollTop));
  return {
    scrollBarHeight,
    scrollBarScrollTop: (contentScrollTop / hidden) * (track - scrollBarHeight),
    contentScrollTop,
  };
}

/** Paints signs in the first column of the row under the pointer: open the record, add one below it. */
export function paintRowHoverIcons(brush: Brush): void {
  const { ctx, frame } = brush;
  const { mouseState, theme, getLinearRow, columns, commentCountMap, spriteManager } = frame;
  if (mouseState.isOutOfBounds || !HOVER_REGION_KINDS.has(mouseState.type) || frame.isInteracting) return;
  const row = mouseState.rowIndex < 0 ? undefined : getLinearRow(mouseState.rowIndex);
  const column = columns[0];
  // Group and append lines carry a `realIndex` too, but it belongs to a data row beside them, so
  // only the kind "Row" counts.
  const box = row?.kind === "Row" && column ? cellBox(brush, 0, row.realIndex) : null;
  if (!row || !column || !box || frame.rows.idAt(row.realIndex) === undefined) return;
  if (isUnderActiveCell(brush, row.realIndex, box)) return;
  // Comments move the signs left to make room for the badge: in a cell ending at 300, "Detail"
  // starts at 240 instead of 276.
  const hasComments = commentCountFor(frame.getCellContent([0, row.realIndex]), column, commentCountMap) > 0;
  const { x, y } = detailIconPosition(box, hasComments);
  const icon = (sprite: string, left: number) => {
    const ground = { x: left - 2, y: y - 1, width: SMALL_ICON + 4, height: SMALL_ICON + 2 };
    // The hover colour can be translucent, so an opaque ground goes under it to hide the cell's
    // text.
    paintBox(ctx, ground, { fill: theme.cellBg });
    paintBox(ctx, ground, { fill: theme.cellBgHovered });
    spriteManager.drawSprite(ctx, {
      sprite,
      x: left + 1,
      y: y + 1,
      size: SMALL_ICON - 2,
      color: theme.iconFgCommon,
    });
  };
  inBody(brush, partOf(brush, 0), () => {
    icon("Detail", x);
    // Twenty pixels to the left, the width of one ground, so the two grounds meet without a gap.
    if (frame.onInsertSubRecord && frame.getRowTreeData?.(row.realIndex)) icon("Add", x - SMALL_ICON - 4);
  });
}

/** Whether a place lies under the editor, or under a cell grown over the rows around it. */
function isUnderActiveCell({ frame }: Brush, real: number, { y }: Box): boolean {
  const { activeCellBound: bound, isEditing } = frame;
  // The signs stand in the first column, so an active cell elsewhere is no obstacle.
  const active = bound?.columnIndex === 0 ? activeCellBox(frame) : undefined;
  if (!bound || !active) return false;
  // In the active cell's own row the signs stay until the editor opens.
  if (bound.rowIndex === real) return isEditing;
  // One pixel of overlap at the top is let pass. With the active cell from 100 to 196, a row at 68
  // keeps its signs and one at 132 loses them.
  return y + ROW_HEIGHT > active.y + 1 && y < active.y + active.height;
}
