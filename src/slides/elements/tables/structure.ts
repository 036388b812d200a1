/*
 * Works out edits of a slide table as new values and leaves the given table as it was. The work is
 * done on rows: withLine and withoutLine add or take one and adjust the merged cells it crosses,
 * and the column edits reuse them by turning the grid before and after. A merged cell is an open
 * cell with spans at its top left and closed cells with spans of 0 beneath it. From a closed place
 * originOf leads back to the open cell, on which ranges, inserting and deleting rely.
 */
import { SLIDE_LIMITS } from "#protocol/api/slide.ts";
import type { Box } from "#protocol/slides/boxes.ts";
import { createElementId } from "#protocol/slides/ids.ts";
import type { SlideTableCell, SlideTableElement } from "#protocol/slides/model.ts";
import { normalizeColumnWidths, normalizeRowHeights } from "#protocol/slides/tables.ts";
import { type CellPosition, isOpenCell } from "./cells.ts";

/** Rows and columns that come and go, cells that become one and fall apart again. Nobody's words are lost in it. */

type Rows = readonly (readonly SlideTableCell[])[];
/**
 * Holds only the fields to replace, so that it can be spread over the table, as pasteCells does
 * while it grows one.
 */
export type TableChange = Partial<
  Pick<SlideTableElement, "data" | "colWidths" | "rowHeights" | "width" | "height">
>;

/** A change of a table; answers nothing where it can't be done. */
export type TableEdit = (table: SlideTableElement) => TableChange | undefined;

/** A range of cells. Both corners belong to it. */
export interface CellRange {
  /**
   * Counted from 0. A single cell has equal top and bottom and equal left and right, so a size is
   * always the difference plus 1.
   */
  top: number;
  left: number;
  bottom: number;
  right: number;
}

// ---- Rows and columns: nothing where the table would become larger than one may be

const hasRoomFor = ({ data }: SlideTableElement, rows: number, columns: number): boolean =>
  Math.max(rows, data.length) * Math.max(columns, data[0]?.length ?? 0) <= SLIDE_LIMITS.cellsOfTable;

/**
 * The row goes in before `at`; the number of rows puts it at the end. It takes the height of the
 * row that stood there, or else of the last one, and the table grows by as much.
 */
export function insertRow(table: SlideTableElement, at: number): TableChange | undefined {
  // The 0 lets the table's own number of columns count, as the larger of both is taken.
  if (!hasRoomFor(table, table.data.length + 1, 0)) return undefined;
  const heights = heightsOf(table);
  const height = heights[at] ?? heights.at(-1) ?? table.cellMinHeight;
  return {
    data: withLine(table.data, at),
    rowHeights: heights.toSpliced(at, 0, height),
    height: table.height + height,
  };
}

/**
 * Does with a turned grid what insertRow does. Widths are handled in pixels and become shares
 * again at the end: 200 and 100 with a column put in at 0 become 200, 200 and 100, in a table of
 * 500 instead of 300.
 */
export function insertColumn(table: SlideTableElement, at: number): TableChange | undefined {
  if (!hasRoomFor(table, 0, (table.data[0]?.length ?? 0) + 1)) return undefined;
  const widths = widthsOf(table);
  const width = widths[at] ?? widths.at(-1) ?? table.width;
  const changed = widths.toSpliced(at, 0, width);
  return {
    data: turned(withLine(turned(table.data), at)),
    colWidths: normalizeColumnWidths(changed, changed.length)!,
    width: table.width + width,
  };
}

/** The words of other cells, from a place on. The table grows by what has no room in it. */
export function pasteCells(
  table: SlideTableElement,
  [top, left]: CellPosition,
  pasted: readonly (readonly string[])[],
  /** Somebody else is writing there. */
  isTaken: (cell: SlideTableCell) => boolean = () => false,
): TableChange | undefined {
  let grown = table;
  // The first pasted row gives the width, so the others must be as long.
  const [height, width] = [top + pasted.length, left + (pasted[0]?.length ?? 0)];
  // Has to come before the loops. A refused insert answers undefined, which spreads to nothing, so
  // the table would stay as small as it was and the loop would never end.
  if (!hasRoomFor(table, height, width)) return undefined;
  while (grown.data.length < height) grown = { ...grown, ...insertRow(grown, grown.data.length) };
  while (grown.data[0]!.length < width) grown = { ...grown, ...insertColumn(grown, grown.data[0]!.length) };
  const range = { top, left, bottom: height - 1, right: width - 1 };
  const data = changeCells(grown.data, range, (cell, row, column) => {
    // Closed cells and those in use stay as they are, and the words around them keep their own
    // places.
    if (!isOpenCell(cell) || isTaken(cell)) return cell;
    // The old rich text has to go, as the cell editor prefers it to the text and would show the
    // former words.
    const { richText: _before, ...rest } = cell;
    return { ...rest, text: pasted[row - top]![column - left]! };
  });
  const { colWidths, rowHeights, width: wide, height: high } = grown;
  return { data, colWidths, width: wide, height: high, ...(rowHeights && { rowHeights }) };
}

