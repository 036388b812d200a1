/*
 * Pins down how the cells of an imported table are understood, from single numbers and days up to
 * column types, headings, closing totals, joined cells and raw XML. Many cases are rows of input
 * and expected answer handed straight to one function. The survey, the heading and the joined
 * cells keep state between rows, so their cases build a new one, feed it row by row and judge what
 * came out at the end. Streams are made in memory, so no case needs a file.
 */
import { Readable } from "node:stream";
import { expect, it } from "vitest";
import type { FieldType } from "#protocol/tables/fieldTypes.ts";
import { separatorOf } from "#protocol/sheets/delimited.ts";
import { dayIn } from "#protocol/tables/writtenDays.ts";
import { numberIn } from "#protocol/tables/writtenValues.ts";
import { belowHeading, headingAt } from "./heading.ts";
import { fillJoined, joinedIn } from "./joinedCells.ts";
import { lookOfFormat, meaningOfFormat, textOfNumber } from "./numberFormats.ts";
import { proposeMapping } from "./proposeMapping.ts";
import { split } from "./readCells.ts";
import { scanXml } from "./scanXml.ts";
import type { FileCell } from "./rows.ts";
import { type ColumnSurvey, createSurvey, type Habits } from "./surveyColumns.ts";

// Each text is read twice, since the same signs can mean two numbers: "1.234" is 1.234 with a
// decimal point but 1234 with a decimal comma. Undefined means that the text is no number in that
// reading. Seventeen digits are refused both ways, as a double can't hold every whole number of
// that size.
it.each<[text: string, point: number | undefined, comma: number | undefined]>([
  ["-5", -5, -5],
  ["1,234.50", 1234.5, undefined],
  ["1.234,5", undefined, 1234.5],
  ["1.234", 1.234, 1234],
  ["¥1,234", 1234, 1.234],
  ["12 %", 0.12, 0.12],
  ["(7)", -7, -7],
  ["EUR 3", 3, 3],
  ["1e-3", 0.001, undefined],
  ["12345678901234567", undefined, undefined],
  ["1,23,4", undefined, undefined],
  ["5 apples", undefined, undefined],
])("reads the number %s, with a point %s, with a comma %s", (text, point, comma) => {
  expect([numberIn(text), numberIn(text, true)]).toEqual([point, comma]);
});

// The second value is the reading with the day first, the third with the month first. Slashes
// allow both orders, dots only the first here. A day that the calendar lacks, or two different
// separators in one day, gives undefined rather than a near guess.
it.each([
  ["5.1.2027", "2027-01-05", undefined],
  ["2/3/27 9:05 PM", "2027-03-02 21:05:00", "2027-02-03 21:05:00"],
  // of a birth rather than of a day far ahead
  ["5.3.61", "1961-03-05", undefined],
  ["31.02.2027", undefined, undefined],
  ["1/2.2027", undefined, undefined],
])("reads the day %s", (text, dayFirst, monthFirst) => {
  expect([dayIn(text, "day_first"), dayIn(text, "month_first")]).toEqual([dayFirst, monthFirst]);
});

// Every cell must fit for a column to get a type: one "n/a" turns numbers into text. "007" counts
// as no number because its zeros would be lost. A single cell can settle the order of days, as
// "31/1/2027" does for "1/2/2027". For a select each value has to occur three times, so the column
// with "done" only once stays text.
it.each<[cells: (string | number | boolean)[], type: FieldType, writing?: string]>([
  [["1", "2.5"], "number"],
  [["1,5", "2"], "number", "decimal_comma"],
  [["0,125", "0,250"], "number", "decimal_comma"],
  [["7.5%", "12 %"], "percent"],
  [["007", "12"], "text"],
  [["1", "2", "n/a"], "text"],
  [["31/1/2027", "1/2/2027"], "date", "day_first"],
  [["1/31/2027", "1/2/2027"], "date", "month_first"],
  [["2027-01-31 09:00:00", "2027-02-01"], "date"],
  [["31-Jan-2027", "March 1, 2027"], "date"],
  [["1er mars 2027", "dimanche 3 janv. 2027", "3. März 2027", "3 de enero de 2027"], "date"],
  [["Lot 3 mai 2027", "3 jui 2027"], "text"],
  [["是", "否"], "checkbox"],
  [["open", "done", "open", "done", "open", "done"], "select"],
  [["open", "done", "open", "open"], "text"],
  [[5, "6"], "number"],
  [["first\nsecond"], "long_text"],
])("a column of %j is one of the type %s", (cells, field_type, writing) => {
  const survey = createSurvey();
  for (const cell of cells) survey.add([cell]);
  // These habits only break ties. "1/31/2027" still makes its column month_first, although
  // day_first is the likely order here.
  const [column] = survey.columns({ isCommaLikely: false, likelyDays: "day_first" });
  expect([column!.field_type, column!.writing]).toEqual([field_type, writing]);
});

