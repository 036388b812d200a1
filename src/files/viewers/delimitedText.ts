/** What a text with commas, semicolons or tabs between its fields holds, as far as anybody reads it. */
export interface CsvPreviewData {
  headers: string[];
  /** Each as long as the headers. */
  rows: string[][];
  /** There are more. */
  truncated: boolean;
}

export interface CsvPreviewOptions {
  delimiter?: string;
  hasHeader?: boolean;
  maxRows?: number;
}

/** Whoever wants more than that wants a table. */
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

/** Row after row, so that nobody waits for the end of a long text. A quote never goes into a field but by another one. */
export function* splitDelimitedText(text: string, delimiter: string): Generator<string[]> {
  const signs = new RegExp(`"|${/^[\t;]$/.test(delimiter) ? delimiter : ","}|\r\n|\r|\n`, "g");
  let row: string[] = [];
  let field = "";
  let isQuoted = false;
  let from = 0;
  for (let sign = signs.exec(text); sign; sign = signs.exec(text)) {
    const [found] = sign;
    if (isQuoted && found !== '"') continue;
    field += text.slice(from, sign.index);
    from = signs.lastIndex;
    if (found === '"') {
      if (isQuoted && text[from] === '"') {
        field += '"';
        signs.lastIndex = ++from;
      } else isQuoted = !isQuoted;
      continue;
    }
    row.push(field);
    field = "";
    if (found === delimiter) continue;
    yield row;
    row = [];
  }
  if (text) yield [...row, field + text.slice(from)];
}

/** "A" to "Z", then "AA". */
export function columnName(column: number): string {
  const letter = String.fromCharCode(65 + (column % 26));
  return column < 26 ? letter : columnName(Math.floor(column / 26) - 1) + letter;
}

/**
 * The name may have something of an address behind it. Where numbers have a decimal comma, spreadsheet programs part the
 * fields of a CSV file by semicolons.
 */
export function delimiterOf(name: string, text = ""): string {
  if (/\.tsv(?:[?#].*)?$/i.test(name)) return "\t";
  const namesBy = (delimiter: string) => {
    const [names = []] = splitDelimitedText(text.trimStart(), delimiter);
    return names.length;
  };
  return namesBy(",") <= 1 && namesBy(";") > 1 ? ";" : ",";
}

export const isDelimitedText = (name: string) => /\.[ct]sv$/i.test(name);
