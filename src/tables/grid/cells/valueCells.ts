/*
 * Measures, paints and answers presses for cells that show text, numbers, tick boxes, ratings or
 * small charts. The renderers keep no state: cell, theme and place come in with each call, so
 * drawing and pressing work out the same geometry separately and have to agree. The text renderer
 * does so by wrapping with the same font and width in both, the tick box and the stars by sharing
 * one helper for their positions. Drawing adds the cell's own x and y, while hover positions and
 * the helpers' results count from the cell's left edge.
 */
import { CELL_PADDING, GROWN_LINES, LINE_HEIGHT, TEXT_TOP } from "../engine/sizes.ts";
import type { BooleanCell, ChartCell, NumberCell, RatingCell, TextCell } from "../engine/types.ts";
import {
  BLANK,
  fontsOf,
  type CellPlace,
  type CellRenderer,
  type CellRoom,
  type CellSize,
  pressing,
} from "./renderer.ts";
import { paintBarSparkline, paintCheckbox, paintProgressBar, paintRing, paintSparkline } from "./shapes.ts";
import { clipText, paintClippedText, paintWrappedText, startOf, wrapText } from "./text.ts";

/** Cells that show one value. */

const TEXT_CELL_CHAR_CAP = 10_000;

/** Whatever a cell was given, as a text that can be painted. */
export function clampCellText(value: unknown): string {
  // Null and undefined become an empty text, which draw then skips. Objects are shown as their
  // JSON, everything else that is no string through String, so false reads "false" and 0 reads
  // "0".
  if (value == null) return "";
  const text =
    typeof value === "string" ? value : typeof value === "object" ? JSON.stringify(value) : String(value);
  // The cap bounds the work of wrapping and measuring, as the callers wrap without a line limit.
  // The ellipsis comes on top of the capped text.
  return text.length > TEXT_CELL_CHAR_CAP ? `${startOf(text, TEXT_CELL_CHAR_CAP)}…` : text;
}

export const textRenderer: CellRenderer<TextCell> = {
  type: "Text",
  needsHoverWhenActive: true,
  needsHoverPositionWhenActive: true,
  measure(cell, room) {
    const { lines } = wrapText(
      fontsOf(room.theme).cell,
      clampCellText(cell.displayData),
      room.width - 2 * CELL_PADDING,
      Infinity,
    );
    // The lines were wrapped without a limit because totalHeight needs the count of all of them,
    // also of those beyond the height a cell grows to.
    return sizeOfLines(lines.length, room);
  },
  contentWidth: (cell, { theme, width }) =>
    CELL_PADDING +
    (clipText(fontsOf(theme).cell, clampCellText(cell.displayData), width).lines[0]?.width ?? 0),
  draw(cell, { ctx, x, y, width, height, theme, isActive }) {
    const text = clampCellText(cell.displayData);
    if (!text) return;
    paintWrappedText(ctx, {
      font: fontsOf(theme).cell,
      text,
      x: x + CELL_PADDING,
      y: y + TEXT_TOP,
      maxWidth: width - 2 * CELL_PADDING,
      maxLines: isActive ? Infinity : linesWithin(height),
      fill: theme.cellTextColor,
      isUnderline: cell.isLink ?? false,
    });
  },
  ...pressing((cell, { hoverCellPosition: at, width, theme, isActive, activeCellBound }) => {
    // A press on words does something only in a link cell that is already active; elsewhere it is
    // answered with BLANK.
    if (!cell.isLink || !isActive) return BLANK;
    const { lines } = wrapText(
      fontsOf(theme).cell,
      clampCellText(cell.displayData),
      width - 2 * CELL_PADDING,
      Infinity,
    );
    // The wrapping must match that of draw, or the press would land on another line than the one
    // painted. Scrolling inside the active cell is added back first: a press at TEXT_TOP + 1.5 *
    // LINE_HEIGHT gives index 1 unscrolled, and index 2 once scrolled by one line. Above the first
    // line or below the last the index finds no line, so nothing is hit.
    const line = lines[Math.floor((at.y + (activeCellBound?.scrollTop ?? 0) - TEXT_TOP) / LINE_HEIGHT)];
    const isOnWords = line && at.x >= CELL_PADDING && at.x <= CELL_PADDING + line.width;
    return isOnWords ? { type: "Preview", data: cell.data } : BLANK;
  }),
};

/** Lines of text that a cell of this height shows; at least one. */
const linesWithin = (height: number) => Math.max(1, Math.floor((height - TEXT_TOP) / LINE_HEIGHT));

function sizeOfLines(lines: number, { width, height }: CellRoom): CellSize {
  // A cell is never measured lower than the room it already has. The height stops growing at
  // GROWN_LINES, while totalHeight goes on, so the two differ just for cells with more lines than
  // that.
  const heightOf = (count: number) => Math.max(height, 2 * TEXT_TOP + count * LINE_HEIGHT);
  return { width, height: heightOf(Math.min(lines, GROWN_LINES)), totalHeight: heightOf(lines) };
}

