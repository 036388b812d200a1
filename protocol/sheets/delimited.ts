/** Texts with separators between their cells, as all who read them understand them. */

const SEPARATORS = [",", ";", "\t", "|"];
/** A character that no line of a text holds, to stand for nothing. */
const NOTHING = "\u001F";
/** Enough to tell what separates the cells, without reading everything twice. */
const LOOKED_AT = 100_000;
const ROWS_LOOKED_AT = 50;

export interface DelimitedText {
  /** The text from the first line with cells on. */
  text: string;
  delimiter: string;
  /** The line in which programs tell each other the separator. */
  hasSeparatorLine: boolean;
}

export function openDelimited(whole: string): DelimitedText {
  const [line = "", separator] = /^\uFEFF?"?sep=(.)"?\r?\n/i.exec(whole.slice(0, 20)) ?? [];
  const text = whole.slice(line.length).replace(/^\uFEFF/, "");
  return { text, delimiter: separator ?? separatorOf(text), hasSeparatorLine: line !== "" };
}

/**
 * The one that gives all lines the same number of cells, and more than one. Where none does, the lines are whole cells:
 * decimal commas in a single column separate nothing.
 */
export function separatorOf(text: string): string {
  const begin = text.slice(0, LOOKED_AT);
  let best = { delimiter: NOTHING, score: 0 };
  for (const delimiter of SEPARATORS) {
    const widths: number[] = [];
    for (const row of splitDelimitedText(begin, delimiter)) {
      if (row.some(Boolean)) widths.push(row.length);
      if (widths.length === ROWS_LOOKED_AT) break;
    }
    if (begin.length < text.length && widths.length < ROWS_LOOKED_AT) widths.pop();
    const [first = 1] = widths;
    const same = widths.filter((width) => width === first).length / (widths.length || 1);
    // decimal commas part the lines of such files alike, too
    const isLikelier = delimiter !== ",";
    const score = first > 1 ? same * 1000 + Number(isLikelier) + Math.min(first, 900) / 1000 : 0;
    if (score > best.score) best = { delimiter, score };
  }
  return best.delimiter;
}

/**
 * Row after row, so that nobody waits for the end of a long text. A quote opens a cell only at its beginning: that of
 * 3.5" belongs to the words.
 */
export function* splitDelimitedText(text: string, delimiter: string): Generator<string[]> {
  const signs = new RegExp(`"|${delimiter.replace(/[^\w\s]/, "\\$&")}|\r\n|\r|\n`, "g");
  let row: string[] = [];
  let field = "";
  let isQuoted = false;
  /** Where the cell begins, and up to where it was taken. */
  let [begin, from] = [0, 0];
  for (let sign = signs.exec(text); sign; sign = signs.exec(text)) {
    const [found] = sign;
    if (found === '"' ? !isQuoted && sign.index > begin : isQuoted) continue;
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
    begin = from;
    if (found === delimiter) continue;
    yield row;
    row = [];
  }
  if (text) yield [...row, field + text.slice(from)];
}
