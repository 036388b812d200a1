/*
 * Parses delimited text row by row and hands each row that isn't blank to `take`, until that
 * returns false.
 */
import Papa from "papaparse";
import { openDelimited } from "#protocol/sheets/delimited.ts";
import { withoutGuard } from "../../../core/csv.ts";
import type { FileFacts, TakeRow } from "./rows.ts";

/** Reads text with separators between its cells, by whichever it was written. */
export function readDelimited(whole: string, take: TakeRow): FileFacts {
  const { text, delimiter, hasSeparatorLine } = openDelimited(whole);
  // A separator line is already cut off but still counts, so the first parsed row is then 2. Blank
  // rows count as well, though `take` never gets them.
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
