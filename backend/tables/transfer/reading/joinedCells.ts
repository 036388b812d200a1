import { placeOf } from "#protocol/sheets/places.ts";
import type { FileCell, TakeRow } from "./rows.ts";

/** Cells of a column that are joined over several rows, which count from 1 as in `TakeRow`. */
export interface JoinedCells {
  column: number;
  first: number;
  last: number;
}

/**
 * Gives each row what it shares with the ones above: a record says by itself whose it is, also once it stands elsewhere.
 * Numbers stay alone but in the first column, as a sum would count them again.
 */
export function fillJoined(joined: readonly JoinedCells[], take: TakeRow): TakeRow {
  if (joined.length === 0) return take;
  const later = joined.toSorted((one, other) => other.first - one.first);
  let open: (JoinedCells & { value: FileCell })[] = [];
  return (cells, row) => {
    open = open.filter(({ last }) => last >= row);
    const shared = open.filter(({ column }) => (cells[column] ?? null) === null);
    while (later.length > 0 && later.at(-1)!.first <= row) {
      const next = later.pop()!;
      const value = cells[next.column] ?? null;
      if (next.first === row && (typeof value === "string" || (next.column === 0 && value !== null)))
        open.push({ ...next, value });
    }
    if (shared.length === 0) return take(cells, row);
    const filled = cells.slice();
    for (const { column, value } of shared) {
      while (filled.length < column) filled.push(null);
      filled[column] = value;
    }
    return take(filled, row);
  };
}

const LIST = "mergeCells";
const LONGEST_LIST = 16 * 1024 * 1024;
const JOINED = /mergeCell\s[^>]*\bref="([A-Z]+\d+):[A-Z]+(\d+)"/g;

/** The joined cells of a workbook's sheet, which are listed behind all its rows. */
export async function joinedIn(sheet: AsyncIterable<Uint8Array>): Promise<JoinedCells[]> {
  let rest = Buffer.alloc(0);
  let list = "";
  for await (const piece of sheet) {
    if (list.length > LONGEST_LIST) break;
    if (list) list += Buffer.from(piece).toString("latin1");
    else {
      const bytes = Buffer.concat([rest, piece]);
      const at = bytes.indexOf(LIST);
      if (at >= 0) list = bytes.toString("latin1", at);
      // the list's name may begin in one piece and end in the next
      rest = bytes.subarray(-LIST.length);
    }
  }
  return Array.from(list.slice(0, LONGEST_LIST).matchAll(JOINED), ([, from = "", last]) => {
    const { column, row: first } = placeOf(from);
    return { column, first, last: Number(last) };
  }).filter(({ first, last }) => last > first);
}
