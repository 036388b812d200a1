import Papa from "papaparse";
import { decodeText } from "#protocol/decodeText.ts";
import { withoutGuard } from "../../../core/csv.ts";
import { type FileFacts, type TakeRow, UnreadFile } from "./rows.ts";

const SEPARATORS = [",", ";", "\t", "|"];
/** Enough to tell what separates the cells, without reading everything twice. */
const LOOKED_AT = 100_000;

/** Reads text with separators between its cells, in whatever encoding and by whichever separator it was written. */
export function readDelimited(bytes: Uint8Array, take: TakeRow): FileFacts {
  const read = decodeText(bytes);
  if (!read) throw new UnreadFile("FILE_KIND_UNSUPPORTED");
  // programs write this line for each other
  const [told = "", separator] = /^\uFEFF?sep=(.)\r?\n/i.exec(read.text.slice(0, 20)) ?? [];
  const text = read.text.slice(told.length).replace(/^\uFEFF/, "");
  const delimiter = separator ?? separatorOf(text.slice(0, LOOKED_AT));

  let row = told ? 1 : 0;
  const problems: FileFacts["problems"] = [];
  Papa.parse<string[]>(text, {
    delimiter,
    step({ data, errors }, parser) {
      row++;
      if (errors.some(({ code }) => code === "MissingQuotes"))
        problems.push({ code: "quote_never_ends", row, count: 1 });
      for (const [column, cell] of data.entries())
        if (cell.startsWith("'")) data[column] = withoutGuard(cell);
      if (data.some((cell) => cell !== "") && take(data, row) === false) parser.abort();
    },
  });
  return { sheetNames: [], sheetName: null, problems, isCommaLikely: delimiter === ";" };
}

/**
 * The one that gives all lines the same number of cells, and more than one. Where none does, the lines are whole cells:
 * decimal commas in a single column separate nothing.
 */
export function separatorOf(text: string): string {
  const isCut = text.length >= LOOKED_AT;
  const widths = SEPARATORS.map((delimiter) => {
    const { data } = Papa.parse<string[]>(text, { delimiter, preview: 50, skipEmptyLines: true });
    const rows = isCut && data.length < 50 ? data.slice(0, -1) : data;
    const [first = 1] = rows.map(({ length }) => length);
    const same = rows.filter(({ length }) => length === first).length / (rows.length || 1);
    // decimal commas part the lines of such files alike, too
    const isLikelier = delimiter !== ",";
    return {
      delimiter,
      score: first > 1 ? same * 1000 + Number(isLikelier) + Math.min(first, 900) / 1000 : 0,
    };
  });
  const best = widths.toSorted((one, other) => other.score - one.score)[0]!;
  // something that no line of a text holds
  return best.score > 0 ? best.delimiter : "\u001F";
}
