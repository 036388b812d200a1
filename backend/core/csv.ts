type CsvCell = string | number | boolean | null | undefined;

/** Without it, spreadsheet programs read the file as something else than UTF-8. */
export const CSV_BEGIN = "\uFEFF";

/**
 * A line of a file for spreadsheet programs. They would calculate texts that begin like a formula: these get a "'",
 * which `withoutGuard` takes off again.
 */
export const csvLine = (cells: readonly CsvCell[]): string => `${cells.map(csvCell).join(",")}\r\n`;

function csvCell(cell: CsvCell): string {
  if (cell === null || cell === undefined) return "";
  if (typeof cell !== "string") return String(cell);
  const text = RISKY.test(cell) && !FIGURES.test(cell) ? `'${cell}` : cell;
  return /[",\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text;
}

export const withoutGuard = (text: string): string =>
  text.startsWith("'") && RISKY.test(text) ? text.slice(1) : text;

/** Also what begins with a "'" before it, so that this one stays. */
const RISKY = /^'*[=+\-@\t\r]/;
/** "-5" and "+49 30 123". */
const FIGURES = /^[+-][\d\s().,/-]*%?$/;
