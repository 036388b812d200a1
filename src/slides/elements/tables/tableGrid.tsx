/*
 * Draws a table element as an HTML table, both for reading and beneath the editor. `TableGrid`
 * normalizes widths and heights and gives each open cell to a memoized `TableCell`, whose look
 * `cellStyle` puts together from the theme, the cell's own style and the borders. The editor takes
 * part through two optional callbacks: one replaces a cell's content, the other marks chosen
 * cells.
 */
import { type CSSProperties, memo, type ReactNode } from "react";
import { cssColor } from "#protocol/slides/cssColor.ts";
import type { BorderSide, SlideTableCell, SlideTableElement } from "#protocol/slides/model.ts";
import {
  getTableColumnCount,
  getTableThemeColors,
  getThemedCellStyle,
  normalizeColumnWidths,
  normalizeRowHeights,
  readCellStyle,
  CELL_FONT_SIZE,
  paddingOf,
  resolveCellBorders,
} from "#protocol/slides/tables.ts";
import { fontStack } from "../fonts.ts";
import { outlineBorder } from "../strokes.ts";
import { SlideHtml } from "../text/slideHtml.tsx";
import { isOpenCell } from "./cells.ts";

export interface TableGridProps {
  element: SlideTableElement;
  /** Draws cells that aren't as they are read; nothing for the others. */
  renderCell?: (cell: SlideTableCell) => ReactNode;
  /**
   * Asked by place and not by id. Left out, no cell is marked.
   */
  isMarked?: (row: number, column: number) => boolean;
}

/** A table as it looks everywhere. Each cell has its place in `data-row` and `data-column`. */
export function TableGrid({ element, renderCell, isMarked }: TableGridProps) {
  const { data, height, colWidths, rowHeights, cellMinHeight } = element;
  const columns = getTableColumnCount(data);
  // Without usable widths no `col` is drawn, and the browser shares out the columns by itself.
  const widths = normalizeColumnWidths(colWidths, columns) ?? [];
  // A row's height in an HTML table is a minimum: longer words still push the row higher, which is
  // what the editor measures to let the table grow.
  const heights = normalizeRowHeights(rowHeights, data.length, {
    totalHeight: height,
    minHeight: cellMinHeight,
  });
  return (
    <table className="kivslide-table">
      <colgroup>
        {widths.map((width, at) => (
          <col key={at} style={{ width: `${width * 100}%` }} />
        ))}
      </colgroup>
      <tbody>
        {data.map((cells, row) => (
          <tr key={row} style={{ height: heights?.[row] }}>
            {cells.map(
              (cell, column) =>
                isOpenCell(cell) && (
                  <TableCell
                    key={cell.id}
                    cell={cell}
                    row={row}
                    column={column}
                    rows={data.length}
                    columns={columns}
                    theme={element.theme}
                    outline={element.outline}
                    borders={element.borders}
                    isMarked={isMarked?.(row, column)}
                    content={renderCell?.(cell)}
                  />
                ),
            )}
          </tr>
        ))}
      </tbody>
    </table>
  );
}

interface TableCellProps extends Pick<SlideTableElement, "theme" | "outline" | "borders"> {
  cell: SlideTableCell;
  row: number;
  column: number;
  rows: number;
  columns: number;
  isMarked: boolean | undefined;
  /**
   * Null or undefined lets the cell show its stored words.
   */
  content: ReactNode;
}

/**
 * Gets the results of the two callbacks and not the callbacks themselves, which the editor makes
 * anew at each drawing. So a cell whose mark, content and data are the same is not drawn again
 * while others change.
 */
const TableCell = memo(function TableCell({
  cell,
  row,
  column,
  isMarked,
  content,
  ...table
}: TableCellProps) {
  // A mark of false is turned into undefined to leave the attribute out; React would write "false"
  // into it, and a selector for the attribute would still match. Rich text goes before plain text
  // where a cell has both.
  return (
    <td
      data-row={row}
      data-column={column}
      data-marked={isMarked || undefined}
      colSpan={cell.colspan ?? 1}
      rowSpan={cell.rowspan ?? 1}
      style={cellStyle(cell, row, column, table)}
    >
      {content ??
        (cell.richText ? (
          <SlideHtml className="kivslide-cell-text" html={cell.richText} />
        ) : (
          <div className="kivslide-cell-text">{cell.text}</div>
        ))}
    </td>
  );
});

function cellStyle(
  cell: SlideTableCell,
  row: number,
  column: number,
  {
    rows,
    columns,
    theme,
    outline,
    borders,
  }: Omit<TableCellProps, "cell" | "row" | "column" | "isMarked" | "content">,
): CSSProperties {
  // Italic, underline, font, alignment and padding come from the cell's own style; background,
  // text colour and bold come from the themed one.
  const own = readCellStyle(cell);
  const colors = getTableThemeColors(theme);
  const themed = getThemedCellStyle(cell, row, column, rows, columns, theme, colors);
  const sides = resolveCellBorders({
    rowIdx: row,
    colIdx: column,
    totalRows: rows,
    totalCols: columns,
    cell,
    outline,
    borders,
    fallbackInsideHColor: colors.borderBottomColor,
    fallbackInsideVColor: colors.borderRightColor,
  });
  // The cell's own borders win side by side: a cell that sets only its top keeps the other three
  // as resolved from the table.
  const { top, right, bottom, left } = { ...sides, ...own.cellBorders };
  return {
    ...paddingOf(own),
    background: cssColor(themed.bgColor),
    color: cssColor(themed.textColor),
    fontWeight: themed.bold ? 600 : undefined,
    fontStyle: own.italic ? "italic" : undefined,
    textDecoration: own.underline ? "underline" : undefined,
    fontSize: `${own.fontSize ?? CELL_FONT_SIZE}pt`,
    fontFamily: fontStack(own.fontName),
    textAlign: own.align,
    verticalAlign: own.verticalAlign ?? "middle",
    borderTop: borderOf(top),
    borderRight: borderOf(right),
    borderBottom: borderOf(bottom),
    borderLeft: borderOf(left),
  };
}

/** The border of a cell's side. Tables within words have lines by themselves. */
const borderOf = (side: BorderSide | undefined) => (side && side.width > 0 ? outlineBorder(side) : "none");