// ---- Numbers

const RING_RADIUS = 7;
const RING_WIDTH = 3;
const GAP = 6;

export const numberRenderer: CellRenderer<NumberCell> = {
  type: "Number",
  // A list counts one line for each item, which is how draw lays it out in an active cell. A plain
  // string is one line however long it is, as numbers are clipped and not wrapped.
  measure: (cell, room) =>
    sizeOfLines(typeof cell.displayData === "string" ? 1 : cell.displayData.length, room),
  contentWidth: ({ displayData }, { theme, width }) =>
    CELL_PADDING +
    (clipText(fontsOf(theme).cell, [displayData].flat().join(", "), width).lines[0]?.width ?? 0),
  draw(cell, { ctx, x, y, width, height, theme, isActive }) {
    const { data, displayData, showAs, contentAlign = "right" } = cell;
    // The length check serves both forms, an empty string and an empty list. It also guarantees
    // that there is a first line to measure further down.
    if (data === null || displayData.length === 0) return;
    let [left, room] = [x + CELL_PADDING, width - 2 * CELL_PADDING];
    const list = typeof displayData === "string" ? [displayData] : displayData;
    // An active cell puts each item on its own line and keeps the commas: "1", "2", "3" become
    // "1,", "2,", "3". Otherwise they share the line "1, 2, 3".
    const lines = isActive
      ? list.map((item, at) => (at < list.length - 1 ? `${item},` : item))
      : [list.join(", ")];
    const showsValue = showAs?.showValue ?? true;

    if (showAs) {
      // A maximum of zero or less is replaced by 1, so the share is never taken of nothing or of a
      // negative amount.
      const share = { value: data, maxValue: showAs.maxValue > 0 ? showAs.maxValue : 1, color: showAs.color };
      const middle = y + TEXT_TOP + LINE_HEIGHT / 2;
      if (showAs.type === "Ring") {
        // The ring takes 2 * (7 + 3) = 20 px, and with the gap of 6 the text loses 26. On the left
        // the text also has to start 26 px later; otherwise the ring stands at the right end and
        // only the room shrinks.
        const taken = 2 * (RING_RADIUS + RING_WIDTH);
        const centre = contentAlign === "left" ? left + taken / 2 : left + room - taken / 2;
        paintRing(ctx, { x: centre, y: middle, radius: RING_RADIUS, lineWidth: RING_WIDTH }, share);
        if (contentAlign === "left") left += taken + GAP;
        room -= taken + GAP;
      } else {
        // The number may take up to half the room and the bar gets what is left. With a room of
        // 100 and a number 30 wide, words is 36 and the bar 64; a number of 80 is clipped to at
        // most 50, which leaves the bar at least 44. Without a shown value the bar fills the room.
        const words = showsValue
          ? (clipText(fontsOf(theme).cell, lines[0]!, room / 2).lines[0]?.width ?? 0) + GAP
          : 0;
        paintProgressBar(ctx, { x: left, y: middle - 2, width: room - words, height: 4 }, share);
        left += room - words;
        room = words;
      }
    }
    if (!showsValue) return;
    for (const [at, text] of lines.entries()) {
      if (at > 0 && !isActive && (at + 1) * LINE_HEIGHT > height) break;
      paintClippedText(ctx, {
        font: fontsOf(theme).cell,
        text,
        x: left,
        y: y + TEXT_TOP + at * LINE_HEIGHT,
        maxWidth: room,
        fill: theme.cellTextColor,
        textAlign: contentAlign,
      });
    }
  },
};

// ---- Tick boxes

export const booleanRenderer: CellRenderer<BooleanCell> = {
  type: "Boolean",
  contentWidth: (cell, { width, theme }) => boxLeft(cell, width, theme.iconSizeXS) + theme.iconSizeXS,
  needsHover: true,
  needsHoverPosition: true,
  draw(cell, { ctx, x, y, width, height, theme }) {
    const size = theme.iconSizeXS;
    // Centred within the height of a one-line cell, so in a taller row the box stays level with
    // the first line instead of moving to the middle.
    const top = y + (Math.min(height, 2 * TEXT_TOP + LINE_HEIGHT) - size) / 2;
    const look = { fill: theme.iconBgSelected, stroke: theme.staticWhite, isChecked: true };
    if (typeof cell.data === "boolean") {
      const unchecked = { ...look, stroke: theme.rowHeaderTextColor, isChecked: false };
      paintCheckbox(ctx, { x: x + boxLeft(cell, width, size), y: top, size }, cell.data ? look : unchecked);
      return;
    }
    let left = x + CELL_PADDING;
    // A list of values shows one ticked box for each true and leaves no gap for the others.
    // Painting stops before the first box that would cross the cell's right edge.
    for (const isTrue of cell.data) {
      if (isTrue !== true) continue;
      if (left + size > x + width) break;
      paintCheckbox(ctx, { x: left, y: top, size }, look);
      left += size + CELL_PADDING / 2;
    }
  },
  ...pressing((cell, { hoverCellPosition: at, width, theme }) => {
    // A list has no single value to turn round, so only a plain boolean can be pressed.
    if (cell.readonly || typeof cell.data !== "boolean") return BLANK;
    const left = boxLeft(cell, width, theme.iconSizeXS);
    // a little larger than the box, for fingers and hurried hands
    const isOnBox = at.x >= left - 4 && at.x <= left + theme.iconSizeXS + 4;
    return isOnBox ? { type: "Update", data: !cell.data } : BLANK;
  }),
};

