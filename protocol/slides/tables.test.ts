/*
 * Checks the rules by which tables are read, measured and dressed: borders, column widths, row
 * heights, theme colours, cell styles and merged cells. Most cases are rows of input and expected
 * result, and the merged cells are compared as short strings in which a whole table can be read at
 * once.
 */
import { describe, expect, it } from "vitest";
import {
  DEFAULT_BORDER,
  getTableThemeColors,
  getThemedCellStyle,
  normalizeBorderSide,
  normalizeColumnWidths,
  normalizeRowHeights,
  normalizeTableBorders,
  readCellStyle,
  resolveCellBorders,
} from "./tables.ts";
import { readTable } from "./records/tables.ts";

describe("borders", () => {
  // No fallback is passed, so the defaults show. An empty width is the number 0, while a word such
  // as "thin" is no number and gives 1.
  it.each([
    [{ style: "DASHDOT" }, { style: "dashDot" }],
    [{ style: "wavy" }, { style: "solid" }],
    [{ width: "2.5" }, { width: 2.5 }],
    [{ width: "" }, { width: 0 }],
    [{ width: "thin" }, { width: 1 }],
    [{ width: -3 }, { width: 0 }],
    [{ color: "  " }, { color: "#d0d0d0" }],
  ])("read %o", (input, side) => expect(normalizeBorderSide(input)).toMatchObject(side));

  // A side given as null still gets a line, as its key is there. An unknown key is ignored, and if
  // no known one remains the result is undefined, not an empty object.
  it("of an empty side are those of the others", () => {
    expect(normalizeTableBorders({ top: null, wall: {} })).toEqual({ top: DEFAULT_BORDER });
    expect(normalizeTableBorders({ wall: {} })).toBeUndefined();
  });

  it("are drawn by one cell each", () => {
    const table = {
      totalRows: 3,
      totalCols: 3,
      outline: { ...DEFAULT_BORDER, color: "#111111" },
      borders: { insideH: { ...DEFAULT_BORDER, color: "#222222" } },
      fallbackInsideHColor: "#333333",
      fallbackInsideVColor: "#444444",
    };
    // Keeps just the colours, since they tell which source each line came from: outline, borders
    // or fallback.
    const colorsAt = (rowIdx: number, colIdx: number, cell = {}) =>
      Object.fromEntries(
        Object.entries(resolveCellBorders({ ...table, rowIdx, colIdx, cell })).map(([key, { color }]) => [
          key,
          color,
        ]),
      );
    // An inner cell leaves its top and left lines to its neighbours. Its bottom comes from
    // insideH; insideV is not given, so the right takes the fallback.
    expect(colorsAt(1, 1)).toEqual({ bottom: "#222222", right: "#444444" });
    expect(colorsAt(0, 0)).toEqual({ top: "#111111", left: "#111111", bottom: "#222222", right: "#444444" });
    // Column 1 with a span of 2 ends at column 3 of 3, so its right line belongs to the outline.
    expect(colorsAt(2, 1, { colspan: 2 })).toEqual({ bottom: "#111111", right: "#111111" });
  });
});

// Missing weights count as 1, so [2] among three is 2/4, 1/4 and 1/4, while NaN counts as 0. Three
// thirds round to 0.999999 together, and the last share gets the missing 0.000001.
it.each([
  [[100, 300], 2, [0.25, 0.75]],
  [[1, 1, 1], 3, [0.333333, 0.333333, 0.333334]],
  [[2], 3, [0.5, 0.25, 0.25]],
  [[0, 0], 2, [0.5, 0.5]],
  [[NaN, 1], 2, [0, 1]],
  [undefined, 4, [0.25, 0.25, 0.25, 0.25]],
  [[1], 0, undefined],
])("shares the width by %o among %d columns", (weights, count, shares) => {
  expect(normalizeColumnWidths(weights, count)).toEqual(shares);
});

// The gap gets the mean of the known heights, 50. With a total of 300 the sum of 150 is then
// doubled. A minimum lifts just the rows below it.
it.each([
  [[40, undefined, 60], 3, {}, [40, 50, 60]],
  [[40, undefined, 60], 3, { totalHeight: 300 }, [80, 100, 120]],
  [undefined, 2, { minHeight: 20 }, [20, 20]],
  [undefined, 2, {}, [36, 36]],
  [[10, 50], 2, { minHeight: 20 }, [20, 50]],
])("gives rows of %o, %d in all, with %o the heights %o", (heights, count, options, result) => {
  expect(normalizeRowHeights(heights, count, options)).toEqual(result);
});

