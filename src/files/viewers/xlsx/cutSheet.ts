import { unescapeXml } from "#protocol/unescapeXml.ts";
import { columnName, placeOf } from "#protocol/sheets/places.ts";
import { type Budget, UNPACKS_TO_TOO_MUCH } from "../../archive.ts";

/** The rows of a sheet that are worth reading, and what the whole has. */
export interface CutSheet {
  /** The sheet's file with fewer rows. */
  pieces: Uint8Array[];
  /** How many rows the sheet has up to its last value, as `maxCols` says it of columns. */
  totalRows: number;
  /** The number of the last row, also of one without any value. */
  lastRow: number;
  maxCols: number;
  /** The formulas without a result in the rows that were kept; empty where another cell has the same one. */
  formulas: { reference: string; formula: string }[];
  /** How many formulas have a result, wherever they stand. */
  cached: number;
  /** The number of cells without a value in rows that were left out. */
  unavailable: number;
  /** The place of the last text in use in the list that all sheets share. */
  lastSharedText: number;
  /** Whether the cells of a row are unknown, and not empty. */
  isLeftOut(row: number): boolean;
}

/** Formulas at the beginning may read far more rows than are shown. */
const WHOLE_ROWS = 10_000;
const MAX_ROW_LETTERS = 16_000_000;
/** Most rows that are read because formulas name them. */
const MAX_NAMED_ROWS = 20_000;

/** Reads a sheet while it is unpacked, and keeps its first rows and those that their formulas name. */
export async function cutSheet(
  text: AsyncIterable<string>,
  room: Budget,
  isUncalculated = false,
): Promise<CutSheet> {
  const sheet = createSheet(room, isUncalculated);
  let part: "before" | "rows" | "after" = "before";
  let rest = "";
  for await (const piece of text) {
    rest += piece;
    if (part === "before") {
      const begin = /<(?:\w+:)?sheetData\s*>/.exec(rest);
      if (begin) {
        sheet.keep(rest.slice(0, begin.index + begin[0].length));
        rest = rest.slice(begin.index + begin[0].length);
        part = "rows";
      }
    }
    if (part === "rows") {
      const end = takeRows(rest, sheet.takeRow);
      rest = rest.slice(end.at);
      if (end.isLast) part = "after";
    }
    if (part === "after") {
      sheet.keep(rest);
      rest = "";
    }
    if (rest.length > MAX_ROW_LETTERS) throw new Error(UNPACKS_TO_TOO_MUCH);
  }
  sheet.keep(rest);
  return sheet.sum();
}

/** Hands out all rows that are complete, each with the prefix of its tags, and says where the next one begins. */
function takeRows(
  text: string,
  take: (row: string, prefix: string) => void,
): { at: number; isLast: boolean } {
  const begin = /<\/?(?:\w+:)?(?:row|sheetData)(?=[\s/>])/g;
  let at = 0;
  for (;;) {
    begin.lastIndex = at;
    const found = begin.exec(text);
    if (!found) return { at, isLast: false };
    at = found.index;
    const [tag] = found;
    if (tag.endsWith("sheetData")) return { at, isLast: true };
    const close = text.indexOf(">", at);
    const isEmpty = text[close - 1] === "/";
    const end = close < 0 || isEmpty ? close : text.indexOf(`</${tag.slice(1)}>`, close);
    if (end < 0) return { at, isLast: false };
    const next = isEmpty ? end + 1 : end + tag.length + 2;
    take(text.slice(at, next), tag.slice(1, -"row".length));
    at = next;
  }
}

