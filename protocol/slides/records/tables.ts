/*
 * Turns a table of unknown form into the fields of a slide table. Cells are read one by one first,
 * then merged cells are laid out so that all rows get the same length, and only then are ids
 * settled and the flat list cut back into rows. The column count found on the way also steers the
 * widths, and the number of rows that remain steers the heights. Optional fields go through
 * `given`, apart from the data, widths and least height, which are set whatever the input.
 */
import { createElementId } from "../ids.ts";
import type {
  SlideCellStyle,
  SlideElementBase,
  SlideTableCell,
  SlideTableElement,
  SlideTableTheme,
} from "../model.ts";
import {
  DEFAULT_ROW_HEIGHT,
  getTableColumnCount,
  normalizeBorderSide,
  normalizeColumnWidths,
  normalizeRowHeights,
  normalizeTableBorders,
  readCellStyle,
} from "../tables.ts";
import { withMergedCells } from "./mergedCells.ts";
import {
  above,
  flag,
  given,
  list,
  type Loose,
  number,
  oneOf,
  record,
  text,
  trimmed,
  withOwnIds,
} from "./loose.ts";

type TableFields = Omit<SlideTableElement, keyof SlideElementBase | "type">;

/** Every row as long as the longest, and every cell with an id of its own. */
export function readTable(fields: Loose): TableFields {
  const rows = list(fields["data"]).map((row) => list(row).map(readCell));
  const columns = getTableColumnCount(rows);
  // Ids are settled over the flat list, across all rows at once. Cutting it up again works only
  // because `withMergedCells` gives each row exactly `columns` cells: with 3 columns, row 1 is
  // cells 3 to 5. Without columns there are no rows either, instead of a list of empty ones.
  const cells = withOwnIds(withMergedCells(rows, columns).flat(), createElementId);
  const data = columns > 0 ? rows.map((_, at) => cells.slice(at * columns, (at + 1) * columns)) : [];
  const heights = fields["rowHeights"];
  return {
    data,
    colWidths: readWidths(list(fields["colWidths"]), columns),
    cellMinHeight: above(0, fields["cellMinHeight"]) ?? DEFAULT_ROW_HEIGHT,
    ...given({
      rowHeights: Array.isArray(heights) ? normalizeRowHeights(heights.map(number), data.length) : undefined,
      outline: normalizeBorderSide(fields["outline"]),
      borders: normalizeTableBorders(fields["borders"]),
      theme: readTheme(fields["theme"]),
    }),
  };
}

/** Shares that already fill the width stay to the last digit. */
function readWidths(loose: readonly unknown[], columns: number): number[] {
  const widths = loose.map(number);
  // A missing or negative width turns the sum into NaN, which fails the comparison below, so [0.5,
  // undefined] goes on to be normalized. This is also what makes the cast to `number[]` hold.
  const sum = widths.reduce<number>(
    (all, width) => all + (width !== undefined && width >= 0 ? width : NaN),
    0,
  );
  if (widths.length === columns && Math.abs(sum - 1) < 1e-6) return widths as number[];
  return normalizeColumnWidths(widths, columns) ?? [];
}

function readCell(loose: unknown): SlideTableCell {
  if (typeof loose === "string" || typeof loose === "number")
    return { id: createElementId(), text: String(loose) };
  // Anything that isn't a record becomes an empty cell instead of being dropped, so the cells
  // after it keep their columns.
  const cell = record(loose) ?? {};
  const said = cell["text"];
  const style = readStyle(readCellStyle(cell));
  return {
    id: text(cell["id"]) ?? createElementId(),
    text: typeof said === "number" ? String(said) : (text(said) ?? ""),
    ...given({
      richText: text(cell["richText"]),
      colspan: spanOf(cell["colspan"]),
      rowspan: spanOf(cell["rowspan"]),
      style: Object.keys(style).length > 0 ? style : undefined,
    }),
  };
}

function spanOf(value: unknown): number | undefined {
  const span = number(value);
  // Zero is kept, since it marks a place covered by a merged cell: 2.7 becomes 2, and -3 becomes
  // 0.
  return span === undefined ? undefined : Math.min(1000, Math.max(0, Math.trunc(span)));
}

function readStyle(loose: SlideCellStyle): SlideCellStyle {
  const padding = record(loose.padding);
  return given({
    bold: flag(loose.bold),
    italic: flag(loose.italic),
    underline: flag(loose.underline),
    color: trimmed(loose.color),
    colorThemeKey: trimmed(loose.colorThemeKey),
    bgColor: trimmed(loose.bgColor),
    bgColorThemeKey: trimmed(loose.bgColorThemeKey),
    fontSize: above(0, loose.fontSize),
    fontName: trimmed(loose.fontName),
    align: oneOf(["left", "center", "right", "justify"], loose.align),
    verticalAlign: oneOf(["top", "middle", "bottom"], loose.verticalAlign),
    padding:
      padding &&
      given({
        paddingTop: number(padding["paddingTop"]),
        paddingRight: number(padding["paddingRight"]),
        paddingBottom: number(padding["paddingBottom"]),
        paddingLeft: number(padding["paddingLeft"]),
      }),
    cellBorders: normalizeTableBorders(loose.cellBorders),
  });
}

function readTheme(loose: unknown): SlideTableTheme | undefined {
  const theme = record(loose);
  return (
    theme &&
    given({
      color: trimmed(theme["color"]),
      headerRow: flag(theme["headerRow"]),
      footerRow: flag(theme["footerRow"]),
      headerCol: flag(theme["headerCol"]),
      lastCol: flag(theme["lastCol"]),
      stripedRows: flag(theme["stripedRows"]),
      stripedCols: flag(theme["stripedCols"]),
    })
  );
}
