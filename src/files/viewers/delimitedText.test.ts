import { expect, test } from "vitest";
import { columnName, delimiterOf, parseCsvPreview, splitDelimitedText } from "./delimitedText.ts";

test.each([
  ["a quoted field", '"a, ""b""\nc",d', [['a, "b"\nc', "d"]]],
  ["all row ends", "a\r\nb\rc\nd", [["a"], ["b"], ["c"], ["d"]]],
  ["a last row end", "a,b\n", [["a", "b"], [""]]],
  ["a quote within a field", 'a"b,c"d', [["ab,cd"]]],
  ["a quote that never ends", 'a,"b\nc', [["a", "b\nc"]]],
  ["nothing", "", []],
])("splits %s", (_, text, rows) => {
  expect([...splitDelimitedText(text, ",")]).toEqual(rows);
});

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
  ["a.TSV", "a;b", "\t"],
  ["a.tsv?x=1", "", "\t"],
  ["tsv", "", ","],
  ["a.csv", "a;b,c\n1;2,3", ","],
  ["a.csv", '\n"Name, Vorname";Betrag\nx;1,50', ";"],
])("in %s with %j the fields are parted by %j", (name, text, delimiter) => {
  expect(delimiterOf(name, text)).toBe(delimiter);
});
