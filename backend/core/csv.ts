import type { DecimalSign } from "#protocol/tables/numberText.ts";

type CsvCell = string | number | boolean | null | undefined;

/** Begins a CSV file. Without it, spreadsheet programs read the file as something else than UTF-8. */
export const CSV_BEGIN = "\uFEFF";

/**
 * Writes lines of a file for spreadsheet programs. Where people write 1,5, these expect semicolons between the cells, and
 * take 1.5 for the first of May. They would calculate texts that begin like a formula: these get a "'", which
 * `withoutGuard` takes off again.
 */
export function csvLines(decimal: DecimalSign) {
  const separator = decimal === "," ? ";" : ",";
  const cellOf = (cell: CsvCell): string => {
    if (cell === null || cell === undefined) return "";
    if (typeof cell !== "string") return String(cell).replace(".", decimal);
    const text = RISKY.test(cell) && !FIGURES.test(cell) ? `'${cell}` : cell;
    return /["\r\n]/.test(text) || text.includes(separator) ? `"${text.replaceAll('"', '""')}"` : text;
  };
  return (cells: readonly CsvCell[]): string => `${cells.map(cellOf).join(separator)}\r\n`;
}

/** Lines of a CSV file for programs of all regions. */
export const csvLine = csvLines(".");

export const withoutGuard = (text: string): string =>
  text.startsWith("'") && RISKY.test(text) ? text.slice(1) : text;

/** Cells that spreadsheets would take for formulas, also with a "'" before them, so that this one stays. */
const RISKY = /^'*[=+\-@\t\r]/;
/** "-5" and "+49 30 123". */
const FIGURES = /^[+-][\d\s().,/-]*%?$/;
