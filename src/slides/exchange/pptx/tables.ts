/*
 * Writes a table with its cells, borders and sizes as a native table of the slide.
 * exportTableElement first settles what holds for the whole table, then cellSettings merges theme
 * and cell style for each open cell, and the runs get that look wherever they don't say otherwise.
 * Borders are resolved per cell and blended with what lies behind them, since the colour has to
 * carry the transparency. Padding leaves in points, and widths and heights in inches.
 */
import type { BorderSide, SlideTableCell, SlideTableElement } from "#protocol/slides/model.ts";
import {
  type CellPlace,
  DEFAULT_BORDER,
  DEFAULT_TABLE_COLOR,
  getTableColumnCount,
  getTableThemeColors,
  getThemedCellStyle,
  normalizeBorderSide,
  normalizeColumnWidths,
  normalizeRowHeights,
  normalizeTableBorders,
  readCellStyle,
  CELL_PADDING,
  resolveCellBorders,
} from "#protocol/slides/tables.ts";
import { pxToInch, pxToPt } from "#protocol/slides/units.ts";
import { colorAlpha, fillWithAlpha, toPptxColor } from "./colors.ts";
import { hexOf } from "#protocol/slides/themeColors.ts";
import { finishElementExport, objectSettings } from "./common.ts";
import type { PptxExportContext } from "./context.ts";
import { cssFontSizeToPt, normalizeFontFace } from "./htmlStyles.ts";
import { type TextDefaults, textRunsFromHtml } from "./text.ts";
import type { Line, RunOptions, TableCellSettings, TextRun } from "./writer/settings.ts";
import type { SlidePart } from "./writer/slidePart.ts";

const DEFAULT_SIZE = 14;
/**
 * In points and in the order top, right, bottom, left, so it is used without conversion.
 */
const MARGIN = [4.5, 7.5, 4.5, 7.5] as const;

export function exportTableElement(
  slide: SlidePart,
  table: SlideTableElement,
  context: PptxExportContext,
): void {
  const { data, theme, cellMinHeight = 0, height, width } = table;
  const [rows, columns] = [data.length, getTableColumnCount(data)];
  // An empty table adds nothing to the slide. The check also keeps the later height / rows from
  // dividing by zero.
  if (rows === 0 || columns === 0) return;
  const outline = normalizeBorderSide(table.outline, DEFAULT_BORDER);
  const borders = normalizeTableBorders(table.borders, outline);
  const inner = [borders?.insideH, borders?.insideV].flatMap((side) => (side ? [side.width] : []));
  // Widths of inner lines decide if the borders name any, otherwise the outline's width does. One
  // line wider than 0 is enough.
  const hasInnerLines = (inner.length > 0 ? inner : [outline.width]).some((each) => each > 0);
  const colors = getTableThemeColors(theme, DEFAULT_TABLE_COLOR, hasInnerLines);

  const cellSettings = (cell: SlideTableCell, row: number, column: number): TableCellSettings => {
    const style = readCellStyle(cell);
    const themed = getThemedCellStyle(cell, row, column, rows, columns, theme, colors);
    const hasBackground = themed.bgColor && themed.bgColor !== "transparent";
    // The theme's background wins unless it is missing or transparent; then the cell's own is
    // taken.
    const background = hasBackground ? themed.bgColor : style.bgColor;
    // The first opaque colour among the cell's background and the slide's paper is what shows
    // behind the borders. If neither is opaque, this is undefined and seenOn takes white.
    const paper = [background, context.paper].find(
      (each) => each && colorAlpha(each) === 1 && fillWithAlpha(each),
    );
    // The size may also come as CSS text. Numbers are taken as points as they are, text is
    // converted, and what can't be read becomes 14.
    const size = style.fontSize as number | string | undefined;
    const color = themed.textColor || style.color || "#333333";
    const look = {
      fontSize: typeof size === "number" ? size : (cssFontSizeToPt(size) ?? DEFAULT_SIZE),
      fontFace: normalizeFontFace(style.fontName),
      color: toPptxColor(color),
      bold: themed.bold || undefined,
      italic: style.italic,
      underline: style.underline ? "sng" : undefined,
      align: style.align ?? "left",
    } satisfies RunOptions;
    const defaults: TextDefaults = {
      defaultFontSize: look.fontSize,
      defaultColor: color,
      ...(look.fontFace && { defaultFontName: look.fontFace }),
      ...(look.bold && { defaultFontWeight: "bold" }),
    };
    const runs = cell.richText ? textRunsFromHtml(cell.richText, defaults, context) : plainRuns(cell.text);
    // A cell that sets some of its paddings gets the others from CELL_PADDING, in pixels. One that
    // sets none keeps padding unset and so gets MARGIN.
    const padding = style.padding && { ...CELL_PADDING, ...style.padding };
    const place: CellPlace = {
      rowIdx: row,
      colIdx: column,
      totalRows: rows,
      totalCols: columns,
      cell,
      outline,
      borders,
      fallbackInsideHColor: colors.borderBottomColor,
      fallbackInsideVColor: colors.borderRightColor,
    };
    return {
      runs: runs.map((run) => withLook(run, look)),
      colspan: cell.colspan ?? 1,
      rowspan: cell.rowspan ?? 1,
      fill: fillWithAlpha(background),
      anchor: style.verticalAlign ?? "middle",
      margin: padding
        ? [
            pxToPt(padding.paddingTop),
            pxToPt(padding.paddingRight),
            pxToPt(padding.paddingBottom),
            pxToPt(padding.paddingLeft),
          ]
        : MARGIN,
      borders: tableCellBorders(place, style.cellBorders).map(
        (side) =>
          side && { ...side, color: seenOn(side.color, paper, colorAlpha(side.color) * table.opacity) },
      ),
    };
  };

  const widths = normalizeColumnWidths(table.colWidths, columns) ?? [];
  // Without heights of their own, rows share the table's height evaler: four rows in 120 px get 30
  // each, or 36 if that is the minimum.
  const heights = table.rowHeights?.length
    ? normalizeRowHeights(table.rowHeights, rows, { totalHeight: height, minHeight: cellMinHeight })
    : undefined;
  slide.addTable({
    ...objectSettings(table),
    rows: data.map((cells, row) =>
      Array.from({ length: columns }, (_, column) => {
        const cell = cells[column];
        // A cell with a span of 0, or a row shorter than the others, leaves undefined in the grid,
        // so each row still has as many places as there are columns.
        const isOpen = cell && (cell.colspan ?? 1) > 0 && (cell.rowspan ?? 1) > 0;
        return isOpen ? cellSettings(cell, row, column) : undefined;
      }),
    ),
    colWidths: widths.map((share) => pxToInch(width * share)),
    rowHeights: data.map((_, row) => pxToInch(heights?.[row] ?? Math.max(height / rows, cellMinHeight))),
  });
  finishElementExport(slide, table, context);
}

