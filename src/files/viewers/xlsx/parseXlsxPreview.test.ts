/*
 * Builds small workbooks in memory and checks what `parseXlsxPreview` shows and counts for them.
 * `workbook` writes the XML parts and zips them, with `writeCell` turning each value into a cell
 * element; `preview` wraps both for a single sheet read in English. Two tests go round this path
 * in part: one reads a workbook from disk, and one hands over bytes that must be refused.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { strToU8, zipSync } from "fflate";
import { expect, test } from "vitest";
import { isOldSpreadsheetFormatError, parseXlsxPreview } from "./parseXlsxPreview.ts";

/**
 * Texts and formulas go into the XML as they are, so a test has to escape them itself, as in
 * `&amp;`. An empty string makes a cell element without content, and a formula without `result`
 * makes one without a stored value.
 */
type Cell = string | number | { formula: string; result?: string | number };

/**
 * A workbook as other programs write it, with texts in each cell and formulas as they are given. All numbers have the same
 * format: one that programs know by its number, or one that is written down.
 */
function workbook(
  sheets: Record<string, { rows: Cell[][]; merged?: string; prefix?: string }>,
  format: number | string = 0,
  settings = "",
) {
  const names = Object.keys(sheets);
  // The index `at` ties three things together: the id `r0` here, the relationship `r0` below and
  // the file `s0.xml`. All three have to count alike, or a sheet loses its cells.
  const list = names.map((name, at) => `<sheet name="${name}" sheetId="${at + 1}" r:id="r${at}"/>`);
  const targets = names.map(
    (_, at) =>
      `<Relationship Id="r${at}" Type="${OFFICE}/relationships/worksheet" Target="worksheets/s${at}.xml"/>`,
  );
  const files = Object.values(sheets).map(({ rows, merged, prefix = "" }, at) => {
    const written = rows.map((row, number) => {
      // The second cell of the third row gets the reference B3. There are letters for eight
      // columns only, so a test row can't be wider than that.
      const cells = row.map((cell, column) => writeCell(cell, `${"ABCDEFGH"[column]}${number + 1}`, prefix));
      return `<${prefix}row r="${number + 1}">${cells.join("")}</${prefix}row>`;
    });
    // A prefix comes with its colon: `x:` gives `xmlns:x="…"`, and an empty one gives the plain
    // `xmlns="…"`.
    const namespace = `xmlns${prefix && `:${prefix.slice(0, -1)}`}="${MAIN}"`;
    const merges = merged
      ? `<${prefix}mergeCells><${prefix}mergeCell ref="${merged}"/></${prefix}mergeCells>`
      : "";
    const data = `<${prefix}sheetData>${written.join("")}</${prefix}sheetData>`;
    return [
      `xl/worksheets/s${at}.xml`,
      `<${prefix}worksheet ${namespace}>${data}${merges}</${prefix}worksheet>`,
    ];
  });
  const all: Record<string, string> = {
    "[Content_Types].xml": `<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types">${Object.entries(
      {
        "/xl/workbook.xml": "sheet.main",
        "/xl/styles.xml": "styles",
        ...Object.fromEntries(names.map((_, at) => [`/xl/worksheets/s${at}.xml`, "worksheet"])),
      },
    )
      .map(([path, type]) => `<Override PartName="${path}" ContentType="${TYPE}.${type}+xml"/>`)
      .join("")}</Types>`,
    "xl/workbook.xml": `<workbook xmlns="${MAIN}"><sheets>${list.join("")}</sheets>${settings}</workbook>`,
    "xl/_rels/workbook.xml.rels": `<Relationships>${targets.join("")}</Relationships>`,
    "xl/styles.xml":
      typeof format === "number"
        ? `<styleSheet xmlns="${MAIN}"><cellXfs count="1"><xf numFmtId="${format}"/></cellXfs></styleSheet>`
        : `<styleSheet xmlns="${MAIN}"><numFmts count="1"><numFmt numFmtId="164" formatCode="${format}"/></numFmts><cellXfs count="1"><xf numFmtId="164" applyNumberFormat="1"/></cellXfs></styleSheet>`,
    ...Object.fromEntries(files),
  };
  return zipSync(Object.fromEntries(Object.entries(all).map(([name, text]) => [name, strToU8(text)])));
}

/**
 * One `test.each` table below calls `workbook` while the module loads, so these constants must be
 * set before that table is reached.
 */
const OFFICE = "http://schemas.openxmlformats.org/officeDocument/2006";
const MAIN = "http://schemas.openxmlformats.org/spreadsheetml/2006/main";
const TYPE = "application/vnd.openxmlformats-officedocument.spreadsheetml";