/** Deletes rows; answers nothing when none would be left. */
export function deleteRows(table: SlideTableElement, { top, bottom }: CellRange): TableChange | undefined {
  const heights = heightsOf(table);
  const count = bottom - top + 1;
  if (count >= heights.length) return undefined;
  return {
    data: withoutLines(table.data, top, count),
    rowHeights: heights.toSpliced(top, count),
    height: table.height - sum(heights.slice(top, bottom + 1)),
  };
}

/**
 * Answers nothing when no column would be left. The new width is the sum of the columns that stay.
 */
export function deleteColumns(table: SlideTableElement, { left, right }: CellRange): TableChange | undefined {
  const widths = widthsOf(table);
  const count = right - left + 1;
  if (count >= widths.length) return undefined;
  const rest = widths.toSpliced(left, count);
  return {
    data: turned(withoutLines(turned(table.data), left, count)),
    colWidths: normalizeColumnWidths(rest, rest.length)!,
    width: sum(rest),
  };
}

/** Moves the line after a column: its neighbour gives the room, or the table becomes wider after the last one. */
export function resizeColumn(table: SlideTableElement, column: number, by: number): TableChange {
  const widths = widthsOf(table);
  const [own = 0, next] = [widths[column], widths[column + 1]];
  // The last column has no neighbour to take from, so nothing limits how wide it becomes.
  const most = next === undefined ? Infinity : next - LEAST_PX;
  // Keeps both columns at 16 px or more: with 100 and 50, a move by 60 is held at 34 and one by
  // -90 at -84.
  const change = Math.max(LEAST_PX - own, Math.min(most, by));
  const changed = widths.map((width, at) =>
    at === column ? width + change : at === column + 1 ? width - change : width,
  );
  return { colWidths: normalizeColumnWidths(changed, changed.length)!, width: sum(changed) };
}

/** Moves the line below a row, and all rows after it. */
export function resizeRow(table: SlideTableElement, row: number, by: number): TableChange {
  const heights = heightsOf(table);
  // `with` copies the heights and throws for a row that doesn't exist. The other rows keep their
  // heights, so the table's height changes by the same amount.
  const changed = heights.with(row, Math.max(LEAST_PX, heights[row]! + by));
  return { rowHeights: changed, height: sum(changed) };
}

/**
 * The least width or height that resizing leaves to a column or row.
 */
const LEAST_PX = 16;

const sum = (sizes: readonly number[]) => sizes.reduce((all, size) => all + size, 0);

/** The heights of a table's rows in pixels, as they are drawn. */
export const heightsOf = ({ data, rowHeights, height, cellMinHeight }: SlideTableElement): number[] =>
  normalizeRowHeights(rowHeights, data.length, { totalHeight: height, minHeight: cellMinHeight }) ?? [];

/**
 * Widths are stored as shares of the table's width, so 0.25 of 400 px is 100 px. The first row
 * tells how many columns there are, as all rows are taken to be equally long.
 */
export const widthsOf = ({ data, colWidths, width }: SlideTableElement): number[] =>
  (normalizeColumnWidths(colWidths, data[0]?.length ?? 0) ?? []).map((share) => share * width);

/** The place of a cell on its table, by the sizes that this has stored. */
export function cellBox(table: SlideTableElement, cellId: string): Box | undefined {
  const row = table.data.findIndex((cells) => cells.some(({ id }) => id === cellId));
  // An unknown id gives row -1, where there are no cells, and so ends in column -1 and no box.
  const column = table.data[row]?.findIndex(({ id }) => id === cellId) ?? -1;
  // A merged cell adds up the sizes of all it spans. A closed one has spans of 0 and so a box
  // without width or height.
  const { colspan = 1, rowspan = 1 } = table.data[row]?.[column] ?? {};
  if (column < 0) return undefined;
  const [widths, heights] = [widthsOf(table), heightsOf(table)];
  return {
    x: sum(widths.slice(0, column)),
    y: sum(heights.slice(0, row)),
    width: sum(widths.slice(column, column + colspan)),
    height: sum(heights.slice(row, row + rowspan)),
  };
}