/**
 * Looks are kept by the column's place, and the cases below have a single column, hence the key 0.
 */
const looks = (...codes: string[]) => new Map([[0, new Set(codes.map((code) => lookOfFormat(164, code)))]]);

// Dashes are taken off before counting: "5.00 €", "-" and "- €" leave 3 - 2 = 1 written cell,
// which is an amount. Two dashes alone leave 0 and stay text. Four decimals, as in "0.0345 €",
// make a number instead of a currency, which would hide the last figures. 6222021234567890 is
// above 1e15 and isn't counted as a number, so 1 of 2 cells fits and the column is text.
it.each<[cells: FileCell[], file: Partial<Habits>, expected: Partial<ColumnSurvey>]>([
  [["13800138000", "15912345678"], {}, { field_type: "phone" }],
  [[13800138000, 15912345678], { hasTypes: true }, { field_type: "phone" }],
  [["+49 30 123456", "+493098765432"], {}, { field_type: "phone" }],
  [["100000", "518000"], {}, { field_type: "number", form: { grouping: false } }],
  [["1,234.50", "1200"], {}, { field_type: "number", form: undefined }],
  [["7", "12.5"], {}, { field_type: "number", form: undefined }],
  [["7.00", "-12.50"], {}, { field_type: "number", form: { decimals: 2 } }],
  [["1 250,50 €", "0"], {}, { field_type: "currency", writing: "decimal_comma", form: { currency: "€" } }],
  [["CHF 5.00", "CHF 7.50"], {}, { field_type: "currency", form: { currency: "CHF" } }],
  [["NT$12,000", "NT$ 8,000", "NT$ -"], {}, { field_type: "currency", form: { currency: "NT$" } }],
  [["12,000원", "-5,000 원"], {}, { field_type: "currency", form: { currency: "원" } }],
  [["5.00 €", "$7.50"], {}, { field_type: "text" }],
  [["5.00 €", "-", "- €"], {}, { field_type: "currency", form: { currency: "€" } }],
  [["2027-01-31", "–"], {}, { field_type: "date" }],
  [["2027. 1. 6.", "2027년 1월 13일 (수)", "2027-01-06 오후 2:30"], {}, { field_type: "date" }],
  [["26.12.03", "27.01.05"], { likelyDays: "year_first" }, { field_type: "date", writing: "year_first" }],
  [["26.12.03", "27.01.05"], {}, { field_type: "date", writing: "day_first" }],
  [["61.03.05", "27. 1. 5."], {}, { field_type: "date", writing: "year_first" }],
  [["-", "-"], {}, { field_type: "text" }],
  [["VRAI", "FAUX"], {}, { field_type: "checkbox" }],
  [["0.0345 €", "0.1200 €"], {}, { field_type: "number" }],
  [[2024, 2025], { hasTypes: true }, { field_type: "number", form: { grouping: false } }],
  [[1234.5], { hasTypes: true, looks: looks("#,##0") }, { field_type: "number", form: undefined }],
  [[1234.5], { looks: looks("#,##0.00 [$€-40C]") }, { field_type: "currency", form: { currency: "€" } }],
  [[1234.5], { looks: looks('#,##0.00\\ "EUR"', "General") }, { form: { currency: "EUR" } }],
  [["2026013100017"], { hasTypes: true }, { field_type: "text" }],
  [["1,5", "2,5"], { hasTypes: true }, { field_type: "number", writing: "decimal_comma" }],
  [[6222021234567890, 5], { hasTypes: true }, { field_type: "text" }],
  [[["red", "new"], ["red"]], { hasTypes: true }, { field_type: "multi_select" }],
  [[["red"], "new"], { hasTypes: true }, { field_type: "text" }],
])("a column of %j in a file like %j becomes %j", (cells, file, expected) => {
  const survey = createSurvey();
  for (const cell of cells) survey.add([cell]);
  // The case's own habits come last, so that one of them can replace the likely order of days.
  const [column] = survey.columns({ likelyDays: "day_first", ...file });
  // A survey without a form lacks the key altogether, and toMatchObject wouldn't find an expected
  // undefined there. The spread puts the key in first; a real form then overwrites it.
  expect({ form: undefined, ...column }).toMatchObject(expected);
});

