/*
 * Draws the body of the grid on the canvas: data rows, group rows, the line that adds a row, the
 * rules between them and the marks on prefilled rows. `paintBodyLayer` finds the rows in sight
 * once, then goes through the brush's parts and paints each inside `inBody`. Order is stacking
 * order here: grounds come first, contents over them, lines over both, and the prefill marks last.
 * Sizes and state are read from the frame and nothing is written back to it. Groups, the append
 * line and row headers split their work by part, so that signs go with the frozen part and texts
 * with the part that holds column 0.
 */
import { type CellPlace, fontsOf } from "../cells/renderer.ts";
import { rendererForKind } from "../cells/renderers.ts";
import { paintBox, paintCheckbox } from "../cells/shapes.ts";
import { clipText, paintClippedText } from "../cells/text.ts";
import { clampCellText } from "../cells/valueCells.ts";
import { type Brush, type FrameColumn, type FramePart, inBody, type RowPlace, rowsInSight } from "./brush.ts";
import { type GridFrameInputs, HOVER_REGION_KINDS } from "./frame.ts";
import { commentBadgeRect, commentCountFor, rowControlBox } from "./places.ts";
import { CELL_PADDING, HEADER_PADDING, ROW_HEIGHT, TEXT_TOP, TREE_INDENT } from "./sizes.ts";
import type {
  Box,
  CanvasTheme,
  GridCell,
  LinearRow,
  RowControl,
  RowTreeData,
  SelectionValue,
} from "./types.ts";

/** Rows, groups and the lines that add a row. Column by column: what follows each other is alike, and paints fastest. */
export function paintBodyLayer(brush: Brush): void {
  const rows = rowsInSight(brush);
  // Hover and load state are the same for each column, so they are worked out once per row and not
  // again for each cell.
  const dataRows = rows.flatMap(({ row, ...place }) =>
    row.kind === "Row" ? [dataRow(brush, row, place)] : [],
  );
  for (const part of brush.parts) {
    inBody(brush, part, () => {
      for (const { row, ...place } of rows) {
        if (row.kind === "Group") paintGroupRow(brush, part, row, place);
        else if (row.kind === "Append") paintAppendRow(brush, part, place);
      }
      // Row headers start at x 0, to the left of the columns, so they belong to the frozen part
      // alone.
      if (part.isFrozen) for (const row of dataRows) paintRowHeaderCell(brush, row);
      for (const column of part.columns) for (const row of dataRows) paintCell(brush, column, row);
      // Cell grounds fill their whole box, edges included, so lines painted any earlier would be
      // covered.
      paintLines(brush, part, rows);
    });
  }
  // These marks run across all columns, so they wait until each part has its cells and lines.
  paintPrefillMarkers(brush, rows);
}

// ---- Data rows

interface DataRow extends RowPlace {
  /**
   * The index of the record, used for its content, the selection and the tree. `index` from
   * `RowPlace` is a different count, in which group rows have a place too.
   */
  real: number;
  /**
   * The number for the row header, unless the row's tree data gives another or none.
   */
  displayIndex: number;
  isHovered: boolean;
  /** Whether the row's record has arrived. */
  isLoaded: boolean;
}

/**
 * Compares the pointer with `place.index`, since `mouseState.rowIndex` is a position among all
 * lines, groups included; comparing it with `realIndex` would light up the wrong row below a
 * group. No row is hovered while a selection is being drawn.
 */
function dataRow({ frame }: Brush, row: Extract<LinearRow, { kind: "Row" }>, place: RowPlace): DataRow {
  const { mouseState } = frame;
  return {
    ...place,
    real: row.realIndex,
    displayIndex: row.displayIndex,
    isHovered:
      !mouseState.isOutOfBounds &&
      !frame.isSelecting &&
      mouseState.rowIndex === place.index &&
      HOVER_REGION_KINDS.has(mouseState.type),
    isLoaded: frame.rows.idAt(row.realIndex) !== undefined,
  };
}

/**
 * Stacks the fills from the bottom up: the column's own ground, then selection or hover, then the
 * search mark, then the content.
 */
