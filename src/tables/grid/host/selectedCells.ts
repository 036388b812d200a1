/*
 * Translates a grid selection into rows and columns that exist. One function gives the rectangle
 * around everything chosen; the others keep separate ranges apart and use the rectangle where the
 * selection has no ranges of their kind. All results are clamped to the present counts, because a
 * selection may reach past the end of the table.
 */
import type { IndexRange, SelectionValue } from "../engine/types.ts";

export interface SelectedCells {
  /** The rows from the first to the last chosen one, ends included. */
  rows: IndexRange;
  columns: IndexRange;
  /** Whether whole columns are chosen, or everything. */
  isWhole: boolean;
}

/** The rectangle around what is chosen; nothing when that is empty. */
export function selectedCells(
  { type, ranges }: SelectionValue,
  { rowCount, columnCount }: { rowCount: number; columnCount: number },
): SelectedCells | undefined {
  const [allRows, allColumns] = [
    [0, rowCount - 1],
    [0, columnCount - 1],
  ] as const;
  // From here on there is at least one range, one row and one column, which the assertions and the
  // clamping below rely on.
  if (type === "None" || ranges.length === 0 || rowCount === 0 || columnCount === 0) return undefined;
  const [first, last] = [ranges[0]!, ranges.at(-1)!];
  const around = spanOf(ranges.flat());
  if (type === "Rows") {
    const rows = clamped(around, rowCount);
    // A table with a single row doesn't count as whole when that row is chosen.
    const isWhole = rows[0] === 0 && rows[1] === rowCount - 1 && rowCount > 1;
    return { rows, columns: allColumns, isWhole };
  }
  if (type === "Columns") return { rows: allRows, columns: clamped(around, columnCount), isWhole: true };
  // For cells each range is a corner, column first and row second. The corners [3, 5] and [1, 2]
  // give rows 2 to 5 and columns 1 to 3, whichever was chosen first.
  return {
    rows: clamped(spanOf([first[1], last[1]]), rowCount),
    columns: clamped(spanOf([first[0], last[0]]), columnCount),
    isWhole: false,
  };
}

/** The chosen rows without those between them. */
export function selectedRows(selection: SelectionValue, rowCount: number): IndexRange[] {
  if (rowCount === 0) return [];
  if (selection.type === "Rows") return selection.ranges.map((range) => clamped(range, rowCount));
  // Just the rows are used, so one column is enough here. Chosen columns yield no rows.
  const cells =
    selection.type === "Cells" ? selectedCells(selection, { rowCount, columnCount: 1 }) : undefined;
  return cells ? [cells.rows] : [];
}

/** The chosen columns without those between them. */
export function selectedFields<Field>(selection: SelectionValue, fields: readonly Field[]): Field[] {
  // The row count of 1 merely keeps the result from being empty. Chosen rows yield every field.
  const cells = selectedCells(selection, { rowCount: 1, columnCount: fields.length });
  if (!cells) return [];
  const ranges = selection.type === "Columns" ? selection.ranges : [cells.columns];
  return fields.filter((_, column) => ranges.some(([from, to]) => from <= column && column <= to));
}

/**
 * Both ends count: [2, 4] and [7, 7] make 3 + 1 = 4. Ranges that overlap would be counted twice.
 */
export const countRows = (ranges: readonly IndexRange[]): number =>
  ranges.reduce((sum, [from, to]) => sum + to - from + 1, 0);

/**
 * Needs at least one number, since reduce without a start value throws on an empty list.
 */
const spanOf = (numbers: readonly number[]): IndexRange => [
  numbers.reduce((one, other) => Math.min(one, other)),
  numbers.reduce((one, other) => Math.max(one, other)),
];

/**
 * With a count of 10, [8, 12] becomes [8, 9], and a range entirely past the end becomes the last
 * index, [9, 9].
 */
const clamped = ([from, to]: IndexRange, count: number): IndexRange => [
  Math.max(0, Math.min(from, count - 1)),
  Math.max(0, Math.min(to, count - 1)),
];