it("columns go to the fields of their names, each field once, and not to those that a table fills itself", () => {
  // The id equals the name, so that the expected lists below can be read without looking anything
  // up.
  const field = (name: string, field_type: FieldType = "text") => ({
    id: name,
    name,
    field_type,
    is_primary: name === "Name",
  });
  const fields = [field("Name"), field("Town"), field("Made", "created_time"), field("Files", "attachment")];
  // One survey for each of the eight names, all of them text, so that only the names decide.
  const surveys = Array.from({ length: 8 }, () => ({ field_type: "text" as const, samples: [] }));
  const names = ["town", "Town", "Made", "Files", "Age", "age", "", "Name"];
  // Shortens each proposal to one word: "-" for a skipped column, the id for an existing field,
  // and "+" with the name for a field to be made.
  const propose = (target: { isEmpty: boolean; makesFields: boolean }, of = fields) =>
    proposeMapping(names, surveys, { fields: of, ...target }, (index) => `Column ${index}`).map(
      ({ name, field_id, is_skipped }) => (is_skipped ? "-" : (field_id ?? `+${name}`)),
    );
  // "town" takes the field Town whatever its case, so the second "Town" needs a new name. "Age"
  // and "age" clash in the same way. The column without a name gets what the callback says for its
  // index, 6.
  expect(propose({ isEmpty: false, makesFields: true })).toEqual([
    "Town",
    "+Town 2",
    "-",
    "-",
    "+Age",
    "+age 2",
    "+Column 6",
    "Name",
  ]);
  // Where no fields may be made, the columns that would have become new ones are skipped instead.
  expect(propose({ isEmpty: false, makesFields: false })).toEqual([
    "Town",
    "-",
    "-",
    "-",
    "-",
    "-",
    "-",
    "Name",
  ]);
  const empty = [{ ...field("名称"), is_primary: true }, field("Town")];
  // In an empty table the primary field still gets a column though no name fits it: here the third
  // one, "Made".
  expect(propose({ isEmpty: true, makesFields: false }, empty).slice(0, 3)).toEqual(["Town", "-", "名称"]);
});

// A closing row is left out as a total only if it has an amount and nothing but blanks or dashes
// between. "Total" beside "Lyon", without any amount, or as part of a longer name stays a record.
it.each<[last: FileCell[], isRecord: boolean]>([
  [["", "Total TTC :", "1 250,50 €"], false],
  [["Summe", "-", 12], false],
  [["合 计", null, 12], false],
  [["합계", null, "25건"], false],
  [["Total Énergies", "", 12], true],
  [["Total", "Lyon", 12], true],
  [["Total", "", ""], true],
])("a list that ends with %j has a record in it: %s", (last, isRecord) => {
  const rows: number[] = [];
  const below = belowHeading(
    () => undefined,
    (_, row) => void rows.push(row),
  );
  below.take(["Name", "Town", "Amount"], 1);
  below.take(["Ann", "Lyon", 12], 2);
  below.take(last, 3);
  const problems = below.end();
  // The last row ends up in exactly one place: among the records, or among the problems under its
  // own row number. It never vanishes silently.
  expect([rows, problems.map(({ row }) => row)]).toEqual(isRecord ? [[2, 3], []] : [[2], [3]]);
});

// A heading may take two rows. Names of the lower row stand alone where they differ, as "high" and
// "low" do; "Hb" comes under both visits, so the upper name goes before it. A row such as null and
// "Bath" is a record with a gap, not a second row of names. A column that has cells but no name
// keeps its place as "".
it.each<[rows: FileCell[][], names: string[], records: number]>([
  [
    [
      ["No", "Pressure", null, "Note"],
      [null, "high", "low", null],
      ["A1", 120, 80, null],
    ],
    ["No", "high", "low", "Note"],
    1,
  ],
  [
    [
      ["No", "Visit 1", "", "Visit 2"],
      ["", "Hb", "ALT", "Hb", "ALT"],
      ["A1", "12.5", "20", "12.9", "<5"],
    ],
    ["No", "Visit 1 Hb", "Visit 1 ALT", "Visit 2 Hb", "Visit 2 ALT"],
    1,
  ],
  // a record without a name, and one that goes on beside the heading
  [
    [
      ["Name", "Town"],
      [null, "Bath"],
      ["Ann", "Ely"],
    ],
    ["Name", "Town"],
    2,
  ],
  [
    [
      ["Name", "Town", null],
      ["Ann", "Ely", "moved"],
      ["Bob", "Bath", 5],
    ],
    ["Name", "Town", ""],
    2,
  ],
])("a heading of %j has the names %j", (rows, names, records) => {
  // Holds the heading and the records in the order they are told, so the first entry has to be the
  // heading and the rest are counted as records.
  const found: unknown[] = [];
  const below = belowHeading(
    (heading) => void found.push(heading),
    (cells) => void found.push(cells),
  );
  rows.forEach((cells, row) => below.take(cells, row));
  below.end();
  expect([found[0], found.length - 1]).toEqual([names, records]);
});

