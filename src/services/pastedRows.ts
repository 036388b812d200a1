/** What a clipboard holds, as rows of cells. */
export interface PastedCell {
  text: string;
  /** The value itself of a cell that was copied here. Anybody may have written it. */
  value?: unknown;
}

export type PastedRows = readonly (readonly PastedCell[])[];

/** The longest text that is pasted as rows: more than this nobody means to paste. */
const MOST_CHARACTERS = 20_000_000;

/**
 * The rows of a pasted table. What a text without columns means depends on the cell that takes it: a long text takes all
 * lines for itself.
 */
export function readPaste(
  { text, html }: { text: string; html: string },
  isLongText: boolean,
): PastedCell[][] {
  if (text.length + html.length > MOST_CHARACTERS) throw new RangeError("too much to paste");
  const own = html.includes("data-norvane-cells") ? rowsOfHtml(html) : [];
  if (own.length > 0) return own;

  const all = parseTsv(text);
  const filled = all.filter(isFilled);
  const isNarrow = all.every((line) => line.length <= 1);
  // several columns without a gap say all by themselves
  const table = isNarrow || filled.length < all.length ? rowsOfHtml(html) : [];
  // an empty line is a row of a spreadsheet; in a list it only parts others
  const isWholeTable = table.length === all.length;
  const lines = isWholeTable ? all : filled;
  if (isNarrow && (lines.length === 0 || table.some((row) => row.length > 1))) return table;
  if (!isNarrow || isWholeTable) return toCells(lines);
  const separated = rowsOfCsv(text);
  if (separated.length > 0) return toCells(separated);
  const isOneCell = isLongText && /[\r\n]/.test(text);
  return isOneCell ? [[{ text: text.replaceAll(/\r\n?/g, "\n") }]] : toCells(lines);
}

const isFilled = (row: readonly string[]) => row.some((cell) => cell !== "");

const toCells = (rows: readonly string[][]): PastedCell[][] =>
  rows.map((row) => row.map((text) => ({ text })));

/**
 * Reads cells as spreadsheets write them: those with tabs and line breaks stand in quotation marks. Marks within a cell
 * are its own, as in `5" pipe`.
 */
export const parseTsv = (text: string): string[][] => parseSeparated(text, "\t");

/** Writes cells for other programs, as `parseTsv` reads them. */
export const writeTsv = (rows: readonly (readonly string[])[]): string =>
  rows.map((row) => row.map(quoted).join("\t")).join("\n");

const quoted = (cell: string) => (/^"|[\t\r\n]/.test(cell) ? `"${cell.replaceAll('"', '""')}"` : cell);

function parseSeparated(text: string, separator: string): string[][] {
  const rows: string[][] = [];
  let row: string[] = [];
  let at = 0;
  while (at < text.length) {
    const quoted = text[at] === '"' ? endOfQuoted(text, at, separator) : undefined;
    let end = quoted ?? at;
    while (end < text.length && !isEndOfCell(text[end], separator)) end++;
    row.push(quoted ? text.slice(at + 1, end - 1).replaceAll('""', '"') : text.slice(at, end));
    at = end + 1;
    if (text[end] === separator && at < text.length) continue;
    if (text[end] === separator) row.push("");
    if (text[end] === "\r" && text[at] === "\n") at++;
    rows.push(row);
    row = [];
  }
  return rows;
}

const isEndOfCell = (letter: string | undefined, separator: string) =>
  letter === separator || letter === "\n" || letter === "\r";

/** Where a quoted cell ends, behind the second mark; nothing when there is none, or when the cell goes on after it. */
function endOfQuoted(text: string, start: number, separator: string): number | undefined {
  let mark = text.indexOf('"', start + 1);
  while (mark >= 0 && text[mark + 1] === '"') mark = text.indexOf('"', mark + 2);
  const end = mark + 1;
  return mark >= 0 && (end === text.length || isEndOfCell(text[end], separator)) ? end : undefined;
}

/** The rows of a text; nothing for one that is no table: most sentences hold commas. */
function rowsOfCsv(text: string): string[][] {
  if (!text.trim().includes("\n")) return [];
  const tables = [",", ";"].map((separator) => parseSeparated(text, separator).filter(isFilled));
  const isTable = (rows: string[][]) =>
    rows[0]!.length > 1 && rows.every((row) => row.length === rows[0]!.length);
  return tables.find((rows) => rows.length > 1 && isTable(rows)) ?? [];
}

/** The cells of a table in HTML, read in a document that runs and loads nothing. */
function rowsOfHtml(html: string): PastedCell[][] {
  if (!html.includes("<t")) return [];
  const table = new DOMParser().parseFromString(html, "text/html").querySelector("table");
  if (!table) return [];
  const values = valuesOf(table.dataset["norvaneCells"]);
  const rows = [...table.rows].map((row) =>
    [...row.cells].flatMap((cell): PastedCell[] => [
      { text: values ? cell.textContent : textOf(cell) },
      // a cell over several columns leaves the others empty
      ...Array.from({ length: Math.min(cell.colSpan, 200) - 1 }, () => ({ text: "" })),
    ]),
  );
  const count = rows.reduce((sum, row) => sum + row.length, 0);
  if (values?.length === count) {
    let at = 0;
    for (const row of rows)
      for (const cell of row) {
        const { v } = values[at++]!;
        if (v !== undefined) cell.value = v;
      }
  }
  return rows.filter((row) => row.length > 0);
}

function textOf(cell: HTMLTableCellElement): string {
  for (const line of cell.querySelectorAll("br")) line.replaceWith("\n");
  for (const unseen of cell.querySelectorAll("script, style")) unseen.remove();
  return cell.textContent.trim();
}

function valuesOf(json: string | undefined): { v?: unknown }[] | undefined {
  if (!json) return undefined;
  try {
    const values: unknown = JSON.parse(json);
    const isList = Array.isArray(values) && values.every((item) => typeof item === "object" && item !== null);
    return isList ? (values as { v?: unknown }[]) : undefined;
  } catch {
    return undefined;
  }
}
