import { type CellObject, type DenseWorkSheet, type Range, read, utils } from "@e965/xlsx";
import type { CutSheet } from "./cutSheet.ts";
import { cutWorkbook } from "./cutWorkbook.ts";
import { recalculateUncachedFormulas } from "./recalculate.ts";
import type { XlsxPreviewResult, XlsxPreviewSheet } from "./result.ts";

const MAX_PREVIEW_SHEETS = 20;
const MAX_PREVIEW_ROWS = 500;
/** A sheet as wide as they get shows fewer rows. */
const MAX_PREVIEW_CELLS = 500_000;

/** Dates without an order of their own show as people write them in `language`. */
export async function parseXlsxPreview(
  bytes: Uint8Array<ArrayBuffer>,
  language: string,
): Promise<XlsxPreviewResult> {
  refuseOtherFiles(bytes);
  const { archive, sheets: cutSheets } = await cutWorkbook(bytes);
  const workbook = read(archive, {
    type: "array",
    dense: true,
    cellDates: true,
    cellNF: true,
    // a formula without its result has a format all the same
    sheetStubs: true,
    cellHTML: false,
    // without a result, the reader would show them as 0
    cellFormula: cutSheets.size > 0,
    dateNF: shortDateFormat(language),
  });
  const sheetOf = (name: string) => workbook.Sheets[name] as DenseWorkSheet;
  const formulaCalculation = recalculateUncachedFormulas(
    [...cutSheets].flatMap(([name, cut]) => {
      const data = sheetOf(name)?.["!data"];
      return data ? [{ ...cut, data }] : [];
    }),
  );
  const names = workbook.SheetNames;
  return {
    sheets: names
      .slice(0, MAX_PREVIEW_SHEETS)
      .map((name) => previewSheet(name, sheetOf(name), cutSheets.get(name))),
    sheetsLimited: names.length > MAX_PREVIEW_SHEETS,
    formulaCalculation,
  };
}

/** The reader would take any text for a table. */
function refuseOtherFiles(bytes: Uint8Array<ArrayBuffer>) {
  const begin = [...bytes.subarray(0, 4)].map((byte) => byte.toString(16).padStart(2, "0")).join("");
  if (begin === "504b0304") return;
  if (begin !== "d0cf11e0") throw new Error("This is no workbook.");
  // a workbook with a password lies in a file of the older form
  if (new TextDecoder("utf-16le").decode(bytes).includes("EncryptedPackage"))
    throw new Error("This workbook has a password.");
  throw new Error("Unsupported file: CFB");
}

/** Whether a workbook can't be read for its older form, or one that looks like it. */
export function isOldSpreadsheetFormatError(error: unknown): boolean {
  return /CFB|OLE|CompObj|Unsupported file/i.test(error instanceof Error ? error.message : String(error));
}

function previewSheet(name: string, sheet: DenseWorkSheet | undefined, cut?: CutSheet): XlsxPreviewSheet {
  const data = sheet?.["!data"] ?? [];
  const size = cut ?? { ...sizeOf(data), lastRow: data.length };
  const ranges: Range[] = sheet?.["!merges"] ?? [];
  const merges = ranges.filter(({ s: start }) => formatPreviewCellValue(data[start.r]?.[start.c]));
  const totalRows = Math.min(
    size.lastRow,
    merges.reduce((most, { e: end }) => Math.max(most, end.r + 1), size.totalRows),
  );
  const maxCols = merges.reduce(
    (most, { s: start, e: end }) => (start.r < totalRows ? Math.max(most, end.c + 1) : most),
    size.maxCols,
  );
  const shownRows = Math.min(totalRows, MAX_PREVIEW_ROWS, Math.ceil(MAX_PREVIEW_CELLS / (maxCols || 1)));
  const cells = Array.from({ length: shownRows }, (_, row) =>
    Array.from({ length: maxCols }, (_, column) => formatPreviewCellValue(data[row]?.[column])),
  );
  fillMergedCells(cells, merges);
  const merged = merges.flatMap(({ s: start, e: end }) => {
    const rows = Math.min(end.r + 1, shownRows) - start.r;
    return rows > 0 ? { row: start.r, column: start.c, rows, columns: end.c - start.c + 1 } : [];
  });
  return { name, cells, totalRows, maxCols, merged };
}

/** A sheet's size up to its last cell that shows something. */
function sizeOf(data: readonly CellObject[][]): { totalRows: number; maxCols: number } {
  const widths = Array.from(
    data,
    (row = []) => row.findLastIndex((cell) => formatPreviewCellValue(cell) !== "") + 1,
  );
  return {
    totalRows: widths.findLastIndex((width) => width > 0) + 1,
    maxCols: widths.reduce((most, width) => Math.max(most, width), 0),
  };
}

function formatPreviewCellValue(cell: CellObject | undefined): string {
  if (!cell || cell.t === "z") return "";
  return cell.w ?? utils.format_cell(cell);
}

/** Has each cell of a merged range show what its first one holds. */
function fillMergedCells(rows: string[][], merges: readonly Range[]) {
  for (const { s: start, e: end } of merges) {
    const value = rows[start.r]?.[start.c];
    if (!value) continue;
    for (const row of rows.slice(start.r, end.r + 1)) {
      while (row.length <= end.c) row.push("");
      row.fill(value, start.c, end.c + 1);
    }
  }
}

/** Short dates stand in a workbook without an order: each program writes them as its person does. */
function shortDateFormat(language: string): string {
  const parts = new Intl.DateTimeFormat(language, { dateStyle: "short" }).formatToParts(Date.UTC(2027, 0, 2));
  return parts
    .map(({ type, value }) => {
      if (type === "year") return "yyyy";
      if (type === "month" || type === "day") return type[0]!.repeat(value.length);
      return `"${value}"`;
    })
    .join("");
}
