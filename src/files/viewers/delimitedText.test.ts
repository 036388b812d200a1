/*
 * Pins how delimited text is split into rows and how a preview is built on top of that. The
 * splitter reports every row, even an empty one after a last line break, while the preview drops
 * rows without content, widens the rest to one width and limits how many show. The last table goes
 * through the file name as well, which settles the delimiter for tab files before the content has
 * a say.
 */
import { expect, test } from "vitest";
import { splitDelimitedText } from "#protocol/sheets/delimited.ts";
import { columnName } from "#protocol/sheets/places.ts";
import { parseCsvPreview, previewDelimitedFile } from "./delimitedText.ts";

test.each([
  ["a quoted field", '"a, ""b""\nc",d', [['a, "b"\nc', "d"]]],
  ["all row ends", "a\r\nb\rc\nd", [["a"], ["b"], ["c"], ["d"]]],
  ["a last row end", "a,b\n", [["a", "b"], [""]]],
  [
    "inches",
    '3.5",c""d\n"5""",6',
    [
      ['3.5"', 'c""d'],
      ['5"', "6"],
    ],
  ],
  ["a quote that never ends", 'a,"b\nc', [["a", "b\nc"]]],
  ["nothing", "", []],
])("splits %s", (_, text, rows) => {
  expect([...splitDelimitedText(text, ",")]).toEqual(rows);
});

// The longest row sets the width: "1,2" has two fields, so the second column, unnamed in the
// header, becomes "B" and "3" gains an empty field.
test("short rows are filled, columns without a name get a letter, empty lines are left out", () => {
  expect(parseCsvPreview("\n,,\nname\n1,2\n\n3")).toEqual({
    headers: ["name", "B"],
    rows: [
      ["1", "2"],
      ["3", ""],
    ],
    truncated: false,
  });
  expect(parseCsvPreview("a,b\n")).toEqual({ headers: ["a", "b"], rows: [], truncated: false });
  expect(parseCsvPreview("1\n2", { hasHeader: false })).toMatchObject({
    headers: ["A"],
    rows: [["1"], ["2"]],
  });
  expect(parseCsvPreview("a;b\n1,5;2", { delimiter: ";" }).rows).toEqual([["1,5", "2"]]);
  expect([25, 26, 701, 702].map(columnName)).toEqual(["Z", "AA", "ZZ", "AAA"]);
});

test("only more rows than are shown are called more", () => {
  // With a header, three rows are wanted; the empty fourth doesn't count, but "3" below does.
  expect(parseCsvPreview("h\n1\n2\n", { maxRows: 2 })).toMatchObject({
    rows: [["1"], ["2"]],
    truncated: false,
  });
  expect(parseCsvPreview("h\n1\n2\n3", { maxRows: 2 })).toMatchObject({
    rows: [["1"], ["2"]],
    truncated: true,
  });
});

test.each([
  ["a.TSV", "a;b\tc", ["a;b", "c"]],
  ["a.tsv?x=1", "a,b", ["a,b"]],
  ["a.csv", "a;b,c\n1;2,3\n4;5\n", ["a", "b,c"]],
  ["a.csv", '\n"Name, Vorname";Betrag\nx;1,50', ["Name, Vorname", "Betrag"]],
  ["a.csv", "Ware;Menge, kg;Preis\nKäse;2,5;1.234,50\n", ["Ware", "Menge, kg", "Preis"]],
  ["a.csv", "Ort\tWert, °C\nA\t1,5\n", ["Ort", "Wert, °C"]],
  ["a.csv", "\uFEFFsep=|\r\na;b|c\r\n", ["a;b", "c"]],
])("the columns of %s with %j are %j", (name, text, headers) => {
  expect(previewDelimitedFile(name, text).headers).toEqual(headers);
});
