import { isDash, numberIn } from "#protocol/tables/writtenValues.ts";
import { type FileCell, type FileProblem, type TakeRow, UnreadFile } from "./rows.ts";

const LOOKED_AT = 10;
/** The most columns that a file may have, as in workbooks. */
const MOST_COLUMNS = 16_384;

/**
 * Tells the names of the columns apart from the records below them. In workbooks a title often stands above them, in a
 * row of its own, and in many lists their total below them, which is no record.
 */
export function belowHeading(
  takeHeading: (names: readonly string[]) => void,
  takeRow: TakeRow,
): { take: TakeRow; end(): FileProblem[] } {
  let last: [cells: readonly FileCell[], row: number] | undefined;
  const takeRecord: TakeRow = (cells, row) => {
    const before = last;
    last = [cells, row];
    return before && takeRow(...before);
  };
  let first: [readonly FileCell[], number][] | undefined = [];
  const begin = () => {
    const rows = first!;
    first = undefined;
    if (rows.length === 0) return;
    const cells = rows.map(([each]) => each);
    const at = headingAt(cells);
    const names = cells[at]!.map(nameIn);
    const parts = partsBelow(names, cells.slice(at + 1));
    takeHeading(parts ? withParts(names, parts) : names);
    for (const [cells, row] of rows.slice(at + (parts ? 2 : 1)))
      if (takeRecord(cells, row) === false) return false;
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
    end() {
      if (first) begin();
      if (last && isTotal(last[0])) return [{ code: "total_left_out", row: last[1], count: 1 }];
      if (last) takeRow(...last);
      return [];
    },
  };
}

/** In the languages of the window, also as "Total TTC" and "Gesamtsumme:". */
const TOTAL =
  /^\s*(?:(?:grand|sub|sous)[ -]?)?(?:totals?|totales|totaux|sum(?:me|a)?|gesamt(?:summe|betrag)?|zwischensumme|somme|[合总總小]\s*[计計]|総計|합계|총계)(?:\s+(?:HT|TTC|g[eé]n[eé]ral|net(?:to)?|brut(?:to)?))?\s*:?\s*$/i;

/** "25건" and "80 名". */
const COUNT = /^\s*[\d,]+\s*[건명개件名人个個条條筆笔]\s*$/;

/** A word for a total, and besides nothing but numbers. */
export function isTotal(cells: readonly FileCell[]): boolean {
  const filled = cells.filter((cell) => cell !== null && cell !== "" && !isDash(String(cell)));
  const numbers = filled.filter(
    (cell) =>
      typeof cell === "number" ||
      (typeof cell === "string" &&
        (COUNT.test(cell) || (numberIn(cell) ?? numberIn(cell, true)) !== undefined)),
  );
  const word = filled.find((cell) => typeof cell === "string" && TOTAL.test(cell));
  return word !== undefined && numbers.length > 0 && numbers.length === filled.length - 1;
}

const nameIn = (cell: FileCell | undefined): string =>
  String(cell ?? "")
    .replace(/\s+/g, " ")
    .trim();

/**
 * The names of a second row, where the first names groups of columns, such as "Pressure" above "high" and "low". It has
 * names for all columns that the first leaves out, and figures below them.
 */
function partsBelow(
  names: readonly string[],
  [second = [], ...below]: readonly (readonly FileCell[])[],
): string[] | undefined {
  const parts = Array.from({ length: Math.max(names.length, second.length) }, (_, at) => {
    const name = nameIn(second[at]);
    // cells that are joined with those above say the same
    return name === names[at] ? "" : name;
  });
  const isNamed = parts.every((part, at) => part !== "" || Boolean(names[at]));
  const hasGap = parts.some((part, at) => part !== "" && !names[at]);
  const isWords = second.every((cell) => !cell || (typeof cell === "string" && !isFigure(cell)));
  const hasFigures = parts.some((part, at) => part !== "" && below.some((cells) => isFigure(cells[at])));
  // a record has something in its first column
  return names[0] && !parts[0] && isNamed && hasGap && isWords && hasFigures ? parts : undefined;
}

const isFigure = (cell: FileCell | undefined): boolean =>
  typeof cell === "number" || (typeof cell === "string" && /\d/.test(cell) && !/\p{L}/u.test(cell));

/** The name of a group stands before those of its columns only where these would occur twice. */
function withParts(names: readonly string[], parts: readonly string[]): string[] {
  let group = "";
  return parts.map((part, at) => {
    group = names[at] || group;
    if (!part) return group;
    const isTaken = parts.indexOf(part) !== parts.lastIndexOf(part) || names.includes(part);
    return isTaken ? `${group} ${part}` : part;
  });
}

export function headingAt(rows: readonly (readonly FileCell[])[]): number {
  const widths = rows.map((cells) => cells.filter((cell) => cell !== null && cell !== "").length);
  const most = Math.max(...widths);
  return widths.findIndex((width) => width >= most * 0.6);
}