function writeCell(cell: Cell, reference: string, prefix: string): string {
  const tag = (name: string, content: string | number) => `<${prefix}${name}>${content}</${prefix}${name}>`;
  const open = `<${prefix}c r="${reference}"`;
  if (cell === "") return `${open}/>`;
  if (typeof cell === "string") return `${open} t="inlineStr">${tag("is", tag("t", cell))}</${prefix}c>`;
  // `s="0"` points to the single `xf` in styles.xml, which is how a number comes by the `format`
  // given to `workbook`.
  if (typeof cell === "number") return `${open} s="0">${tag("v", cell)}</${prefix}c>`;
  const { formula, result } = cell;
  // Compared with `undefined` because a result of 0 must still be written; the test about results
  // of 0 depends on it.
  return `${open}>${tag("f", formula)}${result === undefined ? "" : tag("v", result)}</${prefix}c>`;
}

const preview = async (rows: Cell[][], merged = "", prefix = "") => {
  const { sheets, formulaCalculation } = await parseXlsxPreview(
    workbook({ One: { rows, merged, prefix } }),
    "en",
  );
  return { ...sheets[0]!, formulaCalculation };
};

test("formulas without a result get one; those with one keep it", async () => {
  // B1 is 1+3*2, so 7, and C1 puts " < 9" behind it. B2 keeps its stored 99, although A1+1 would
  // be 2. C2 and C3 need each other, so neither gets a result, and nor does VLOOKUP: these are the
  // three unavailable ones.
  const { cells, formulaCalculation } = await preview([
    [1, { formula: "A1+A2*2" }, { formula: "B1&amp;&quot; &lt; 9&quot;" }],
    [3, { formula: "A1+1", result: 99 }, { formula: "C3" }],
    ["", { formula: "VLOOKUP(1,2)" }, { formula: "C2" }],
  ]);
  expect(cells).toEqual([
    ["1", "7", "7 < 9"],
    ["3", "99", ""],
    ["", "", ""],
  ]);
  expect(formulaCalculation).toEqual({ cached: 1, calculated: 2, unavailable: 3 });
});

test("each cell follows the one before it, up to a depth and a number", async () => {
  // A1 to A70 each add 1 to the cell below, and A71 holds 0. So A70 comes to 1 and A66, which is
  // `cells[65]`, to 5.
  const chain = Array.from({ length: 70 }, (_, at): Cell[] => [{ formula: `A${at + 2}+1` }]);
  const { formulaCalculation, cells } = await preview([...chain, [0]]);
  // the 65th lies too deep, and all before it need it
  expect(formulaCalculation).toEqual({ cached: 0, calculated: 5, unavailable: 65 });
  expect(cells[65]).toEqual(["5"]);

  // All formulas of a workbook share one budget of 1,000 evaluations, so two of these 1,002 go
  // without a result.
  const many = Array.from({ length: 1_002 }, (): Cell[] => [{ formula: "1+1" }]);
  expect((await preview(many)).formulaCalculation).toMatchObject({ calculated: 1_000, unavailable: 2 });
});

test("a long sheet shows its beginning, whose formulas may need what comes later", async () => {
  // Only row 10,151 has three cells. It lies far below the 500 rows shown, yet it must widen them
  // all to three columns.
  const rows: Cell[][] = Array.from({ length: 10_200 }, (_, at) => (at === 10_150 ? [at, 1, 2] : [at]));
  // A1 and A2 both need A10101, which needs A10051. As that one is unknown, all three fail, even
  // A2 with its `*0`. With A10104 they make the four unavailable formulas; A10103 is the cached
  // one.
  rows[0] = [{ formula: "SUM(A10101:A10102)" }];
  rows[1] = [{ formula: "A10101*0" }];
  rows[10_100] = [{ formula: "A10051" }];
  rows[10_101] = [7];
  rows[10_102] = [{ formula: "1", result: 1 }];
  rows[10_103] = [{ formula: "1" }];
  const { cells, totalRows, maxCols, formulaCalculation } = await preview(rows);
  expect([cells.length, totalRows, maxCols]).toEqual([500, 10_200, 3]);
  // the row of A10051 wasn't kept: nobody takes it for an empty one
  expect(cells.slice(0, 3)).toEqual([
    ["", "", ""],
    ["", "", ""],
    ["2", "", ""],
  ]);
  expect(formulaCalculation).toEqual({ cached: 1, calculated: 0, unavailable: 4 });
});

test.each([
  ["en-US", "1/2/2027"],
  ["de-DE", "02.01.2027"],
  ["zh-CN", "2027/1/2"],
])("short dates show as people write them in %s", async (language, shown) => {
  // A format known by its number has no text in the file, so the order of day, month and year has
  // to come from `language`.
  const short = 14;
  // The name is written with a character reference and must come out as "Aä"; 46389 is 2 January
  // 2027.
  const { sheets } = await parseXlsxPreview(workbook({ "A&#228;": { rows: [[46389]] } }, short), language);
  expect(sheets).toMatchObject([{ name: "Aä", cells: [[shown]] }]);
});

