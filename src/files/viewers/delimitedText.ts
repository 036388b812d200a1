/** What a text with commas or tabs between its fields holds, as far as anybody reads it. */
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
  const signs = new RegExp(`"|${delimiter === "\t" ? "\t" : ","}|\r\n|\r|\n`, "g");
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

/** Also of an address with something behind the name. */
export const delimiterOf = (name: string) => (/\.tsv(?:[?#].*)?$/i.test(name) ? "\t" : ",");

export const isDelimitedText = (name: string) => /\.[ct]sv$/i.test(name);