it("rows say what they share with the ones above by joined cells, but count no number twice", async () => {
  const sheet =
    '<sheetData/><mergeCells count="3"><mergeCell ref="A2:A4"/><mergeCell ref="C2:C4"/><mergeCell ref="A1:C1"/>';
  // The cut after 18 characters falls inside the name of the mergeCells tag, so a range is only
  // found if the pieces are put together again.
  const pieces = [sheet.slice(0, 18), sheet.slice(18)].map((text) => Buffer.from(text));
  const joined = await joinedIn(Readable.from(pieces));
  // The range A1:C1 runs across a single row and has nothing to pass down, so only columns 0 and 2
  // remain.
  expect(joined.map(({ column }) => column)).toEqual([0, 2]);
  const rows: unknown[] = [];
  const take = fillJoined(joined, (cells) => void rows.push(cells));
  take(["Name", "Visit", "Paid"], 1);
  take(["Ann", "V1", 30], 2);
  // Row 3 gets "Ann" from above, but not the 30: repeated, it would be added up twice. Row 5 lies
  // below A2:A4 and stays empty.
  take([null, "V2"], 3);
  take([], 5);
  expect(rows).toEqual([["Name", "Visit", "Paid"], ["Ann", "V1", 30], ["Ann", "V2"], []]);
});

it("finds what separates cells, and the row that names the columns", () => {
  expect(separatorOf("a;b\n1,5;2,5\n")).toBe(";");
  expect(separatorOf("1,5;2,5\n3,5;4,5\n")).toBe(";");
  // Only the comma is ruled out, as it stands inside a number in one line; what is answered
  // instead is left open.
  expect(separatorOf("Price\n1,5\n2\n")).not.toBe(",");
  // Places count from 0, so 1 is the second row: the title above it fills just one cell.
  expect(headingAt([["Takings 2025"], ["Month", "Food", null, "Total"], ["May", 1, 2, 3]])).toBe(1);
  // The callback knows which texts are whole choices, which keeps "a, b" from being cut at its
  // comma.
  expect(split("a, b, c", (text) => text === "a, b")).toEqual(["a, b", "c"]);
});

// Workbooks count days, with the time as a fraction: .395833 of a day is 9.5 hours, and 1.5 days
// under "[h]:mm" are 36 hours. Serial 59 guards the start of 1900, where the count includes a 29
// February that never was, so earlier days need another offset than later ones. A quoted percent
// sign is mere decoration and leaves 7.5 as it is.
it.each([
  [14, undefined, 46_053, "2026-01-31"],
  [164, 'yyyy"年"m"月"', 46_053, "2026-01-31"],
  [22, undefined, 46_053.395833333336, "2026-01-31 09:30:00"],
  [164, "[h]:mm", 1.5, "36:00:00"],
  [20, undefined, 1 / 3, "08:00:00"],
  [14, undefined, 59, "1900-02-28"],
  [10, undefined, 0.075, "7.5%"],
  [164, '0.0" %"', 7.5, 7.5],
])("a number with the format %i %s shows as something else", (id, code, days, text) => {
  const meaning = meaningOfFormat(id, code);
  expect(meaning === "number" ? days : textOfNumber(days, meaning, false)).toBe(text);
});

it("formats that only look like times say a number", () => {
  // The first three each hold a "d" that stands for no day: in quotes, in a colour's name, and
  // after an underscore, where it only sets a width.
  for (const code of ['0.00 "days"', "[Red]0", "#,##0_d", "General"])
    expect(meaningOfFormat(164, code)).toBe("number");
});

it("reads XML in whatever pieces it comes", async () => {
  // Holds what a simple search for "<" and ">" would trip over: a tag inside a comment, a ">" and
  // other quotes inside a value, and a tag inside CDATA.
  const xml = `<?xml version="1.0"?><!-- <c> --><x:row a='1 > "0"'><x:c r="A1"/>t &lt;&#x4e2d;<![CDATA[<b>]]></x:row>`;
  const bytes = new TextEncoder().encode(xml);
  // Size 1 cuts through every tag and entity, while 1000 gives everything at once; the result has
  // to be the same.
  for (const size of [1, 7, 1000]) {
    const heard: string[] = [];
    await scanXml(
      (async function* () {
        for (let at = 0; at < bytes.length; at += size) yield bytes.subarray(at, at + size);
      })(),
      {
        open: (name, attributes) => void heard.push(`<${name}${attributes}`),
        close: (name) => void heard.push(`/${name}`),
        text: (text) => void heard.push(text),
      },
    );
    // Text may come in several pieces, so only the joined whole is compared. The empty element c
    // is told as opened and closed at once, before the text after it.
    expect(heard.join("")).toBe(`<row a='1 > "0"'<c r="A1"/ct <中<b>/row`);
  }
});