test.each([
  ["dd.mm.yyyy", "05.01.2026"],
  ["d.m.yy;@", "5.1.26"],
  ["[$-407]d. mmmm yyyy", "5. January 2026"],
  ["dd.mm.yyyy hh:mm", "05.01.2026 12:00"],
  ["yyyy-mm-dd hh:mm:ss.0", "2026-01-05 12:00:00.0"],
  ["#,##0.00", "46,027.50"],
])("a number with the format %s shows as %s", async (format, shown) => {
  // The whole part, 46027, is 5 January 2026, and the half is noon. A written format wins over the
  // language: with "de" the month stays "January" and the number keeps its English separators.
  const { sheets } = await parseXlsxPreview(workbook({ One: { rows: [[46027.5]] } }, format), "de");
  expect(sheets[0]!.cells).toEqual([[shown]]);
});

test("a result of 0 counts as none where a workbook wants to be worked out", async () => {
  const rows: Cell[][] = [[171, { formula: "A1*2", result: 0 }, { formula: "VLOOKUP(1,2)", result: 0 }]];
  const shown = async (settings: string) =>
    (await parseXlsxPreview(workbook({ One: { rows } }, 0, settings), "en")).sheets[0]!.cells[0];
  // `fullCalcOnLoad` makes both stored zeros count as missing: A1*2 becomes 342, and VLOOKUP,
  // which can't be worked out, shows nothing. Without it, both zeros stay.
  expect(await shown('<calcPr calcId="124519" fullCalcOnLoad="1"/>')).toEqual(["171", "342", ""]);
  expect(await shown("<calcPr/>")).toEqual(["171", "0", "0"]);
});

test("merged cells all show the text of the first one", async () => {
  const { cells } = await preview([["x", "", "y"], ["", ""], ["z"]], "A1:B2");
  expect(cells).toEqual([
    ["x", "x", "y"],
    ["x", "x", ""],
    ["z", "", ""],
  ]);
  // The first cell of this range is empty, so the merge is passed over; otherwise "a" and "b"
  // would be lost behind an empty text.
  expect((await preview([["", "a"], ["b"]], "A1:B2")).cells).toEqual([
    ["", "a"],
    ["b", ""],
  ]);
});

test("some programs put a prefix before each tag", async () => {
  // The prefix is on the tags of the worksheet alone; workbook.xml and styles.xml are written
  // without one.
  const { cells } = await preview([[1, { formula: "A1+1" }]], "", "x:");
  expect(cells).toEqual([["1", "2"]]);
});

test("the first 20 sheets show, and the formulas of all count", async () => {
  const names = Array.from({ length: 25 }, (_, at) => `S${at}`);
  const result = await parseXlsxPreview(
    workbook(Object.fromEntries(names.map((name) => [name, { rows: [[{ formula: "1" }]] }]))),
    "en",
  );
  // S20 to S24 aren't shown, but their formulas are worked out and counted like the others.
  expect(result).toMatchObject({ sheetsLimited: true, formulaCalculation: { calculated: 25 } });
  expect(result.sheets.map(({ name }) => name)).toEqual(names.slice(0, 20));
});

test("another program's workbook without results shows as that program shows it", async () => {
  const file = readFileSync(join(import.meta.dirname, "stock-without-results.xlsx"));
  // Copying the `Buffer` gives a plain array over a buffer of its own, as the parameter's type
  // asks.
  const { sheets } = await parseXlsxPreview(new Uint8Array(file), "en");
  expect(sheets[0]!.cells[1]).toEqual(["00101", "铅笔", "95", "¥2.00", "¥190.00", "2025年1月5日", "需补货"]);
});

// The first four bytes decide most of these. The older form and the one with a password begin
// alike, and only the name "EncryptedPackage" in UTF-16 tells them apart. Half a workbook begins
// like a whole zip archive, so it passes that check and fails later, for want of the archive's
// directory at its end.
test.each([
  ["an older workbook", Buffer.from("d0cf11e0a1b11ae1", "hex"), true],
  [
    "one with a password",
    Buffer.concat([Buffer.from("d0cf11e0", "hex"), Buffer.from("EncryptedPackage", "utf16le")]),
    false,
  ],
  ["a text with that ending", Buffer.from("a,b\n1,2\n"), false],
  ["half a workbook", workbook({ One: { rows: [["x"]] } }).slice(0, 600), false],
])("%s is refused", async (_, bytes, isOld) => {
  // The failure is turned into a value to look at. Should parsing succeed, its result would land
  // here and fail the `Error` check.
  const error = await parseXlsxPreview(new Uint8Array(bytes), "en").catch((failure: unknown) => failure);
  expect(error).toBeInstanceOf(Error);
  expect(isOldSpreadsheetFormatError(error)).toBe(isOld);
});