/** Columns as rows. */
function turned(rows: Rows): SlideTableCell[][] {
  const columns = rows[0]?.length ?? 0;
  return Array.from({ length: columns }, (_, column) =>
    rows.map((row) => {
      const cell = row[column]!;
      const { colspan, rowspan } = cell;
      // The spans change places with the axes: 2 across and 1 down become 1 across and 2 down.
      // Equal ones, also when both are missing, need no new cell.
      return colspan === rowspan ? cell : withSpans(cell, rowspan ?? 1, colspan ?? 1);
    }),
  );
}

/**
 * One by one is stored as no spans at all, so a cell taken apart has the same form as one never
 * merged. Zero by zero marks a closed cell.
 */
function withSpans(cell: SlideTableCell, colspan: number, rowspan: number): SlideTableCell {
  const { colspan: _across, rowspan: _down, ...rest } = cell;
  return colspan === 1 && rowspan === 1 ? rest : { ...rest, colspan, rowspan };
}

/**
 * Takes over only the style, no words or spans. The id must be its own, since cellBox finds cells
 * by it.
 */
const newCell = (like?: SlideTableCell): SlideTableCell => ({
  id: createElementId(),
  text: "",
  ...(like?.style && { style: like.style }),
});

function withLine(rows: Rows, at: number): SlideTableCell[][] {
  const changed = rows.map((row) => [...row]);
  const added = (rows[0] ?? []).map((_, column) => {
    // A row at the end crosses nothing, so no merged cell has to grow.
    const origin = at < rows.length ? originOf(rows, at, column) : undefined;
    // Only a cell that begins above the new row is crossed by it; one that begins at `at` just
    // moves down.
    const isWithin = origin !== undefined && origin[0] < at;
    // The look comes from the row above, or for a new first row from the one that was first.
    const made = newCell(rows[at - 1]?.[column] ?? rows[at]?.[column]);
    if (!isWithin) return made;
    // the merged cell grows by the new row, once
    const [row, first] = origin;
    if (first === column) {
      const cell = rows[row]![first]!;
      changed[row]![first] = withSpans(cell, cell.colspan ?? 1, (cell.rowspan ?? 1) + 1);
    }
    // The new place lies beneath the merged cell and is closed, but it keeps an id and a style for
    // when the cell is split.
    return withSpans(made, 0, 0);
  });
  return changed.toSpliced(at, 0, added);
}

function withoutLines(rows: Rows, from: number, count: number): SlideTableCell[][] {
  let changed = rows.map((row) => [...row]);
  // The index stays the same, because after each step the next row has moved up to it. Going one
  // by one lets a merged cell shrink or move down each time.
  for (let left = count; left > 0; left--) changed = withoutLine(changed, from);
  return changed;
}

function withoutLine(rows: Rows, at: number): SlideTableCell[][] {
  const changed = rows.map((row) => [...row]);
  for (const column of rows[at]!.keys()) {
    const [row, first] = originOf(rows, at, column) ?? [at, column];
    const cell = rows[row]![first]!;
    const rowspan = cell.rowspan ?? 1;
    // A merged cell is dealt with once, at its first column. Cells of one row need nothing, as
    // they go with the row.
    if (first !== column || rowspan < 2) continue;
    // In "a1×2 b / . c", deleting the first row puts "a" with its words and id where the closed
    // cell was. The next row exists, since the cell spans at least two.
    const shorter = withSpans(cell, cell.colspan ?? 1, rowspan - 1);
    // what began in the row that goes begins in the next one
    changed[row === at ? at + 1 : row]![first] = shorter;
  }
  // Taken out last, so that the row numbers in the loop hold.
  return changed.toSpliced(at, 1);
}

// ---- Merged cells

/** The cell that people see at this place. */
export function originOf(rows: Rows, row: number, column: number): CellPosition | undefined {
  // Looks upwards and to the left for the nearest open cell whose spans reach the place. An open
  // cell finds itself in the first step; one at [0, 0] with 2 by 2 covers [1, 1], as 0 + 2 is more
  // than 1 both ways.
  for (let up = row; up >= 0; up--)
    for (let left = column; left >= 0; left--) {
      const cell = rows[up]?.[left];
      if (isOpenCell(cell) && up + (cell.rowspan ?? 1) > row && left + (cell.colspan ?? 1) > column)
        return [up, left];
    }
  return undefined;
}