it("dresses cells by the table's theme, unless they say something else", () => {
  const colors = getTableThemeColors({ color: "#ff0000" });
  expect(colors).toEqual({
    themeColor: "#ff0000",
    borderBottomColor: "#ff000033",
    borderRightColor: "#ff000022",
    stripedColor: "#ff00000d",
  });
  // A named colour has no digits to which transparency could be added, so the plain stripe is
  // used.
  expect(getTableThemeColors({ color: "red" }).stripedColor).toBe("#f8f9fa");
  expect(getTableThemeColors(undefined, undefined, false).borderRightColor).toBe("transparent");

  const theme = { headerRow: true, stripedRows: true, lastCol: true };
  const look = (row: number, column: number, style = {}, colspan = 1) =>
    getThemedCellStyle({ id: "a", text: "", style, colspan }, row, column, 3, 3, theme, colors);
  // In the header the theme's white wins over the cell's own text colour.
  expect(look(0, 0, { color: "#00ff00" })).toMatchObject({
    bgColor: "#ff0000",
    textColor: "#FFFFFF",
    bold: true,
  });
  expect(look(1, 0)).toMatchObject({ bgColor: "#ff00000d", bold: false, borderRight: "1px solid #ff000022" });
  // The cell's own background wins over the stripe.
  expect(look(1, 0, { bgColor: "#0000ff" }).bgColor).toBe("#0000ff");
  // The cell starts in column 1 but spans 2, so it counts as part of the last column: bold and
  // without a right line. It is also in the last row, so it has no bottom line.
  expect(look(2, 1, {}, 2)).toMatchObject({ bold: true, borderBottom: "none", borderRight: "none" });
});

it("reads the style of older cells, which have it on themselves", () => {
  // False in the style counts as said and wins over the cell's own true, but null counts as
  // unsaid, so the cell's own colour is used.
  const cell = { bold: true, fontFamily: "Arial", color: "#111111", style: { bold: false, color: null } };
  expect(readCellStyle(cell as object)).toEqual({ bold: false, fontName: "Arial", color: "#111111" });
});

describe("merged cells", () => {
  const [wide, high] = [
    { text: "A", colspan: 3 },
    { text: "B", rowspan: 2 },
  ];
  const place = { text: "", colspan: 0 };
  // Cells are parted by spaces and rows by bars. A3x1 is the text A over 3 columns and 1 row, a
  // dot is a covered place and an underscore a visible cell without text.
  const sound = "A3x1 . . | a b c | B1x2 d e | . f g";
  // Covered places may be marked with a colspan of 0, left out or given as empty cells, and all
  // three read alike. A span that would cover words is dropped, one that runs past the last row is
  // cut, and a marked place that no span covers becomes an ordinary empty cell.
  it.each([
    [
      "as they are here",
      [
        [wide, place, place],
        ["a", "b", "c"],
        [high, "d", "e"],
        [place, "f", "g"],
      ],
      sound,
    ],
    ["as on web pages", [[wide], ["a", "b", "c"], [high, "d", "e"], ["f", "g"]], sound],
    [
      "above empty ones",
      [
        [wide, "", ""],
        ["a", "b", "c"],
        [high, "d", "e"],
        ["", "f", "g"],
      ],
      sound,
    ],
    [
      "that would hide words",
      [
        [{ text: "A", colspan: 9, rowspan: 9 }, "x"],
        ["a", "b"],
      ],
      "A1x1 x | a b",
    ],
    [
      "that nobody merged",
      [
        ["a", place],
        ["c", "d"],
      ],
      "a _ | c d",
    ],
    ["that cross", [["a", { text: "B", rowspan: 3 }], [{ text: "C", colspan: 2 }]], "a B1x2 | C1x1 ."],
  ])("are read %s", (_how, data, read) => {
    const written = readTable({ data }).data.map((row) =>
      row
        .map(({ text, colspan, rowspan }) =>
          colspan === 0 ? "." : (text || "_") + (colspan || rowspan ? `${colspan ?? 1}x${rowspan ?? 1}` : ""),
        )
        .join(" "),
    );
    expect(written.join(" | ")).toBe(read);
  });
});
