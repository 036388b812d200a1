/*
 * Paints the bands above and below the rows: column names with the corner box and the sign that
 * adds a column, the shadow beside the frozen columns, and the summary bar. The bar also writes
 * each group's figures into that group's row, so it has to come after the body, whose group
 * grounds would cover them. Group figures and totals go through the same `paintSummaryCell`.
 * `isNameCut` measures with the same `nameRoom` as the painted header, so both agree on when a
 * name is too long.
 */
import { fontsOf } from "../cells/renderer.ts";
import { clipTo, paintBox } from "../cells/shapes.ts";
import { clipText, paintClippedText, paintWrappedText } from "../cells/text.ts";
import type { Brush, FrameColumn } from "./brush.ts";
import { paintTick } from "./paintBody.ts";
import { APPEND_COLUMN_WIDTH, HEADER_MENU_GAP, HEADER_PADDING, SMALL_ICON } from "./sizes.ts";
import type { CanvasColumn, GridProps, HitRegionKind } from "./types.ts";

/** The names of the columns, the box that selects all rows, and where a column is added. */
export function paintColumnHeaderBand(brush: Brush): void {
  const { ctx, frame, line } = brush;
  const { theme, coordInstance } = frame;
  const { containerWidth: width, rowInitSize: height } = coordInstance;
  paintBox(ctx, { x: 0, y: 0, width, height }, { fill: theme.columnHeaderBg });
  for (const part of brush.parts) {
    // Keeps each part to its own strip, so that scrolled columns can't paint over the frozen ones.
    clipTo(ctx, { x: part.left, y: 0, width: part.right - part.left, height }, () => {
      for (const column of part.columns) paintColumnHeaderCell(brush, column, height);
      // The corner lies left of the columns and stays put, while the sign that adds a column
      // scrolls with the last one.
      if (part.isFrozen) paintCornerCell(brush);
      else paintAppendColumn(brush);
    });
  }
  // Comes last, since the grounds of the header cells reach down to the band's edge.
  paintBox(ctx, { x: 0, y: height - line, width, height: line }, { fill: theme.cellLineColor });
}

function paintColumnHeaderCell(
  brush: Brush,
  { column, index, theme, x, width }: FrameColumn,
  height: number,
): void {
  const { ctx, frame, line } = brush;
  const { selection, mouseState, spriteManager } = frame;
  const isSelected =
    selection.type === "Columns" && selection.ranges.some(([start, end]) => start <= index && index <= end);
  // No header lights up while a gesture is under way.
  const isHovered =
    !frame.isInteracting && mouseState.columnIndex === index && HEADER_REGIONS.has(mouseState.type);
  const fill = isSelected
    ? theme.columnHeaderBgSelected
    : isHovered
      ? theme.columnHeaderBgHovered
      : undefined;
  paintBox(ctx, { x, y: 0, width, height }, { fill });
  paintBox(ctx, { x: x + width - line, y: 0, width: line, height }, { fill: theme.cellLineColor });

  const icon = (sprite: string, left: number) =>
    spriteManager.drawSprite(ctx, {
      sprite,
      x: left,
      y: (height - SMALL_ICON) / 2,
      size: SMALL_ICON,
      color: theme.iconFgCommon,
    });
  icon(column.icon, x + HEADER_PADDING);
  // Kept free whether or not the header is hovered, so that the description's sign has a fixed
  // place.
  const menuRoom = menuRoomOf(column, frame.isColumnHeaderMenuVisible);
  if (menuRoom > 0 && isHovered) icon("Expand", x + width - menuRoom);
  // it doesn't move when the menu's sign appears
  if (column.description) icon("Description", x + width - menuRoom - SIGN_ROOM);
  paintWrappedText(ctx, {
    font: fontsOf(theme).header,
    text: column.name,
    x: x + NAME_LEFT,
    y: 0,
    maxWidth: nameRoom(column, width, menuRoom, isHovered),
    maxLines: 1,
    lineHeight: height,
    fill: theme.columnHeaderNameColor,
  });
}

/**
 * The padding, the column's icon and a gap of 6 come before the name.
 */
const NAME_LEFT = HEADER_PADDING + SMALL_ICON + 6;
/** How much room a sign takes at the header's end. */
const SIGN_ROOM = HEADER_MENU_GAP / 2 + SMALL_ICON;

