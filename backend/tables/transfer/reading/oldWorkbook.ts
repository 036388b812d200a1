/*
 * Reads one sheet of a workbook with the xlsx library, from bytes or from text, and hands its rows
 * to `take`. Both entry points parse through `open`, which tells locked files from damaged ones,
 * and then let `takeSheet` choose the sheet and walk its rows. Facts such as errors and number
 * looks gather during that walk and are returned after it.
 */
import {
  type CellObject,
  type DenseWorkSheet,
  type ParsingOptions,
  type Range,
  read,
  type WorkBook,
} from "@e965/xlsx";
import { fillJoined } from "./joinedCells.ts";
import { lookOfFormat, meaningOfFormat, noteLook, textOfNumber } from "./numberFormats.ts";
import { type FileCell, type FileFacts, type NumberLook, type TakeRow, UnreadFile } from "./rows.ts";

/** Reads a workbook of the form that programs wrote until 2007, with 65,536 rows at most, or one of LibreOffice. */
export function readOldWorkbook(bytes: Uint8Array, wanted: string | undefined, take: TakeRow): FileFacts {
  // a newer one with a password lies in a file of this form
  if (new TextDecoder("utf-16le").decode(bytes).includes("EncryptedPackage"))
    throw new UnreadFile("FILE_LOCKED");
  return { ...takeSheet(open(bytes, { type: "buffer" }), wanted, take), hasTypes: true };
}

/** Numbers and days on a page are those that people read there. */
export function readWrittenWorkbook(
  text: string,
  kind: "workbook" | "page",
  wanted: string | undefined,
  take: TakeRow,
): FileFacts {
  const isPage = kind === "page";
  if (isPage && !/<table\b/i.test(text)) throw new UnreadFile("FILE_KIND_UNSUPPORTED");
  // For a page, `raw` keeps the library from turning texts into numbers or days.
  return { ...takeSheet(open(text, { type: "string", raw: isPage }), wanted, take), hasTypes: !isPage };
}

function takeSheet(workbook: WorkBook, wanted: string | undefined, take: TakeRow): FileFacts {
  const isHidden = (index: number) => Boolean(workbook.Workbook?.Sheets?.[index]?.Hidden);
  const shown = workbook.SheetNames.filter((_, index) => !isHidden(index));
  // Hidden sheets are left out, unless all are hidden. A wanted sheet is still looked up among all
  // of them.
  const sheetNames = shown.length > 0 ? shown : workbook.SheetNames;
  const name = wanted ?? sheetNames[0];
  const sheet = name === undefined ? undefined : (workbook.Sheets[name] as DenseWorkSheet | undefined);
  if (name === undefined || !sheet) throw new UnreadFile("SHEET_GONE");

  const from1904 = workbook.Workbook?.WBProps?.date1904 === true;
  const looks = new Map<number, Set<NumberLook>>();
  const formats = new Map<string, NumberLook>();
  // The library counts rows from 0, while `take` gets them from 1.
  const joined = ((sheet["!merges"] as Range[] | undefined) ?? []).map(({ s, e }) => ({
    column: s.c,
    first: s.r + 1,
    last: e.r + 1,
  }));
  const takeWhole = fillJoined(joined, take);
  let [errors, firstError] = [0, 0];
  for (const [index, cells = []] of (sheet["!data"] ?? []).entries()) {
    // Unlike `map`, `Array.from` also visits the holes of a sparse row, so that missing cells
    // become null.
    const row = Array.from(cells, (cell, column) => {
      // Errors in rows 3 and 7 give row 3 and a count of 2; the cells themselves become null.
      if (cell?.t === "e" && ++errors === 1) firstError = index + 1;
      if (cell?.t === "n") noteLook(looks, column, lookOf(String(cell.z ?? "")));
      return valueOf(cell, from1904);
    });
    // Blank rows are passed over, but still count in the row numbers.
    if (row.some((cell) => cell !== null) && takeWhole(row, index + 1) === false) break;
  }
  function lookOf(code: string): NumberLook {
    // Each format yields one shared object, so the sets in `looks`, which compare by identity,
    // hold it once per column.
    const look = formats.get(code) ?? lookOfFormat(0, code);
    formats.set(code, look);
    return look;
  }
  const problems = errors > 0 ? [{ code: "errors_in_cells", row: firstError, count: errors } as const] : [];
  const holdsCells = (other: string) =>
    (workbook.Sheets[other] as DenseWorkSheet | undefined)?.["!data"]?.some((row) => row?.length > 0);
  // Only when nobody chose a sheet; the first is the one just read.
  const otherSheets = wanted === undefined ? sheetNames.slice(1).filter(holdsCells) : [];
  return { sheetNames, sheetName: name, otherSheets, problems, looks };
}

function open(file: Uint8Array | string, how: ParsingOptions): WorkBook {
  try {
    // `cellNF` keeps the format of each number in `z`, without which `valueOf` couldn't tell days
    // from plain numbers.
    return read(file, { ...how, dense: true, cellNF: true, cellText: false, cellHTML: false });
  } catch (error) {
    const isLocked = /password|encrypt/i.test(String(error));
    throw new UnreadFile(isLocked ? "FILE_LOCKED" : "FILE_DAMAGED", error);
  }
}

function valueOf(cell: CellObject | undefined, from1904: boolean): FileCell {
  if (!cell || cell.t === "z" || cell.t === "e" || cell.v === undefined || cell.v === "") return null;
  if (typeof cell.v !== "number") return cell.v;
  // The id 0 is a filler, as the library gives the format as a code. With "h:mm", 0.5 becomes
  // "12:00:00"; without a format it stays 0.5.
  const meaning = meaningOfFormat(0, cell.z === undefined ? undefined : String(cell.z));
  return meaning === "number" ? cell.v : textOfNumber(cell.v, meaning, from1904);
}