function paintCell(
  brush: Brush,
  column: FrameColumn,
  { y, height, real, isHovered, isLoaded }: DataRow,
): void {
  const { frame, ctx } = brush;
  const { selection, activeCell, searchCursor, searchHits } = frame;
  const { theme, index, x, width } = column;
  const box = { x, y, width, height };
  const isActive = activeCell?.[0] === index && activeCell[1] === real;
  // Only a column whose theme departs from the grid's needs a ground of its own here.
  if (theme.cellBg !== frame.theme.cellBg) paintBox(ctx, box, { fill: theme.cellBg });
  // Selection wins over hover, and the active cell gets neither.
  if (!isActive && isSelected(selection, index, real)) paintBox(ctx, box, { fill: theme.cellBgSelected });
  else if (isHovered && !isActive) paintBox(ctx, box, { fill: theme.cellBgHovered });
  // Leaves before `getCellContent`, so content is never asked for while the record is missing.
  if (!isLoaded) {
    paintWaiting(brush, column, box);
    return;
  }
  const cell = frame.getCellContent([index, real]);
  // The hit at which the search stands is known by its position, the other hits by cell id. It is
  // tested first, so a cell that is both gets the cursor's colour.
  const isFound = searchCursor?.[0] === index && searchCursor[1] === real;
  if (isFound) paintBox(ctx, box, { fill: theme.searchCursorBg });
  else if (cell.id && searchHits.has(cell.id)) paintBox(ctx, box, { fill: theme.searchTargetIndexBg });
  // The active cell is painted as an ordinary one in this pass too.
  paintCellContent(brush, column, { cell, real, box, isActive: false });
}

/** Paints a record that is on its way: a quiet bar in each cell. */
function paintWaiting({ ctx }: Brush, { theme }: FrameColumn, { x, y, width }: Box): void {
  // Centred in `ROW_HEIGHT` and not in the row's height, so in taller rows the bar stays level
  // with the first line of text. It takes 60% of the width between the paddings: 120 of 200.
  const bar = {
    x: x + CELL_PADDING,
    y: y + (ROW_HEIGHT - 8) / 2,
    width: (width - 2 * CELL_PADDING) * 0.6,
    height: 8,
  };
  paintBox(ctx, bar, { fill: theme.cellBgLoading, radius: 4 });
}

/**
 * Tells whether a cell lies in the selection. "Cells" holds two opposite corners in any order: [3,
 * 5] and [1, 2] cover columns 1 to 3 and rows 2 to 5. The other types hold pairs of start and end,
 * both included, with the start not above the end.
 */
function isSelected({ type, ranges }: SelectionValue, column: number, row: number): boolean {
  if (type === "None") return false;
  if (type === "Cells") {
    // A "Cells" selection must bring both corners; with fewer, this line throws.
    const [[c1, r1], [c2, r2]] = ranges as [readonly [number, number], readonly [number, number]];
    // A single cell doesn't count as selected, so it gets no selection ground.
    const isAlone = c1 === c2 && r1 === r2;
    return (
      !isAlone &&
      column >= Math.min(c1, c2) &&
      column <= Math.max(c1, c2) &&
      row >= Math.min(r1, r2) &&
      row <= Math.max(r1, r2)
    );
  }
  // Just one axis counts here, which is why the row header can pass -1 as its column.
  const at = type === "Rows" ? row : column;
  return ranges.some(([start, end]) => start <= at && at <= end);
}

/**
 * Shows either the row's controls or its number, never both. The controls come when the row is
 * checked or hovered, or when numbers are turned off.
 */
