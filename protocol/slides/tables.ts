/*
 * Normalizes the stored parts of a table and works out its lines, sizes and colours. Unknown input
 * goes through the normalize functions and readCellStyle, which replace what they can't use with
 * fallbacks. On top of these, resolveCellBorders and getThemedCellStyle decide what one cell
 * draws, and withRoomForWords estimates how high the rows must be. The functions keep no state and
 * return new objects instead of changing their input.
 */
import { BORDER_KEYS, LINE_STYLES } from "./model.ts";
import type {
  BorderSide,
  SlideCellStyle,
  SlideTableCell,
  SlideTableElement,
  SlideTableTheme,
  SlideTheme,
  TableBorders,
} from "./model.ts";
import { isRecord } from "../values.ts";
import { isReadable } from "./inks.ts";
import { isSame } from "./same.ts";
import { ptToPx, roundTo } from "./units.ts";

/** What editor and files both need to know to draw a table alike. */

export const DEFAULT_BORDER: BorderSide = { style: "solid", width: 1, color: "#d0d0d0" };
/**
 * Must be written with six digits, or withHexAlpha could not derive the lines and stripes from it.
 */
export const DEFAULT_TABLE_COLOR = "#4472C4";

/** The look of a new table, in a colour of the deck on which the white words of its head can be read. */
export const newTableTheme = ({ themeColors }: Pick<SlideTheme, "themeColors">) => ({
  color: themeColors.find((color) => isReadable("#ffffff", color)) ?? DEFAULT_TABLE_COLOR,
  headerRow: true,
  stripedRows: true,
});
/**
 * Used when a table gives no usable height for any row, no minimum and no total.
 */
export const DEFAULT_ROW_HEIGHT = 36;
const PLAIN_BORDER = "#e5e7eb";
const PLAIN_STRIPE = "#f8f9fa";
const ON_THEME = "#FFFFFF";

// ---- Borders

export function normalizeBorderSide(input: unknown, fallback: BorderSide): BorderSide;
export function normalizeBorderSide(input: unknown, fallback?: BorderSide): BorderSide | undefined;
/**
 * Each field falls back on its own, so an input with just a width keeps the fallback's style and
 * colour.
 */
export function normalizeBorderSide(input: unknown, fallback?: BorderSide): BorderSide | undefined {
  // Returns a copy, so that changing one side doesn't change the fallback or other sides made from
  // it.
  if (!isRecord(input)) return fallback && { ...fallback };
  const said = wordIn(input["style"]).toLowerCase();
  // Case is ignored in the comparison, but the known spelling is returned: DASHDOT becomes
  // dashDot.
  const style = LINE_STYLES.find((known) => known.toLowerCase() === said) ?? fallback?.style ?? "solid";
  const number = input["width"] === undefined ? NaN : Number(input["width"]);
  // Numbers in strings count, so "2.5" is 2.5 and an empty string is 0. Negative widths become 0;
  // what is no finite number takes the fallback's width, or 1.
  const width = Number.isFinite(number) ? Math.max(0, number) : (fallback?.width ?? 1);
  const themeKey = wordIn(input["themeKey"]) || fallback?.themeKey;
  return {
    style,
    width: roundTo(width),
    color: wordIn(input["color"]) || fallback?.color || DEFAULT_BORDER.color,
    ...(themeKey && { themeKey }),
  };
}

/**
 * Gives "" for anything but a string, so that the || chains above move on to the fallback.
 */
const wordIn = (value: unknown) => (typeof value === "string" ? value.trim() : "");

/** A side that is there but empty is drawn as the fallback. */
export function normalizeTableBorders(
  input: unknown,
  fallback: BorderSide = DEFAULT_BORDER,
): TableBorders | undefined {
  if (!isRecord(input)) return undefined;
  // Asks whether the key is there, not whether it has a value: a side of null still gets the
  // fallback's line.
  const sides = BORDER_KEYS.filter((key) => key in input).map(
    (key) => [key, normalizeBorderSide(input[key], fallback)] as const,
  );
  return sides.length > 0 ? Object.fromEntries(sides) : undefined;
}

export interface CellPlace {
  rowIdx: number;
  colIdx: number;
  totalRows: number;
  totalCols: number;
  cell: Pick<SlideTableCell, "colspan" | "rowspan">;
  outline?: BorderSide | undefined;
  borders?: TableBorders | undefined;
  fallbackInsideHColor: string;
  fallbackInsideVColor: string;
}

