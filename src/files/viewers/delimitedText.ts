import { openDelimited, splitDelimitedText } from "#protocol/sheets/delimited.ts";
import { columnName } from "#protocol/sheets/places.ts";

/** What a text with commas, semicolons or tabs between its fields holds, as far as anybody reads it. */
export interface CsvPreviewData {
  headers: string[];
  /** The rows, each as long as the headers. */
  rows: string[][];
  /** Whether there are more rows. */
  truncated: boolean;
}

export interface CsvPreviewOptions {
  delimiter?: string;
  hasHeader?: boolean;
  maxRows?: number;
}

/** Most rows that show: whoever wants more than that wants a table. */
const MOST_ROWS = 1_000;

export function parseCsvPreview(
  text: string,
  { delimiter = ",", hasHeader = true, maxRows = MOST_ROWS }: CsvPreviewOptions = {},
): CsvPreviewData {
  const wanted = maxRows + (hasHeader ? 1 : 0);
  const found: string[][] = [];
  for (const row of splitDelimitedText(text, delimiter)) {
    if (row.some(Boolean)) found.push(row);
    if (found.length > wanted) break;
  }
  const shown = found.slice(0, wanted);
  const names = hasHeader ? (shown.shift() ?? []) : [];
  const width = Math.max(names.length, ...shown.map(({ length }) => length));
  const columns = Array.from({ length: width }, (_, column) => column);
  return {
    headers: columns.map((column) => names[column] || columnName(column)),
    rows: shown.map((row) => columns.map((column) => row[column] ?? "")),
    truncated: found.length > wanted,
  };
}

/** Reads a file as an import into a table would. The name may have something of an address behind it. */
export function previewDelimitedFile(name: string, content: string): CsvPreviewData {
  const { text, delimiter } = openDelimited(content);
  return parseCsvPreview(text, { delimiter: /\.tsv(?:[?#].*)?$/i.test(name) ? "\t" : delimiter });
}

export const isDelimitedText = (name: string) => /\.[ct]sv$/i.test(name);