function paintRowHeaderCell(brush: Brush, { y, height, real, displayIndex, isHovered }: DataRow): void {
  const { ctx, frame } = brush;
  const { theme, rowControls, spriteManager, coordInstance, selection } = frame;
  const width = coordInstance.columnInitSize;
  // Only a selection of whole rows ticks the box; a range of cells across the row doesn't.
  const isChecked = selection.type === "Rows" && isSelected(selection, -1, real);
  const fill = isChecked ? theme.cellBgSelected : isHovered ? theme.cellBgHovered : undefined;
  paintBox(ctx, { x: 0, y, width, height }, { fill });

  if (isChecked || isHovered || !frame.rowIndexVisible) {
    for (const [index, control] of rowControls.entries()) {
      const { x, y: top, width: size } = rowControlBox(width, rowControls.length, index, y);
      if (control.type === "Checkbox") paintTick(ctx, { x, y: top, size }, theme, isChecked);
      else {
        const sprite = control.icon ?? ROW_CONTROL_ICONS[control.type];
        spriteManager.drawSprite(ctx, { sprite, x, y: top, size, color: theme.iconFgCommon });
      }
    }
    return;
  }
  // A row without tree data shows its display index. At depth 0 the tree's own root number comes
  // first, and deeper rows show none.
  const tree = frame.getRowTreeData?.(real);
  const number = tree
    ? tree.treeDepth === 0
      ? (tree.rootDisplayIndex ?? displayIndex)
      : undefined
    : displayIndex;
  // Compares with undefined so that a number 0 would still be painted.
  if (number === undefined) return;
  paintClippedText(ctx, {
    font: fontsOf(theme).small,
    text: String(number),
    x: 0,
    y: y + TEXT_TOP,
    maxWidth: width,
    textAlign: "center",
    fill: theme.rowHeaderTextColor,
  });
}

/**
 * Used when a control brings no icon. "Checkbox" is listed because the type asks for each kind,
 * but `paintRowHeaderCell` draws that one with `paintTick`.
 */
const ROW_CONTROL_ICONS: Readonly<Record<RowControl["type"], string>> = {
  Checkbox: "checkbox",
  Drag: "Drag",
  Expand: "Detail",
};

/**
 * Draws the selection box for a single row and also for the header's corner, so a change here
 * shows in both.
 */
export function paintTick(
  ctx: CanvasRenderingContext2D,
  place: { x: number; y: number; size: number },
  theme: CanvasTheme,
  isChecked: boolean,
): void {
  const stroke = isChecked ? theme.staticWhite : theme.rowHeaderTextColor;
  paintCheckbox(ctx, place, { fill: theme.iconBgSelected, stroke, isChecked });
}

// ---- Cells

interface CellToPaint {
  /**
   * What `paintCellContent` needs to know about one cell.
   */
  cell: GridCell;
  real: number;
  /**
   * The whole cell, before the tree's indent and the comments take their share.
   */
  box: Box;
  /**
   * Leaves out the tree's lines and sign, and lets a locked cell show its lock.
   */
  isActive: boolean;
}

/**
 * Paints what stands in a cell, with its place in a tree and its comments. Whatever it holds, the others are painted.
 */
export function paintCellContent(
  brush: Brush,
  column: FrameColumn,
  { cell, real, box, isActive }: CellToPaint,
): void {
  const { ctx, frame } = brush;
  const { theme, index } = column;
  // The tree stands in column 0 only; elsewhere the indent comes out as 0.
  const tree = index === 0 ? frame.getRowTreeData?.(real) : undefined;
  // An active cell loses the tree's signs but keeps the indent, so its content doesn't jump
  // sideways.
  if (tree && !isActive) paintTree(brush, tree, box);
  const indent = treeIndent(tree);
  const comments = commentCountFor(cell, column.column, frame.commentCountMap);
  // The content gives way on both sides. A cell 200 wide with comments and no tree leaves 200 - 44
  // = 156; in a narrow cell the width stops at 0 instead of going negative.
  const content = {
    x: box.x + indent,
    y: box.y,
    width: Math.max(0, box.width - indent - (comments > 0 ? COMMENT_ROOM : 0)),
    height: box.height,
  };
  const { mouseState, imageManager, spriteManager, getLinearRow } = frame;
  // The pointer's row is a position among all lines, so it is turned into a real index before it
  // is compared. Cells elsewhere get null as their hover position.
  const isUnderPointer =
    mouseState.columnIndex === index && getLinearRow(mouseState.rowIndex)?.realIndex === real;
  drawContent(cell, {
    ctx,
    ...content,
    theme,
    isActive,
    hoverCellPosition: isUnderPointer ? frame.hoverCellPosition : null,
    imageManager,
    spriteManager,
  });
  // Hidden wins over locked, and the lock appears on the active cell alone.
  const mark = cell.hidden ? "EyeOff" : cell.locked && isActive ? "Lock" : undefined;
  if (mark) {
    // Measured from the whole cell, not the narrowed content: 12 for the sign and 3 of gap make
    // the 15.
    const [x, y] = [box.x + box.width - 15, box.y + 3];
    spriteManager.drawSprite(ctx, { sprite: mark, x, y, size: 12, color: theme.iconFgCommon });
  }
  if (comments > 0) paintCommentBadge(brush, box, comments);
}