/** Between two cells, with all of each merged one that it touches. */
export function rangeBetween(rows: Rows, one: CellPosition, other: CellPosition): CellRange {
  let range: CellRange = {
    top: Math.min(one[0], other[0]),
    left: Math.min(one[1], other[1]),
    bottom: Math.max(one[0], other[0]),
    right: Math.max(one[1], other[1]),
  };
  // A wider range can touch further merged cells, so this repeats until a pass changes nothing.
  for (;;) {
    const wider = cellsIn(range).reduce((all, [row, column]) => {
      const [top, left] = originOf(rows, row, column) ?? [row, column];
      // A closed cell without an origin has spans of 0 and yields top - 1, which the maximum below
      // ignores.
      const { rowspan = 1, colspan = 1 } = rows[top]?.[left] ?? {};
      return {
        top: Math.min(all.top, top),
        left: Math.min(all.left, left),
        bottom: Math.max(all.bottom, top + rowspan - 1),
        right: Math.max(all.right, left + colspan - 1),
      };
    }, range);
    // Compared side by side, since the pass builds new objects even when the numbers are the same.
    if (Object.entries(wider).every(([side, place]) => range[side as keyof CellRange] === place))
      return range;
    range = wider;
  }
}

/**
 * Row by row and from left to right, which is also the order in which mergeCells joins the words.
 */
export function cellsIn({ top, left, bottom, right }: CellRange): CellPosition[] {
  const places: CellPosition[] = [];
  for (let row = top; row <= bottom; row++)
    for (let column = left; column <= right; column++) places.push([row, column]);
  return places;
}

export const isWithin = ({ top, left, bottom, right }: CellRange, row: number, column: number): boolean =>
  row >= top && row <= bottom && column >= left && column <= right;

/** The first one gets the words of all. */
export function mergeCells(rows: Rows, range: CellRange): SlideTableCell[][] {
  // The range must lie within the rows and hold merged cells whole, as rangeBetween gives it.
  // Otherwise closed cells could be left outside without their open one.
  const cells = cellsIn(range).map(([row, column]) => rows[row]![column]!);
  // Blank cells are left out, so that they add no empty lines.
  const written = cells.filter(({ text }) => text.trim());
  // One cell with rich text is enough to keep it for all; the plain ones become paragraphs, so
  // that their words aren't missing there.
  const richText = written.some((cell) => cell.richText)
    ? written.map((cell) => cell.richText ?? paragraphsOf(cell.text)).join("")
    : undefined;
  return changeCells(rows, range, (cell, row, column) => {
    const { richText: _own, ...rest } = cell;
    if (row !== range.top || column !== range.left) return withSpans({ ...rest, text: "" }, 0, 0);
    const merged = {
      ...rest,
      text: written.map(({ text }) => text).join("\n"),
      ...(richText && { richText }),
    };
    // Both ends belong to the range, so columns 0 to 1 make a colspan of 2.
    return withSpans(merged, range.right - range.left + 1, range.bottom - range.top + 1);
  });
}

/**
 * Opens each cell of the range. Words stay in the first cell of a merged one, as mergeCells
 * emptied the others.
 */
export const splitCells = (rows: Rows, range: CellRange): SlideTableCell[][] =>
  changeCells(rows, range, (cell) => withSpans(cell, 1, 1));

/**
 * The callback gets places in the table, not in the range, which is why pasteCells subtracts its
 * corner. Cells outside the range stay the same objects.
 */
export const changeCells = (
  rows: Rows,
  range: CellRange,
  change: (cell: SlideTableCell, row: number, column: number) => SlideTableCell,
): SlideTableCell[][] =>
  rows.map((cells, row) =>
    cells.map((cell, column) => (isWithin(range, row, column) ? change(cell, row, column) : cell)),
  );

// ---- Words

const ENTITIES: Readonly<Record<string, string>> = { "&": "&amp;", "<": "&lt;", ">": "&gt;" };

/**
 * Signs that mean something in HTML are escaped, so "a < b" stays readable as words. An empty text
 * gives one empty paragraph.
 */
export const paragraphsOf = (text: string): string =>
  text
    .split("\n")
    .map((line) => `<p>${line.replace(/[&<>]/g, (sign) => ENTITIES[sign]!)}</p>`)
    .join("");

/** What a cell keeps of written HTML: its words, and how they look where that says something. */
export function writtenCell(cell: SlideTableCell, html: string): SlideTableCell {
  const { richText: _before, ...rest } = cell;
  const { body } = new DOMParser().parseFromString(html, "text/html");
  // Must happen before the text is read, as `textContent` gives nothing for a line break element.
  for (const end of body.querySelectorAll("br")) end.replaceWith("\n");
  const blocks = [...body.querySelectorAll("p, h1, h2, h3, h4, h5, h6, pre")];
  const text = blocks.map(({ textContent }) => textContent).join("\n");
  // Only bare paragraph and break tags count as plain. A paragraph with an attribute, such as an
  // alignment, doesn't match, so its HTML is kept.
  const isPlain = !/<(?!\/?(?:p|br)>)/i.test(html);
  return isPlain ? { ...rest, text } : { ...rest, text, richText: html };
}
