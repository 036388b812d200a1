import { type FileCell, type TakeRow, UnreadFile } from "./rows.ts";

const LOOKED_AT = 10;
/** The most columns that a file may have, as in workbooks. */
const MOST_COLUMNS = 16_384;

/**
 * Tells the names of the columns apart from the records below them. In workbooks a title often stands above them, in a
 * row of its own.
 */
export function belowHeading(
  takeHeading: (names: readonly string[]) => void,
  takeRecord: TakeRow,
): { take: TakeRow; end(): void } {
  let first: [readonly FileCell[], number][] | undefined = [];
  const begin = () => {
    const rows = first!;
    first = undefined;
    if (rows.length === 0) return;
    const at = headingAt(rows.map(([cells]) => cells));
    takeHeading(
      rows[at]![0].map((cell) =>
        String(cell ?? "")
          .replace(/\s+/g, " ")
          .trim(),
      ),
    );
    for (const [cells, row] of rows.slice(at + 1)) if (takeRecord(cells, row) === false) return false;
    return undefined;
  };
  return {
    take(cells, row) {
      if (cells.length > MOST_COLUMNS) throw new UnreadFile("FILE_TOO_LARGE");
      if (!first) return takeRecord(cells, row);
      first.push([cells.slice(), row]);
      return first.length < LOOKED_AT ? undefined : begin();
    },
    /** Ends a file, also one with fewer rows than a heading needs. */
    end: () => void (first && begin()),
  };
}

export function headingAt(rows: readonly (readonly FileCell[])[]): number {
  const widths = rows.map((cells) => cells.filter((cell) => cell !== null && cell !== "").length);
  const most = Math.max(...widths);
  return widths.findIndex((width) => width >= most * 0.6);
}