/** Draws what stands in a cell. What can't be read as its kind shows as text. */
function drawContent(cell: GridCell, place: CellPlace): void {
  // Finding the renderer is inside the try as well. An error that got out would end the loop in
  // `paintBodyLayer`, and the cells after this one would stay unpainted.
  try {
    rendererForKind(cell.type).draw(cell, place);
  } catch {
    const { ctx, theme, x, y, width } = place;
    paintClippedText(ctx, {
      font: fontsOf(theme).cell,
      text: clampCellText(cell.data),
      x: x + CELL_PADDING,
      y: y + TEXT_TOP,
      maxWidth: width - 2 * CELL_PADDING,
      fill: theme.cellTextColor,
    });
  }
}

/** The room that is kept free at the right of a cell with comments. */
const COMMENT_ROOM = 44;

/**
 * Depth 0 already gets one step, the room for the expand sign; depth 2 gets three. Without tree
 * data there is no indent.
 */
export const treeIndent = (tree: RowTreeData | undefined) => (tree ? (tree.treeDepth + 1) * TREE_INDENT : 0);

function paintTree({ ctx, frame, line }: Brush, tree: RowTreeData, { x, y, height }: Box): void {
  const { theme, spriteManager } = frame;
  ctx.fillStyle = theme.cellLineColor;
  // One dashed line for each level above the row, in the middle of that level's step. At depth 2
  // they stand at 0.5 and 1.5 steps, and the sign is centred at 2.5.
  for (let level = 0; level < tree.treeDepth; level++) {
    const left = x + level * TREE_INDENT + TREE_INDENT / 2;
    // Dashes of 2 with gaps of 2, counted from the row's top.
    for (let top = y; top < y + height; top += 4) ctx.fillRect(left, top, line, 2);
  }
  // A row without children keeps its lines but gets no sign.
  if (!tree.treeHasChildren) return;
  const size = 14;
  spriteManager.drawSprite(ctx, {
    sprite: tree.treeExpanded ? "Expand" : "Collapse",
    x: x + tree.treeDepth * TREE_INDENT + (TREE_INDENT - size) / 2,
    y: y + (ROW_HEIGHT - size) / 2,
    size,
    color: theme.iconFgCommon,
  });
}

function paintCommentBadge({ ctx, frame }: Brush, cell: Box, count: number): void {
  const { theme, spriteManager } = frame;
  const badge = commentBadgeRect(cell);
  // 99 is shown as it is, 100 and above as "99+".
  const text = count > 99 ? "99+" : String(count);
  const sign = 12;
  const font = fontsOf(theme).small;
  // The number is set from the right, so its measured width decides where the sign goes. With the
  // right edge at 200 and a number 14 wide, the sign starts at 200 - 14 - 3 - 12 = 171.
  const width = clipText(font, text, badge.width).lines[0]?.width ?? 0;
  const right = badge.x + badge.width;
  spriteManager.drawSprite(ctx, {
    sprite: "Comment",
    x: right - width - 3 - sign,
    y: badge.y + (badge.height - sign) / 2,
    size: sign,
    color: theme.commentCountBg,
  });
  paintClippedText(ctx, {
    font,
    text,
    x: badge.x,
    y: badge.y,
    maxWidth: badge.width,
    lineHeight: badge.height,
    textAlign: "right",
    fill: theme.commentCountTextColor,
  });
}