/** The lines that a cell draws: no two cells draw the same one. */
export function resolveCellBorders({
  rowIdx,
  colIdx,
  totalRows,
  totalCols,
  cell,
  outline,
  borders = {},
  fallbackInsideHColor,
  fallbackInsideVColor,
}: CellPlace): { top?: BorderSide; left?: BorderSide; bottom: BorderSide; right: BorderSide } {
  // The outline is completed first, because it is the fallback for the four outer sides and lends
  // its style and width to the inner lines.
  const outer = normalizeBorderSide(outline, DEFAULT_BORDER);
  // Inner lines get a colour of their own, so the outline's theme key must not come along with its
  // style and width.
  const { themeKey: _ofOutline, ...inner } = outer;
  // Counts from the last row that the cell covers. In 3 rows, a cell in row 1 with a rowspan of 2
  // gives 1 + 2 >= 3 and draws the outer line.
  const isAtBottom = rowIdx + (cell.rowspan ?? 1) >= totalRows;
  const isAtRight = colIdx + (cell.colspan ?? 1) >= totalCols;
  return {
    ...(rowIdx === 0 && { top: normalizeBorderSide(borders.top, outer) }),
    ...(colIdx === 0 && { left: normalizeBorderSide(borders.left, outer) }),
    bottom: isAtBottom
      ? normalizeBorderSide(borders.bottom, outer)
      : normalizeBorderSide(borders.insideH, { ...inner, color: fallbackInsideHColor }),
    right: isAtRight
      ? normalizeBorderSide(borders.right, outer)
      : normalizeBorderSide(borders.insideV, { ...inner, color: fallbackInsideVColor }),
  };
}

// ---- Columns and rows

/** Shares of the width, together exactly 1. */
export function normalizeColumnWidths(
  weights: readonly unknown[] | undefined,
  count: number,
): number[] | undefined {
  if (!Number.isFinite(count) || count <= 0) return undefined;
  const equal = () => Array.from({ length: count }, () => 1 / count);
  if (!weights?.length) return equal();
  // Weights missing at the end count as 1, but those that are there and unusable count as 0.
  // Weights beyond the count are ignored.
  const usable = Array.from({ length: count }, (_, at) => {
    if (at >= weights.length) return 1;
    const weight = weights[at];
    return typeof weight === "number" && Number.isFinite(weight) && weight >= 0 ? weight : 0;
  });
  const sum = total(usable);
  // If all weights are 0 there is nothing to divide by, so the columns are equally wide.
  if (!(sum > 0)) return equal();
  return withRest(
    usable.map((weight) => roundTo(weight / sum, 6)),
    1,
    6,
  );
}

/**
 * Gives each row a height in three steps: keep the usable ones, fill the gaps with their mean,
 * then either scale all to the total or lift them to the minimum. With a usable total, the minimum
 * has no effect.
 */
export function normalizeRowHeights(
  heights: readonly unknown[] | undefined,
  count: number,
  { minHeight, totalHeight }: { minHeight?: number; totalHeight?: number } = {},
): number[] | undefined {
  if (!Number.isFinite(count) || count <= 0) return undefined;
  // Here 0 stands for "not given", as isHeight lets no 0 through.
  const [least, whole] = [isHeight(minHeight) ? minHeight : 0, isHeight(totalHeight) ? totalHeight : 0];
  const usable = (heights ?? []).slice(0, count).filter(isHeight);
  // Matters just when no row has a usable height: then a share of the total, the minimum or the
  // default fills them all.
  const base = whole ? whole / count : least || DEFAULT_ROW_HEIGHT;
  const fill = usable.length > 0 ? total(usable) / usable.length : base;
  const filled = Array.from({ length: count }, (_, at) => {
    const height = heights?.[at];
    return isHeight(height) ? height : fill;
  });
  if (!whole) return filled.map((height) => Math.max(least, height));
  // Heights of 40, 50 and 60 make 150; for a total of 300 the factor is 2 and they become 80, 100
  // and 120. The sum can't be 0, since each filled height is above 0.
  const factor = whole / total(filled);
  return withRest(
    filled.map((height) => roundTo(height * factor)),
    whole,
    3,
  );
}

/**
 * Zero is no height, whereas normalizeColumnWidths accepts a weight of zero.
 */
