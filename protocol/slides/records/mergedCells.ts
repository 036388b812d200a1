import { createElementId } from "../ids.ts";
import type { SlideTableCell } from "../model.ts";

/**
 * Cells in the form that tables have here: each row as long as all, and an empty place below each part of a merged cell.
 * Others write such rows shorter, as on web pages, or fill the places. A merged cell ends before words of others.
 */
export function withMergedCells(rows: readonly SlideTableCell[][], columns: number): SlideTableCell[][] {
  /** The cells that lie below a merged one. */
  const taken = rows.map(() => Array.from({ length: columns }, () => false));
  const isWhole = rows.map((cells) => cells.length === columns || cells.some(isPlace));
  const isFree = (row: number, column: number, width: number) =>
    taken[row] !== undefined &&
    column + width <= columns &&
    !taken[row].slice(column, column + width).includes(true);
  const hasWords = (row: number, from: number, to: number) =>
    isWhole[row] && rows[row]!.slice(from, to).some(({ text, richText }) => text.trim() || richText);

  return rows.map((cells, row) => {
    const given = cells.values();
    return Array.from({ length: columns }, (_, column): SlideTableCell => {
      const isTaken = taken[row]![column];
      const cell = (isTaken && !isWhole[row] ? undefined : given.next().value) ?? emptyCell();
      if (isTaken) return isPlace(cell) ? cell : { ...cell, colspan: 0 };
      const { colspan, rowspan, ...open } = cell;
      if (isPlace(cell)) return open;
      if (colspan === undefined && rowspan === undefined) return cell;
      let [width, height] = [1, 1];
      while (
        width < (colspan ?? 1) &&
        isFree(row, column, width + 1) &&
        !hasWords(row, column + width, column + width + 1)
      )
        width++;
      while (
        height < (rowspan ?? 1) &&
        isFree(row + height, column, width) &&
        !hasWords(row + height, column, column + width)
      )
        height++;
      for (let down = 0; down < height; down++) taken[row + down]!.fill(true, column, column + width);
      return {
        ...cell,
        ...(colspan !== undefined && { colspan: width }),
        ...(rowspan !== undefined && { rowspan: height }),
      };
    });
  });
}

const isPlace = ({ colspan = 1, rowspan = 1 }: SlideTableCell) => colspan < 1 || rowspan < 1;
const emptyCell = (): SlideTableCell => ({ id: createElementId(), text: "" });