/** A cell's words. Each line of them is a line of the cell. */
const plainRuns = (text: string): TextRun[] =>
  text
    .split(/\r\n?|\n/)
    .flatMap((line, at) => [
      ...(at > 0 ? [{ text: "", isLineBreak: true, options: {} }] : []),
      { text: line, options: {} },
    ]);

function withLook({ options, ...run }: TextRun, look: RunOptions): TextRun {
  // Options that are present but undefined must go, because spreading them would wipe out the
  // look: { bold: undefined } over { bold: true } ends up without bold.
  const own = Object.entries(options).filter(([, value]) => value !== undefined);
  return { ...run, options: { ...look, ...Object.fromEntries(own) } };
}

/** Top, right, bottom, left. What a cell says of its own sides counts first. */
function tableCellBorders(place: CellPlace, own: SlideTableElement["borders"]): (BorderLine | undefined)[] {
  const { top, right, bottom, left } = { ...resolveCellBorders(place), ...own };
  return [top, right, bottom, left].map(borderOf);
}

type BorderLine = Line & { color: string };

const borderOf = (side: BorderSide | undefined): BorderLine | undefined =>
  side && side.width > 0 && side.color !== "transparent"
    ? { color: side.color, width: side.width, dash: side.style === "solid" ? "solid" : "dash" }
    : undefined;

/** Lines of tables let nothing through in many programs: theirs is the colour that one sees. */
function seenOn(color: string, paper = "#ffffff", alpha = 1): string {
  // Six hex digits are cut into pairs and read as channels, so "FF8000" becomes [255, 128, 0].
  const [line, behind] = [color, paper].map((each) =>
    toPptxColor(each)
      .match(/../g)!
      .map((pair) => parseInt(pair, 16)),
  ) as [number[], number[]];
  // Each channel moves from the paper towards the line by alpha. Black with an alpha of 0.5 in a
  // table of opacity 0.4 has 0.2: on white, 255 - 255 * 0.2 = 204, which is CC.
  return hexOf(line.map((channel, at) => behind[at]! + (channel - behind[at]!) * alpha))
    .slice(1)
    .toUpperCase();
}