/** The room for a column's name, up to the signs at the header's end. */
function nameRoom(
  { description }: CanvasColumn,
  width: number,
  menuRoom: number,
  isHovered: boolean,
): number {
  // With a description, the name always leaves room for both signs. Without one, it gives up the
  // menu's room only while hovered, so a long name gets shorter under the pointer.
  const signs = description ? menuRoom + SIGN_ROOM : isHovered ? menuRoom : 0;
  // Leaves 4 free before the signs, and stops at 0 in a column too narrow for any name.
  return Math.max(0, width - signs - NAME_LEFT - 4);
}

/**
 * 0 also means that there is no menu sign to paint.
 */
const menuRoomOf = ({ hasMenu }: CanvasColumn, isMenuVisible: boolean) =>
  hasMenu && isMenuVisible ? SIGN_ROOM : 0;

/** Whether the header under the pointer shows only the beginning of its name. */
export function isNameCut(
  column: CanvasColumn,
  { theme, isColumnHeaderMenuVisible }: Pick<GridProps, "theme" | "isColumnHeaderMenuVisible">,
): boolean {
  // Measured without a limit, to get the width of the full name.
  const [line] = clipText(fontsOf(theme).header, column.name, Infinity).lines;
  const menuRoom = menuRoomOf(column, isColumnHeaderMenuVisible);
  // The header under the pointer may show its menu, so the name is held against the narrower,
  // hovered room. A name that yields no line isn't cut.
  return line !== undefined && line.width > nameRoom(column, column.width, menuRoom, true);
}

/**
 * The pointer may be over one of the signs and the header still counts as hovered.
 */
const HEADER_REGIONS: ReadonlySet<HitRegionKind> = new Set<HitRegionKind>([
  "ColumnHeader",
  "ColumnHeaderMenu",
  "ColumnDescription",
]);

function paintCornerCell({ ctx, frame }: Brush): void {
  const { coordInstance, selection, rowControls, theme } = frame;
  // The box that selects all appears only where rows have a checkbox and several can be chosen.
  if (!frame.isMultiSelectionEnable || !rowControls.some(({ type }) => type === "Checkbox")) return;
  const [first] = selection.ranges;
  // Looks at the first range alone, which must hold all rows: with 10 rows it is [0, 9].
  const areAllChecked =
    selection.type === "Rows" && first?.[0] === 0 && first[1] === coordInstance.pureRowCount - 1;
  const [x, y] = [
    (coordInstance.columnInitSize - SMALL_ICON) / 2,
    (coordInstance.rowInitSize - SMALL_ICON) / 2,
  ];
  paintTick(ctx, { x, y, size: SMALL_ICON }, theme, areAllChecked);
}

function paintAppendColumn({ ctx, frame, snap }: Brush): void {
  const { theme, coordInstance, scrollState, mouseState, spriteManager } = frame;
  if (!frame.isColumnAppendEnable) return;
  const height = coordInstance.rowInitSize;
  // Directly behind the last column, moving with the horizontal scroll.
  const x = snap(coordInstance.totalWidth - scrollState.scrollLeft);
  if (mouseState.type === "AppendColumn") {
    paintBox(ctx, { x, y: 0, width: APPEND_COLUMN_WIDTH, height }, { fill: theme.columnHeaderBgHovered });
  }
  spriteManager.drawSprite(ctx, {
    sprite: "Add",
    x: x + HEADER_PADDING,
    y: (height - SMALL_ICON) / 2,
    size: SMALL_ICON,
    color: theme.columnHeaderNameColor,
  });
}

/** What scrolls goes below the frozen columns. "Top" is the header with the rows, "Bottom" the summary. */
export function paintFreezeDivider({ ctx, frame }: Brush, band: "Top" | "Bottom"): void {
  const { theme, coordInstance, scrollState, height } = frame;
  const { freezeRegionWidth: x, containerHeight } = coordInstance;
  // Without horizontal scroll nothing has gone below the frozen columns, so there is no edge to
  // show.
  if (scrollState.scrollLeft === 0) return;
  const [y, bottom] = band === "Top" ? [0, containerHeight] : [containerHeight, height];
  // The lower band has no height when there is no summary.
  if (bottom <= y) return;
  const isDark = theme.themeKey === "dark";
  const width = isDark ? 10 : 8;
  const shadow = ctx.createLinearGradient(x, 0, x + width, 0);
  shadow.addColorStop(0, isDark ? "#000000" : theme.interactionLineColorCommon);
  shadow.addColorStop(1, "transparent");
  ctx.globalAlpha = isDark ? 0.5 : 0.24;
  ctx.fillStyle = shadow;
  ctx.fillRect(x, y, width, bottom - y);
  // The alpha stays set on the context, so without this line all that is painted later would be
  // faint.
  ctx.globalAlpha = 1;
}