const isHeight = (height: unknown): height is number =>
  typeof height === "number" && Number.isFinite(height) && height > 0;
const total = (numbers: readonly number[]) => numbers.reduce((sum, each) => sum + each, 0);

/** Rounds numbers and keeps their sum: what rounding has lost or added, the last one gets. */
function withRest(numbers: readonly number[], whole: number, decimals: number): number[] {
  // Three shares of 0.333333 leave a rest of 0.000001, so the last becomes 0.333334. The rest is
  // rounded too, to drop the noise of floating point sums.
  const rest = roundTo(whole - total(numbers), decimals);
  return numbers.map((each, at) => (at === numbers.length - 1 ? roundTo(each + rest, decimals) : each));
}

/** A table whose rows are as high as its words need it, about as they will be drawn. */
export function withRoomForWords(table: SlideTableElement): SlideTableElement {
  const { data, colWidths, rowHeights, width, height, cellMinHeight } = table;
  const widths = normalizeColumnWidths(colWidths, getTableColumnCount(data)) ?? [];
  const heights = normalizeRowHeights(rowHeights, data.length, {
    totalHeight: height,
    minHeight: cellMinHeight,
  });
  // Rows grow but don't shrink, as the given height is among the values compared.
  const needed = heights?.map((given, row) =>
    Math.max(
      given,
      ...data[row]!.map((cell, column) => {
        const { colspan = 1, rowspan = 1 } = cell;
        // A cell over several rows asks for nothing, since its words have more than this row's
        // height. The width of a cell is the sum of the shares it spans times the table's width.
        return rowspan === 1 ? neededHeight(cell, total(widths.slice(column, column + colspan)) * width) : 0;
      }),
    ),
  );
  // If no row has to grow, the very same table object comes back.
  if (!heights || !needed || isSame(needed, heights)) return table;
  return { ...table, rowHeights: needed, height: total(needed) };
}

const LINE_HEIGHT = 1.2;
const BORDER_PX = 1;

/**
 * Estimates lines from the width of the letters, without measuring a font. At a size of 20 px, ten
 * Chinese characters are 200 wide; a cell of 170 with the usual padding has room for 150, so they
 * need 2 lines and 2 * 20 * 1.2 + 6 + 6 + 1 = 61.
 */
function neededHeight(cell: SlideTableCell, width: number): number {
  const style = readCellStyle(cell);
  const { paddingTop = 0, paddingRight = 0, paddingBottom = 0, paddingLeft = 0 } = paddingOf(style);
  const size = ptToPx(style.fontSize ?? CELL_FONT_SIZE);
  // At least one letter wide, so that a narrow or covered cell doesn't lead to a division by zero
  // or a negative number of lines.
  const room = Math.max(size, width - paddingLeft - paddingRight);
  const lines = cell.text
    .split("\n")
    .reduce((sum, line) => sum + Math.max(1, Math.ceil((widthInLetters(line) * size) / room)), 0);
  return Math.ceil(lines * size * LINE_HEIGHT + paddingTop + paddingBottom + BORDER_PX);
}

/** The width of a line in multiples of the font's size: Chinese characters fill a square. */
const widthInLetters = (line: string): number =>
  [...line].reduce((sum, sign) => sum + (/[\u1100-\uffdc]/.test(sign) ? 1 : 0.52), 0);

/**
 * The longest row decides, since rows may differ in length; a missing row counts as empty.
 */
export const getTableColumnCount = (data: readonly (readonly unknown[] | null | undefined)[]): number =>
  data.reduce((longest, row) => Math.max(longest, row?.length ?? 0), 0);

// ---- How cells look

const STYLE_FIELDS = [
  "bold",
  "italic",
  "underline",
  "color",
  "colorThemeKey",
  "bgColor",
  "bgColorThemeKey",
  "fontSize",
  "fontName",
  "align",
  "verticalAlign",
  "padding",
  "cellBorders",
] as const satisfies readonly (keyof SlideCellStyle)[];

/** Pixels around the words of a cell that says only some of them. */
export const CELL_PADDING = { paddingTop: 4, paddingRight: 7, paddingBottom: 4, paddingLeft: 7 };
const USUAL_PADDING = { paddingTop: 6, paddingRight: 10, paddingBottom: 6, paddingLeft: 10 };

/**
 * Any padding object, even an empty one, brings in CELL_PADDING for the sides it lacks. With just
 * a paddingTop of 2 the sides are 2, 7, 4 and 7; without padding they are 6, 10, 6 and 10.
 */