function createSheet(room: Budget, isUncalculated: boolean) {
  const encoder = new TextEncoder();
  const named = new Set<number>();
  const late = new Set<number>();
  const found = {
    pieces: new Array<Uint8Array>(),
    totalRows: 0,
    lastRow: 0,
    maxCols: 0,
    formulas: new Array<CutSheet["formulas"][number]>(),
    cached: 0,
    unavailable: 0,
    lastSharedText: -1,
  };
  let [count, current, lastWhole] = [0, 0, 0];

  const keep = (piece: string) => {
    room.bytes -= piece.length;
    // bytes of their own: a part of a text holds on to all that was read with it
    found.pieces.push(encoder.encode(piece));
  };

  return {
    keep,

    takeRow(row: string, prefix: string) {
      const number = Number(/^[^>]*?\sr="(\d+)"/.exec(row)?.[1]);
      current = number || current + 1;
      found.lastRow = Math.max(found.lastRow, current);
      const width = widthOf(row, prefix);
      if (width > 0) found.totalRows = current;
      found.maxCols = Math.max(found.maxCols, width);

      const formulas = formulasOf(row, prefix, current, isUncalculated);
      const open = formulas.filter(({ hasResult }) => !hasResult);
      found.cached += formulas.filter(({ formula, hasResult }) => formula && hasResult).length;
      const hasRoom = room.bytes > row.length;
      if (hasRoom && ++count <= WHOLE_ROWS) lastWhole = current;
      else if (hasRoom && named.has(current)) late.add(current);
      else {
        found.unavailable += open.length;
        return;
      }
      for (const { reference, formula } of open) {
        found.formulas.push({ reference, formula });
        nameRows(formula, named);
      }
      for (const [, place] of row.matchAll(/\st="s"[^>]*>\s*<(?:\w+:)?v>(\d+)/g))
        found.lastSharedText = Math.max(found.lastSharedText, Number(place));
      // those before it may be missing now
      keep(number ? row : row.replace(/^<[\w:]+/, (tag) => `${tag} r="${current}"`));
    },

    sum: (): CutSheet => ({
      ...found,
      isLeftOut: (row) => row > lastWhole && row <= found.totalRows && !late.has(row),
    }),
  };
}

/** How many columns a row has up to its last cell with a value, a text or a formula. */
function widthOf(row: string, prefix: string): number {
  let end = row.lastIndexOf(`</${prefix}v>`);
  // rarely behind the last value: searching from the end would read every row whole
  for (const close of [`</${prefix}is>`, `</${prefix}f>`])
    for (let at = row.indexOf(close, end + 1); at >= 0; at = row.indexOf(close, end + 1)) end = at;
  if (end < 0) return 0;
  const last = row.lastIndexOf(`<${prefix}c `, end);
  const reference = /^[^>]*?\sr="([A-Z]{1,3})\d/.exec(row.slice(last, end))?.[1];
  if (reference) return placeOf(reference).column + 1;
  return row.slice(0, end).split(new RegExp(`<${prefix}c[ >]`)).length - 1;
}

function formulasOf(row: string, prefix: string, number: number, isUncalculated: boolean) {
  if (!row.includes(`<${prefix}f`)) return [];
  let column = -1;
  return [...row.matchAll(CELL)].flatMap(([, attributes = "", content = ""]) => {
    const named = /\sr="([A-Z]{1,3})\d/.exec(attributes)?.[1];
    column = named ? placeOf(named).column : column + 1;
    const formula = FORMULA.exec(content);
    if (!formula) return [];
    const result = /<(?:\w+:)?v(?:\s[^>]*)?>([^<]+)/.exec(content)?.[1];
    const hasResult = result !== undefined && !(isUncalculated && result === "0");
    return { reference: `${columnName(column)}${number}`, formula: unescapeXml(formula[1] ?? ""), hasResult };
  });
}

const CELL = /<(?:\w+:)?c(\s[^>]*?)?(?:\/>|>([\s\S]*?)<\/(?:\w+:)?c>)/g;
const FORMULA = /<(?:\w+:)?f(?:\s[^>]*?)?(?:\/>|>([^<]*)<)/;

/** The rows of the cells that a formula reads. */
function nameRows(formula: string, named: Set<number>) {
  for (const [, from, to = from] of formula.matchAll(/\$?[A-Z]{1,3}\$?(\d+)(?::\$?[A-Z]{1,3}\$?(\d+))?/gi)) {
    const [first, last] = [Math.min(Number(from), Number(to)), Math.max(Number(from), Number(to))];
    if (last <= WHOLE_ROWS || last - first > MAX_NAMED_ROWS) continue;
    for (let row = first; row <= last && named.size < MAX_NAMED_ROWS; row++) named.add(row);
  }
}