// ---- The summary below the rows

/** Paints the figures below the columns, also those of each group, in its header. */
export function paintSummaryBar(brush: Brush, groups: readonly GroupPlace[]): void {
  const { ctx, frame, line } = brush;
  const { theme, coordInstance, columnStatistics, height } = frame;
  if (!columnStatistics) return;
  const { containerWidth: width, containerHeight: top } = coordInstance;
  paintBox(ctx, { x: 0, y: top, width, height: height - top }, { fill: theme.columnHeaderBg });
  for (const part of brush.parts) {
    // Begins below the header and not at the summary, because the groups' figures stand up among
    // the rows. A group row half scrolled away can't write into the header.
    const box = { x: part.left, y: coordInstance.rowInitSize, width: part.right - part.left, height };
    clipTo(ctx, box, () => {
      for (const column of part.columns) {
        for (const group of groups) paintGroupStatistic(brush, column, group);
        paintSummaryCell(brush, column, {
          y: top,
          height: height - top,
          text: columnStatistics.total[column.column.id],
          region: "ColumnStatistic",
          showAlways: column.column.statisticLabel?.showAlways ?? false,
        });
      }
    });
  }
  // Painted outside the parts' clips, since it starts left of the columns and may run on into the
  // first frozen one.
  paintRowCount(brush);
  paintBox(ctx, { x: 0, y: top, width, height: line }, { fill: theme.cellLineColor });
}

/**
 * Where a group's row stands in this frame. `id` finds its figures, and `index` is compared with
 * the pointer's row.
 */
export interface GroupPlace {
  id: string;
  index: number;
  y: number;
  height: number;
}

function paintGroupStatistic(brush: Brush, column: FrameColumn, { id, index, y, height }: GroupPlace): void {
  const { coordInstance, columnStatistics, mouseState } = brush.frame;
  // below the header and above the summary
  if (y + height <= coordInstance.rowInitSize || y >= coordInstance.containerHeight) return;
  // The height is cut where the summary begins: a row at 580 that is 40 high gets 20 when the
  // summary starts at 600, and its text moves up into that piece.
  paintSummaryCell(brush, column, {
    y,
    height: Math.min(height, coordInstance.containerHeight - y),
    text: columnStatistics?.groups?.[id]?.[column.column.id],
    region: mouseState.rowIndex === index ? "GroupStatistic" : null,
    showAlways: false,
  });
}

interface SummaryCell {
  y: number;
  height: number;
  /**
   * An undefined or empty text gives way to the label, which shows only on hover or with
   * `showAlways`.
   */
  text: string | undefined;
  /** The part of the grid over which the summary counts as hovered. */
  region: "ColumnStatistic" | "GroupStatistic" | null;
  showAlways: boolean;
}

function paintSummaryCell(
  { ctx, frame, line }: Brush,
  { column, index, theme, x, width }: FrameColumn,
  { y, height, text, region, showAlways }: SummaryCell,
): void {
  const isHovered = frame.mouseState.columnIndex === index && frame.mouseState.type === region;
  // The figure comes first, then the column's label, then the general text. Using `||` lets an
  // empty string fall through as well.
  const shown = text || (isHovered || showAlways ? column.statisticLabel?.label || frame.texts.summary : "");
  if (isHovered)
    paintBox(ctx, { x, y, width: width - line, height }, { fill: theme.columnStatisticBgHovered });
  if (!shown) return;
  paintClippedText(ctx, {
    font: fontsOf(theme).chip,
    text: shown,
    x: x + HEADER_PADDING,
    y,
    maxWidth: width - 2 * HEADER_PADDING,
    lineHeight: height,
    textAlign: "right",
    fill: text ? theme.columnHeaderNameColor : theme.rowHeaderTextColor,
  });
}

/**
 * Takes the first of the brush's parts as the frozen one, so it relies on their order.
 */
function paintRowCount({ ctx, frame, parts: [frozen] }: Brush): void {
  const { rowCountLabel, coordInstance, height, theme } = frame;
  if (!rowCountLabel) return;
  paintClippedText(ctx, {
    font: fontsOf(theme).chip,
    text: rowCountLabel,
    x: HEADER_PADDING,
    y: coordInstance.containerHeight,
    // into a frozen column, whose own summary stands at its other end; else up to where the next one may begin
    maxWidth:
      coordInstance.columnInitSize + Math.max(0, (frozen.columns[0]?.width ?? 0) / 2 - HEADER_PADDING),
    lineHeight: height - coordInstance.containerHeight,
    fill: theme.columnHeaderNameColor,
  });
}
