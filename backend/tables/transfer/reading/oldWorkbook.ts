import { type CellObject, type DenseWorkSheet, read } from "@e965/xlsx";
import { meaningOfFormat, textOfNumber } from "./numberFormats.ts";
import { type FileCell, type FileFacts, type TakeRow, UnreadFile } from "./rows.ts";

/** Reads a workbook of the form that programs wrote until 2007: these hold no more than 65,536 rows. */
export function readOldWorkbook(bytes: Uint8Array, wanted: string | undefined, take: TakeRow): FileFacts {
  // a newer one with a password lies in a file of this form
  if (new TextDecoder("utf-16le").decode(bytes).includes("EncryptedPackage"))
    throw new UnreadFile("FILE_LOCKED");
  const workbook = open(bytes);
  const isHidden = (index: number) => Boolean(workbook.Workbook?.Sheets?.[index]?.Hidden);
  const shown = workbook.SheetNames.filter((_, index) => !isHidden(index));
  const sheetNames = shown.length > 0 ? shown : workbook.SheetNames;
  const name = wanted ?? sheetNames[0];
  const sheet = name === undefined ? undefined : (workbook.Sheets[name] as DenseWorkSheet | undefined);
  if (name === undefined || !sheet) throw new UnreadFile("SHEET_GONE");

  const from1904 = workbook.Workbook?.WBProps?.date1904 === true;
  for (const [index, cells = []] of (sheet["!data"] ?? []).entries()) {
    const row = Array.from(cells, (cell) => valueOf(cell, from1904));
    if (row.some((cell) => cell !== null) && take(row, index + 1) === false) break;
  }
  return { sheetNames, sheetName: name, problems: [], isCommaLikely: false };
}

function open(bytes: Uint8Array) {
  try {
    return read(bytes, { type: "buffer", dense: true, cellNF: true, cellText: false, cellHTML: false });
  } catch (error) {
    const isLocked = /password|encrypt/i.test(String(error));
    throw new UnreadFile(isLocked ? "FILE_LOCKED" : "FILE_DAMAGED", error);
  }
}

function valueOf(cell: CellObject | undefined, from1904: boolean): FileCell {
  if (!cell || cell.t === "z" || cell.t === "e" || cell.v === undefined || cell.v === "") return null;
  if (typeof cell.v !== "number") return cell.v;
  const meaning = meaningOfFormat(0, cell.z === undefined ? undefined : String(cell.z));
  return meaning === "number" ? cell.v : textOfNumber(cell.v, meaning, from1904);
}