export const paddingOf = ({ padding }: SlideCellStyle) =>
  padding ? { ...CELL_PADDING, ...padding } : USUAL_PADDING;

/** The size of letters in cells, in points. */
export const CELL_FONT_SIZE = 14;

/** Older decks have the same fields on the cell itself. */
export function readCellStyle(cell: Pick<SlideTableCell, "style"> & object): SlideCellStyle {
  const own = cell as Record<string, unknown>;
  const style = (isRecord(cell.style) ? cell.style : {}) as Record<string, unknown>;
  // The style comes first and the cell itself second. Null falls through, but false and 0 are
  // kept. Fields without a value are left out, so that defaults in destructuring apply to them.
  const fields = STYLE_FIELDS.flatMap((name) => {
    const value =
      name === "fontName"
        ? (style["fontName"] ?? style["fontFamily"] ?? own["fontName"] ?? own["fontFamily"])
        : (style[name] ?? own[name]);
    return value === undefined || value === null ? [] : [[name, value] as const];
  });
  return Object.fromEntries(fields);
}

export interface TableThemeColors {
  themeColor: string;
  borderBottomColor: string;
  borderRightColor: string;
  stripedColor: string;
}

/**
 * Derives lines and stripes from one colour by adding transparency, and uses plain greys if the
 * colour isn't in a form that allows it. Hiding the borders leaves the stripes as they are.
 */
export function getTableThemeColors(
  theme: SlideTableTheme | undefined,
  fallbackColor?: string,
  showBorders = true,
): TableThemeColors {
  const themeColor = theme?.color || fallbackColor || DEFAULT_TABLE_COLOR;
  const border = (alpha: string) =>
    showBorders ? (withHexAlpha(themeColor, alpha) ?? PLAIN_BORDER) : "transparent";
  return {
    themeColor,
    borderBottomColor: border("33"),
    borderRightColor: border("22"),
    stripedColor: withHexAlpha(themeColor, "0d") ?? PLAIN_STRIPE,
  };
}

export interface ThemedCellStyle {
  bgColor: string;
  /** "" where the cell says nothing. */
  textColor: string;
  bold: boolean;
  borderBottom: string;
  borderRight: string;
}

/**
 * Layers the looks: the cell's own background wins over the theme's, and a header or footer wins
 * over stripes. For words it is the other way round: in a header or footer they are white and bold
 * whatever the cell says.
 */
export function getThemedCellStyle(
  cell: SlideTableCell,
  row: number,
  column: number,
  rows: number,
  columns: number,
  theme: SlideTableTheme | undefined,
  colors: TableThemeColors,
): ThemedCellStyle {
  const { headerRow, footerRow, headerCol, lastCol, stripedRows, stripedCols } = theme ?? {};
  const { bgColor, color, bold } = readCellStyle(cell);
  // A merged cell that reaches the last column counts as being in it, both for lastCol and for
  // leaving out the right line.
  const isAtRight = column + (cell.colspan ?? 1) >= columns;
  const isHeaderOrFooter = Boolean((headerRow && row === 0) || (footerRow && row === rows - 1));
  const isOuterColumn = Boolean((headerCol && column === 0) || (lastCol && isAtRight));
  // Rows and columns count from 0, so the second, fourth and so on are striped. A header or footer
  // row is left out of row stripes, an outer column out of column stripes.
  const isStriped =
    (stripedRows && row % 2 === 1 && !isHeaderOrFooter) ||
    (stripedCols && column % 2 === 1 && !isOuterColumn);
  const themed = isHeaderOrFooter ? colors.themeColor : isStriped ? colors.stripedColor : "transparent";
  return {
    bgColor: bgColor || themed,
    textColor: isHeaderOrFooter ? ON_THEME : (color ?? ""),
    bold: isHeaderOrFooter || isOuterColumn || Boolean(bold),
    borderBottom: row === rows - 1 ? "none" : `1px solid ${colors.borderBottomColor}`,
    borderRight: isAtRight ? "none" : `1px solid ${colors.borderRightColor}`,
  };
}

/** A colour with transparency in its digits; nothing for colours that aren't written in six of them. */
const withHexAlpha = (color: string, alpha: string): string | undefined =>
  color.startsWith("#") && color.length >= 7 ? color.slice(0, 7) + alpha : undefined;