// ---- Groups

type GroupRow = Extract<LinearRow, { kind: "Group" }>;
const GROUP_INDENT = 16;

/**
 * Each part paints its share of the ground. The frozen part adds the expand sign, and the part
 * that begins with column 0 adds name and count, whether that part is frozen or scrolls.
 */
function paintGroupRow(brush: Brush, part: FramePart, group: GroupRow, place: RowPlace): void {
  const { ctx, frame } = brush;
  const { y, height } = place;
  const { theme, groupCollection, spriteManager, imageManager, coordInstance } = frame;
  // Colours are taken from the end of the list: with two levels, depth 0 gets the secondary and
  // depth 1 the primary ground. A depth past the list falls back to primary.
  const fill = groupColour(theme, group.depth, groupCollection?.groupColumns.length ?? 1);
  paintBox(ctx, { x: part.left, y, width: endOfColumns(brush) - part.left, height }, { fill });
  if (part.isFrozen) {
    const size = theme.iconSizeXS;
    spriteManager.drawSprite(ctx, {
      sprite: group.isCollapsed ? "Collapse" : "Expand",
      x: (coordInstance.columnInitSize - size) / 2 + group.depth * GROUP_INDENT,
      y: y + (height - size) / 2,
      size,
      color: theme.iconFgCommon,
    });
  }
  const first = part.columns[0]?.index === 0 ? part.columns[0] : undefined;
  // Without a group column for this depth there is no cell to ask for, so the row keeps just its
  // ground and sign.
  if (!first || !groupCollection?.groupColumns[group.depth]) return;

  const cell = groupCollection.getGroupCell(group.value, group.depth);
  const renderer = rendererForKind(cell.type);
  // Name and count sit in a strip of `ROW_HEIGHT`, centred in the row's height.
  const [x, top] = [first.x + group.depth * GROUP_INDENT, y + (height - ROW_HEIGHT) / 2];
  // A ready label comes before the number. An unknown count shows nothing, while 0 shows "0".
  const count = group.countLabel ?? (group.count === undefined ? "" : String(group.count));
  const { cell: font } = fontsOf(theme);
  const countWidth = clipText(font, count, MAX_COUNT_WIDTH).lines[0]?.width ?? 0;
  // The name gets what the rest leaves over. In a column 300 wide, at depth 1, with a count 20
  // wide and no statistic, 16 + 20 + 12 = 48 is taken and 252 remains.
  const taken = group.depth * GROUP_INDENT + countWidth + 2 * COUNT_GAP + statisticRoom(frame, group, place);
  const room = { ctx, theme, width: Math.max(0, first.width - taken), height: ROW_HEIGHT };
  drawContent(cell, {
    ...room,
    x,
    y: top,
    isActive: false,
    hoverCellPosition: null,
    imageManager,
    spriteManager,
  });
  // The count follows the end of the name, but never past the room the name was given. A renderer
  // that can't tell its width counts as 0.
  const end = Math.min(room.width, renderer.contentWidth?.(cell, room) ?? 0);
  paintClippedText(ctx, {
    font,
    text: count,
    x: x + end + COUNT_GAP,
    y: top + TEXT_TOP,
    maxWidth: MAX_COUNT_WIDTH,
    fill: theme.columnHeaderNameColor,
  });
}

/** The number of records stands behind the group's name. */
const MAX_COUNT_WIDTH = 60;
/**
 * Kept on both sides of the count.
 */
const COUNT_GAP = 6;

/** The room for the group's statistic of the first column, which stands at the end of the same cell. */
function statisticRoom(frame: GridFrameInputs, { id }: GroupRow, { index }: RowPlace): number {
  // Picks its text by the same rule as `paintSummaryCell` in the header's code: the figure, or
  // while hovered the label. Both must stay alike, or the room kept here won't fit what is painted
  // there.
  const { columnStatistics, columns, mouseState, texts, theme } = frame;
  const column = columns[0];
  if (!columnStatistics || !column) return 0;
  const { type, rowIndex, columnIndex } = mouseState;
  const isHovered = type === "GroupStatistic" && rowIndex === index && columnIndex === 0;
  const text =
    columnStatistics.groups?.[id]?.[column.id] ||
    (isHovered ? column.statisticLabel?.label || texts.summary : "");
  if (!text) return 0;
  return (clipText(fontsOf(theme).chip, text, column.width).lines[0]?.width ?? 0) + HEADER_PADDING;
}

