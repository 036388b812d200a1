/*
 * Checks the table edits on small drawings: `read` makes cells of a string and `draw` makes a
 * string of the result, so that before and after can be compared at a glance. One list of cases
 * covers rows and columns, and the tests after it cover merging and splitting, what a written cell
 * keeps, and pasting.
 */
import { expect, it } from "vitest";
import type { SlideTableCell, SlideTableElement } from "#protocol/slides/model.ts";
import {
  deleteColumns,
  deleteRows,
  insertColumn,
  insertRow,
  mergeCells,
  pasteCells,
  rangeBetween,
  splitCells,
  type TableChange,
  writtenCell,
} from "./structure.ts";

/** "a2×1" spans two columns, "." lies beneath a merged cell, "_" is empty. */
const read = (drawn: string): SlideTableCell[][] =>
  drawn.split(" / ").map((row, at) =>
    row.split(" ").map((sign, column) => {
      // "a2×1" gives the text "a", across "2" and down "1"; "b" leaves both spans undefined. A
      // sign is one character, and spans have one digit.
      const [, text = "", across, down] = /^(\w|\.)(?:(\d)×(\d))?$/.exec(sign)!;
      const id = `${at}.${column}`;
      if (text === ".") return { id, text: "", colspan: 0, rowspan: 0 };
      // Undefined for a plain cell, and spreading that adds no span fields.
      const spans = across && { colspan: Number(across), rowspan: Number(down) };
      return { id, text: text === "_" ? "" : text, ...spans };
    }),
  );
/**
 * The way back from `read`. Only the first line break becomes "+", so "a\nb\nd" is drawn as
 * "a+b\nd", which the merge test below expects.
 */
const draw = (rows: readonly (readonly SlideTableCell[])[] | undefined) =>
  rows
    ?.map((row) =>
      row
        .map(({ text, colspan, rowspan }) =>
          colspan === 0 ? "." : (text || "_").replace("\n", "+") + (colspan ? `${colspan}×${rowspan}` : ""),
        )
        .join(" "),
    )
    .join(" / ");
/**
 * Holds just what the edits read. Row heights are left out and column widths empty, so the sizes
 * come from the normalising functions.
 */
const table = (drawn: string) =>
  ({
    data: read(drawn),
    width: 300,
    height: 90,
    colWidths: [],
    cellMinHeight: 30,
  }) as unknown as SlideTableElement;
/**
 * Names one row and one column at once, so it serves deleteRows, which reads top and bottom, as
 * well as deleteColumns, which reads left and right.
 */
const only = (at: number) => ({ top: at, bottom: at, left: at, right: at });

/**
 * 20 rows of 20 cells, 400 in all; the cases that use it expect one more row or column to be
 * refused.
 */
const full = Array.from({ length: 20 }, () => "a ".repeat(20).trim()).join(" / ");

it.each<[string, string, (table: SlideTableElement) => TableChange | undefined, string | undefined]>([
  ["a row between", "a b / c d", (it) => insertRow(it, 1), "a b / _ _ / c d"],
  ["a row at the end", "a b / c d", (it) => insertRow(it, 2), "a b / c d / _ _"],
  ["a row through a merged cell", "a2×2 . b / . . c", (it) => insertRow(it, 1), "a2×3 . b / . . _ / . . c"],
  ["a column through a merged cell", "a2×1 . / b c", (it) => insertColumn(it, 1), "a3×1 . . / b _ c"],
  ["a row less", "a b / c d", (it) => deleteRows(it, only(0)), "c d"],
  ["no row less than one", "a b", (it) => deleteRows(it, only(0)), undefined],
  ["the first row of a merged cell", "a1×2 b / . c / d e", (it) => deleteRows(it, only(0)), "a c / d e"],
  ["the last row of a merged cell", "a1×2 b / . c / d e", (it) => deleteRows(it, only(1)), "a b / d e"],
  ["the first column of a merged cell", "a2×1 . b / c d e", (it) => deleteColumns(it, only(0)), "a b / d e"],
  ["no row more than a table may have", full, (it) => insertRow(it, 20), undefined],
  ["no column more than a table may have", full, (it) => insertColumn(it, 0), undefined],
])("changes a table by %s", (_what, before, change, after) => {
  // A refused change is undefined, and `draw` passes that through.
  expect(draw(change(table(before))?.data)).toBe(after);
});

it("merges cells with their words, and takes them apart", () => {
  const rows = read("a b c / d _ f / g h i");
  // The corners come in reverse order, and the range still begins at the top left. The empty cell
  // adds no blank line to the words.
  const merged = mergeCells(rows, rangeBetween(rows, [1, 1], [0, 0]));
  expect(merged[0]![0]!.text).toBe("a\nb\nd");
  expect(draw(merged)).toMatch(/^a\+b\nd2×2 \. c \/ \. \. f \/ g h i$/);
  // Both corners lie in column 1, but the first is beneath the merged cell, so the range reaches
  // back to column 0 and row 0.
  const range = rangeBetween(merged, [1, 1], [2, 1]);
  expect(range).toEqual({ top: 0, left: 0, bottom: 2, right: 1 });
  expect(draw(splitCells(merged, range))).toMatch(/ _ c \/ _ _ f \/ g h i$/);
});

it("keeps the look of a cell's words only where they have one", () => {
  const cell = { id: "c", text: "old", richText: "<p><b>old</b></p>" };
  expect(writtenCell(cell, "<p>1 &lt; 2</p><p>b</p>")).toEqual({ id: "c", text: "1 < 2\nb" });
  expect(writtenCell(cell, "<p><strong>a</strong></p>")).toEqual({
    id: "c",
    text: "a",
    richText: "<p><strong>a</strong></p>",
  });
});

it("takes in the cells of a spreadsheet, and grows where they have no room", () => {
  const cells = [
    ["1", "2"],
    ["3", "4"],
  ];
  // Two by two cells from [1, 1] on need three rows and three columns, so one of each is added.
  expect(draw(pasteCells(table("a b / c d"), [1, 1], cells)?.data)).toBe("a b _ / c 1 2 / _ 3 4");
  const large = Array.from({ length: 40 }, () => Array<string>(20).fill("x"));
  expect(pasteCells(table("a b / c d"), [0, 0], large)).toBeUndefined();
});