/**
 * Counts from the cell's left edge: draw adds x to it, pressing compares it with the hover
 * position as it is. With a width of 100 and a size of 16 a centred box starts at 42.
 */
function boxLeft({ contentAlign = "center" }: BooleanCell, width: number, size: number): number {
  if (contentAlign === "left") return CELL_PADDING;
  return contentAlign === "right" ? width - CELL_PADDING - size : (width - size) / 2;
}

// ---- Ratings

const STAR_GAP = 2;

export const ratingRenderer: CellRenderer<RatingCell> = {
  type: "Rating",
  contentWidth: ({ max }, { theme }) => CELL_PADDING + max * (theme.iconSizeXS + STAR_GAP),
  needsHover: true,
  needsHoverPosition: true,
  draw(cell, { ctx, x, y, width, height, theme, spriteManager, hoverCellPosition }) {
    const size = theme.iconSizeXS;
    const top = y + (Math.min(height, 2 * TEXT_TOP + LINE_HEIGHT) - size) / 2;
    const full = cell.color ?? theme.iconFgHighlight;
    const wanted = cell.readonly ? 0 : starAt(cell, hoverCellPosition, size);
    for (let star = 0; star < cell.max; star++) {
      const left = x + CELL_PADDING + star * (size + STAR_GAP);
      if (left + size > x + width) break;
      const isFull = cell.data > star;
      // Stars up to the rating are opaque, those that a press would add are faint, the rest are
      // grey. With a rating of 2 out of 5 and the pointer on the fourth star, 1 and 2 are full, 3
      // and 4 have an alpha of 0.3 and 5 is grey.
      const look = isFull || wanted > star ? { color: full, fill: full } : { color: theme.scrollBarBg };
      spriteManager.drawSprite(ctx, {
        sprite: cell.icon,
        x: left,
        y: top,
        size,
        ...look,
        alpha: isFull || wanted <= star ? 1 : 0.3,
      });
    }
  },
  ...pressing((cell, { hoverCellPosition, theme }) => {
    const star = cell.readonly ? 0 : starAt(cell, hoverCellPosition, theme.iconSizeXS);
    if (star === 0) return BLANK;
    // the same star again takes the rating away
    return { type: "Update", data: star === cell.data ? null : star };
  }),
};

/** The number of the star at a place, from 1; 0 beside the stars. */
function starAt({ max }: RatingCell, at: CellPlace["hoverCellPosition"], size: number): number {
  if (!at || at.x < CELL_PADDING) return 0;
  // Each star owns the gap to its right, so there are no dead spots between them. With a size of
  // 16 a step is 18 px: 40 px past the padding is floor(40 / 18) + 1 = star 3.
  const star = Math.floor((at.x - CELL_PADDING) / (size + STAR_GAP)) + 1;
  return star <= max ? star : 0;
}

// ---- Charts

export const chartRenderer: CellRenderer<ChartCell> = {
  type: "Chart",
  needsHover: true,
  needsHoverPosition: true,
  draw(cell, { ctx, x, y, width, height, theme, hoverCellPosition }) {
    if (cell.data.length === 0) return;
    // The box begins one padding inside the cell, which is why hoverX below has the padding taken
    // off: both then count from the same edge.
    const box = { x: x + CELL_PADDING, y: y + 4, width: width - 2 * CELL_PADDING, height: height - 9 };
    const paint = cell.chartType === "Bar" ? paintBarSparkline : paintSparkline;
    paint(ctx, box, {
      values: cell.data,
      displayValues: cell.displayData ?? [],
      color: cell.color ?? theme.rowHeaderTextColor,
      axisColor: theme.rowHeaderTextColor,
      font: `${theme.fontWeight} 8px ${theme.fontFamily}`,
      hoverX: hoverCellPosition ? hoverCellPosition.x - CELL_PADDING : null,
    });
  },
};