/** The innermost groups always have the same ground. */
const groupColour = (theme: CanvasTheme, depth: number, levels: number) =>
  [theme.groupHeaderBgTertiary, theme.groupHeaderBgSecondary, theme.groupHeaderBgPrimary].slice(-levels)[
    depth
  ] ?? theme.groupHeaderBgPrimary;

// ---- Where rows are added

function paintAppendRow(brush: Brush, part: FramePart, { index, y, height }: RowPlace): void {
  // Splits its work as a group row does: ground in each part, sign in the frozen one, text beside
  // column 0.
  const { ctx, frame } = brush;
  const { theme, mouseState, spriteManager, coordInstance, texts } = frame;
  const isHovered = mouseState.type === "AppendRow" && mouseState.rowIndex === index;
  const box = { x: part.left, y, width: endOfColumns(brush) - part.left, height };
  paintBox(ctx, box, { fill: theme.appendRowBg });
  if (isHovered) paintBox(ctx, box, { fill: theme.appendRowBgHovered });
  if (part.isFrozen) {
    const size = theme.iconSizeXS;
    spriteManager.drawSprite(ctx, {
      sprite: "Add",
      x: (coordInstance.columnInitSize - size) / 2,
      y: y + (height - size) / 2,
      size,
      color: theme.columnHeaderNameColor,
    });
  }
  const first = part.columns[0]?.index === 0 ? part.columns[0] : undefined;
  if (!first) return;
  paintClippedText(ctx, {
    font: fontsOf(theme).cell,
    text: texts.addRow,
    x: first.x + CELL_PADDING,
    y: y + TEXT_TOP,
    maxWidth: first.width - 2 * CELL_PADDING,
    fill: theme.columnHeaderNameColor,
  });
}

// ---- Lines

const endOfColumns = ({ frame, snap }: Brush) =>
  Math.min(
    frame.coordInstance.containerWidth,
    snap(frame.coordInstance.totalWidth - frame.scrollState.scrollLeft),
  );

/** Groups have none upright, and neither have the numbers of the rows. */
function paintLines(brush: Brush, part: FramePart, rows: readonly (RowPlace & { row: LinearRow })[]): void {
  // Collects all lines in one path and fills it once, which is why they share a single colour.
  const { ctx, frame, line } = brush;
  const right = endOfColumns(brush);
  ctx.beginPath();
  for (const { row, y, height } of rows) {
    if (row.kind === "Append") continue;
    // Lies inside the row, along its lower edge, and so takes up no height of its own.
    ctx.rect(part.left, y + height - line, right - part.left, line);
    if (row.kind === "Group") continue;
    // Ends where the lower line begins.
    for (const { x, width } of part.columns) ctx.rect(x + width - line, y, line, height - line);
  }
  ctx.fillStyle = frame.theme.cellLineColor;
  ctx.fill();
}

/** Paints the marks above and below rows that aren't records yet. */
function paintPrefillMarkers(brush: Brush, rows: readonly (RowPlace & { row: LinearRow })[]): void {
  const { ctx, frame, parts } = brush;
  if (frame.prefillingRowIndexes.size === 0) return;
  const width = endOfColumns(brush);
  for (const part of parts) {
    inBody(brush, part, () => {
      for (const { row, y, height } of rows) {
        // Prefilled rows are listed by real index, so groups and the append line are passed over
        // first.
        if (row.kind !== "Row" || !frame.prefillingRowIndexes.has(row.realIndex)) continue;
        const fill = frame.theme.interactionLineColorHighlight;
        paintBox(ctx, { x: 0, y, width, height: 2 }, { fill });
        paintBox(ctx, { x: 0, y: y + height - 2, width, height: 2 }, { fill });
      }
    });
  }
}
