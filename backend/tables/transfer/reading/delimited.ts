import Papa from "papaparse";
import { decodeText } from "#protocol/decodeText.ts";
import { openDelimited } from "#protocol/sheets/delimited.ts";
import { withoutGuard } from "../../../core/csv.ts";
import { type FileFacts, type TakeRow, UnreadFile } from "./rows.ts";

/** Reads text with separators between its cells, in whatever encoding and by whichever separator it was written. */
export function readDelimited(bytes: Uint8Array, take: TakeRow): FileFacts {
  const read = decodeText(bytes);
  if (!read) throw new UnreadFile("FILE_KIND_UNSUPPORTED");
  const { text, delimiter, hasSeparatorLine } = openDelimited(read.text);
  let row = hasSeparatorLine ? 1 : 0;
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
