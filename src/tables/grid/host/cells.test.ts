/*
 * Checks how text becomes cell values and how cells are copied, pasted, filled and emptied, with
 * their links and files. Many tests hand small made-up fields and records straight to the readers
 * and planners. Those that duplicate, fill or empty rows work on a table from openTestTable and
 * wait until its session or server shows a change before they go on. The language and apiService
 * are shared between tests, so a test that changes one of them sets it again at its end.
 */
import { expect, test, vi } from "vitest";
import type { AttachmentReference, TableField, TableRecord } from "#protocol/tables/model.ts";
import { apiService } from "#src/services/api.ts";
import i18n from "#src/services/i18n.ts";
import { exactNumber } from "#src/tables/data/cellDisplay.ts";
import { openTestTable } from "#src/tables/data/testing.ts";
import { typedValue } from "../input/editing.ts";
import { clearSelection } from "./clipboard/clipboard.ts";
import { copiedCells, wasCut } from "./clipboard/copyCells.ts";
import { withLinkedNames } from "./clipboard/linkedNames.ts";
import { planPaste } from "./clipboard/planPaste.ts";
import { parseTsv, readPaste } from "#src/services/pastedRows.ts";
import { fillSelection } from "./fillSelection.ts";
import { fillValues } from "./fillValues.ts";
import { duplicateRecord } from "./rowCommands.ts";
import { normalizeOpenableUrl } from "#src/tables/data/openableUrl.ts";
import { readCellText } from "#src/tables/data/readCellText.ts";

/**
 * The id is the type's name, so a record's values are keyed by type, and two fields of one type
 * need an id in more, which is spread last and wins.
 */
const field = (field_type: TableField["field_type"], more: Partial<TableField> = {}): TableField => ({
  id: field_type,
  table_id: "t",
  name: field_type,
  field_type,
  is_primary: false,
  sort_order: 0,
  description: "",
  default_value: null,
  options: {},
  width: null,
  validation_rules: null,
  visibility_roles: [],
  ...more,
});
const record = (id: string, fields: TableRecord["fields"]) => ({ id, fields }) as TableRecord;
/**
 * Stands in for the lookup of people and finds none, whatever the name.
 */
const nobody = () => undefined;

// With both separators the last one parts the decimals: 1.234,567 is 1234.567. A lone comma before
// three digits parts thousands, except after a leading 0, as in 0,125. Brackets mean minus,
// percents are stored as fractions (30 becomes 0.3), and blank text is an empty cell, not an
// error. Quotes keep a comma within one choice.
test.each([
  ["number", "(1,234.50)", -1234.5],
  ["number", "1.234,50", 1234.5],
  ["number", "1,234", 1234],
  ["number", "1,234,567", 1_234_567],
  ["number", "1.234,567", 1234.567],
  ["number", "0,125", 0.125],
  ["currency", "¥ 12", 12],
  ["currency", "-¥1,200元", -1200],
  ["number", "１２．５", 12.5],
  ["number", "−5", -5],
  ["percent", "−5 %", -0.05],
  ["currency", "($12.00)", -12],
  ["currency", "$ -", 0],
  ["percent", "30", 0.3],
  ["percent", "7.3 %", 0.073],
  ["rating", "3.5", 4],
  ["multi_select", '"a, b", c', ["a, b", "c"]],
  ["date", "2027/3/5", "2027-03-05"],
  ["date", "2027-03-05", "2027-03-05"],
  ["date", "5-Mar-27", "2027-03-05"],
  ["date", "Friday, March 5, 2027", "2027-03-05"],
  ["date", "3/5", `${new Date().getFullYear()}-03-05`],
  ["text", "   ", null],
] as const)("%s takes %j", (type, text, value) => {
  expect(readCellText(field(type), text)).toEqual({ valid: true, value });
});

test("where people part decimals by a comma, a point parts thousands, and what they copy and edit says so", async () => {
  await i18n.changeLanguage("de-DE");
  const read = (text: string) => readCellText(field("number"), text);
  for (const [text, value] of [
    ["1.234", 1234],
    ["1.234.567", 1_234_567],
    ["1,234", 1.234],
    ["0.125", 0.125],
    ["1,234.50", 1234.5],
  ] as const)
    expect(read(text)).toEqual({ valid: true, value });
  // The way there and back shows that exactNumber writes a decimal comma here; written with a
  // point, 1.234 would come back as 1234.
  expect(read(exactNumber("number", 1.234, i18n.language))).toEqual({ valid: true, value: 1.234 });
  const editor = { kind: "text", text: "1", base: 1, align: "right" } as const;
  // With a decimal point 1.000 would equal the old 1, but in German it is a thousand, so it has to
  // count as a change.
  expect(typedValue({ initialText: "1", editor }, "1.000")).toEqual({ value: "1.000" });
  // In German a lone 1.234 is 1234 anyway, so the later test of pasted columns would prove nothing
  // if this language stayed.
  await i18n.changeLanguage("zh-CN");
});

// The long number has more digits than a JavaScript number can hold exactly, and is refused rather
// than rounded. Room 5 has a number in it but is still no date. Names of people and records fail
// here because the lookup finds nobody.
test.each([
  ["number", "many", "invalid_number"],
  ["currency", "€", "invalid_number"],
  ["number", "12345678901234567890", "number_precision_exceeded"],
  ["rating", "-1", "invalid_number"],
  ["date", "soon", "invalid_date"],
  ["date", "Room 5", "invalid_date"],
  ["user", "Nobody", "invalid_value"],
  ["link", "Some title", "invalid_value"],
] as const)("%s refuses %j", (type, text, errorCode) => {
  expect(readCellText(field(type), text, nobody)).toMatchObject({ valid: false, errorCode });
});

// Quotes enclose a cell only if they open it and close right before its end. So the quoted line
// break stays in one cell and doubled quotes become single, while 5" pipe and "6" pipe keep
// theirs. The last line break starts no further row.
test("a table of another program keeps its cells, whatever is in them", () => {
  expect(parseTsv('a\t\tb\r\n"two\nlines"\t"say ""hi"""\n5" pipe\t"6" pipe\n')).toEqual([
    ["a", "", "b"],
    ["two\nlines", 'say "hi"'],
    ['5" pipe', '"6" pipe'],
  ]);
  // With true as second argument two lines of prose stay one cell in spite of their commas; with
  // false, lines parted by semicolons become two rows.
  const sentence = "Well, that works.\nYes, it does, too.";
  expect(readPaste({ text: sentence, html: "" }, true)).toEqual([[{ text: sentence }]]);
  expect(readPaste({ text: "name;size\nboat;3", html: "" }, false)).toHaveLength(2);
});

// The HTML table decides when there is one: its empty row stays, so that Bo, Li lands in the third
// row and not the second. Plain text without HTML loses its blank line.
test("a spreadsheet's empty rows keep their place, and its commas part nothing", () => {
  const text = "Smith, Ann\n\nBo, Li\n";
  const html = "<table><tr><td>Smith, Ann</td></tr><tr><td></td></tr><tr><td>Bo, Li</td></tr></table>";
  const rows = [[{ text: "Smith, Ann" }], [{ text: "" }], [{ text: "Bo, Li" }]];
  expect(readPaste({ text, html }, true)).toEqual(rows);
  expect(readPaste({ text: "a\n\nb", html: "" }, false)).toHaveLength(2);
});

// The shown 7.51% would read back as 0.0751, so the full 0.07512 has to travel beside the shown
// text. The tab, quotes and angle brackets check that the text also survives being packed into a
// table.
test("copied cells come back with all their digits", () => {
  const percent = field("percent");
  const copied = copiedCells({
    fields: [field("text"), percent],
    records: [record("1", { text: 'a "tab"\t<b>', percent: 0.07512 })],
    hasHeader: false,
    textOf: ({ id }) => (id === "text" ? 'a "tab"\t<b>' : "7.51%"),
  });
  const rows = readPaste(copied, false);
  const plan = planPaste({
    rows,
    fields: [field("text"), percent],
    records: [record("2", {})],
    maxCreates: 0,
    personNamed: nobody,
  });
  expect(plan.updates.map(({ value }) => value)).toEqual(['a "tab"\t<b>', 0.07512]);
});

// The shown text is only Ann, so the id has to come with the copy. It is of use only where
// foreignTableId is the same; in a field that leads to boats the cell is counted as invalid.
test("copied links go into fields that lead to the same table", () => {
  const to = (foreignTableId: string) => field("link", { options: { foreignTableId } });
  const links = { link: [{ id: "ann", title: "Ann" }] };
  const copied = { fields: [to("people")], records: [record("1", links)], hasHeader: false };
  const rows = readPaste(copiedCells({ ...copied, textOf: () => "Ann" }), false);
  const pasted = (table: string) =>
    planPaste({ rows, fields: [to(table)], records: [record("2", {})], maxCreates: 0, personNamed: nobody });
  expect(pasted("people").updates).toMatchObject([{ value: [{ id: "ann" }] }]);
  expect(pasted("boats")).toMatchObject({ updates: [], skipped: { invalid: 1 } });
});

test("pasted names of records become links, and what nobody or several are called is told", async () => {
  // The index gives the ids p0 to p3, so the two Bobs are p1 and p2 and their name is ambiguous.
  const people = ["Ann", "Bob", "Bob", "Fox, Ltd"].map((title, index) => ({ id: `p${index}`, title }));
  // The answer is the same for each call, so picking the right titles is up to withLinkedNames.
  const call = vi.spyOn(apiService, "call").mockResolvedValue({ records: people } as never);
  const columns = [field("text"), field("link", { options: { foreignTableId: "people" } })];
  // The second cell is matched as a whole title, trimmed, although it holds a comma. In the third,
  // Fox is nobody's title, so the whole cell stays unlinked, Ann included, and is reported as
  // written. The empty cell gets no link and isn't reported.
  const cells = ["Ann", " Fox, Ltd", "Ann, Fox", "Bob", ""].map((text) => [{ text: "Ann" }, { text }]);
  const { rows, unknown } = await withLinkedNames(cells, columns);
  const ids = rows.map(([, cell]) => (cell!.value as { id: string }[] | undefined)?.map(({ id }) => id));
  expect(ids).toEqual([["p0"], ["p3"], undefined, undefined, undefined]);
  expect(unknown).toEqual(["Ann, Fox", "Bob"]);
  expect(rows[0]![0]).toEqual({ text: "Ann" });
  call.mockRestore();
});

// In a OneMany link each order has one owner, so pasting o1 into a new row would take it from
// acme.
test("linked records that belong to one record stay there, unless they alone are pasted", () => {
  const orders = field("link", { options: { foreignTableId: "orders", relationship: "OneMany" } });
  const copy = (isCut: boolean) =>
    copiedCells({
      fields: [field("text"), orders],
      records: [record("acme", { text: "Acme", link: [{ id: "o1", title: "O1" }] })],
      hasHeader: false,
      isCut,
      textOf: ({ id }) => (id === "text" ? "Acme" : "O1"),
    });
  const paste = (mayTakeLinks: boolean) =>
    planPaste({
      rows: readPaste(copy(false), false),
      fields: [field("text"), orders],
      records: [],
      maxCreates: 1,
      mayTakeLinks,
      personNamed: nobody,
    });
  // The refused link costs only its own cell: the row is still made with its text. With
  // mayTakeLinks the order moves to the new row.
  expect(paste(false)).toMatchObject({ creates: [{ text: "Acme" }], skipped: { invalid: 1 } });
  expect(paste(true).creates).toMatchObject([{ link: [{ id: "o1" }] }]);
  expect([wasCut(copy(true).html), wasCut(copy(false).html)]).toEqual([true, false]);
});

// One clear cell settles its column. In 99,50 the comma must part decimals, so 1.234 is 1234; 31
// can't be a month, so 5/1/2027 is the fifth of January.
test("a pasted column is read as all of it is written", () => {
  const rows = [
    ["1.234", "5/1/2027"],
    ["99,50", "31/1/2027"],
  ].map((row) => row.map((text) => ({ text })));
  const fields = [field("number"), field("date")];
  expect(planPaste({ rows, fields, records: [], maxCreates: 2, personNamed: nobody }).creates).toEqual([
    { number: 1234, date: "2027-01-05" },
    { number: 99.5, date: "2027-01-31" },
  ]);
});

// Apples is unchanged and gives no update, while 3 replaces 2 and carries the old value as base.
// Plums uses up the one new row allowed, so Figs is counted under rows. The empty fourth cell lies
// outside the columns but counts as nothing.
test("a paste fills the rows that show, then makes new ones, and counts what it leaves out", () => {
  const cells = [["Apples", "3", "red", ""], ["Pears", "many"], ["Plums", "4"], ["Figs"]];
  const plan = planPaste({
    rows: cells.map((row) => row.map((text) => ({ text }))),
    fields: [field("text"), field("number")],
    records: [record("1", { text: "Apples", number: 2 }), record("2", {})],
    maxCreates: 1,
    personNamed: nobody,
  });
  expect(plan).toEqual({
    updates: [
      { recordId: "1", fieldId: "number", value: 3, base: 2 },
      { recordId: "2", fieldId: "text", value: "Pears", base: null },
    ],
    creates: [{ text: "Plums", number: 4 }],
    // one is no number, and for another there is no column
    skipped: { readonly: 0, invalid: 2, rows: 1 },
  });
});

// Where the linked record can have only one owner, as in OneMany and OneOne, a copied link would
// take it from r0. Both ways of copying are tried, duplicating the row and filling downwards.
test.each([
  ["ManyMany", true],
  ["ManyOne", true],
  ["OneMany", false],
  ["OneOne", false],
] as const)(
  "a copy of a row has its %s links: %s, and the original keeps them",
  async (relationship, isCopied) => {
    const options = { foreignTableId: "orders", relationship };
    const { session, server } = openTestTable({ records: 2, fields: [{}, { field_type: "link", options }] });
    const surface = session.surface("pane");
    await vi.waitFor(() => expect(surface.rows.count).toBe(2));
    const { fields } = session.store.getState();
    const link = fields[1]!.id;
    server.editAsOther("r0", link, [{ id: "o1", title: "O1" }]);
    server.editAsOther("r1", link, []);
    // The duplicate is made from the session's record, so the other user's edit has to arrive
    // there first.
    await vi.waitFor(() => expect(session.records.get("r0")?.fields[link]).toMatchObject([{ id: "o1" }]));
    const copy = duplicateRecord(surface, session.records.get("r0")!);
    await vi.waitFor(() => expect(server.ids).toContain(copy));
    // Corners are column, then row: columns 0 to 1 of row 0, the row of r0. The fill has to reach
    // r1.
    const source = [
      [0, 0],
      [1, 0],
    ] as const;
    await fillSelection({ surface, fields } as never, source, 2);
    // In two of the cases no link is to arrive; without this wait they could pass before the fill
    // had reached the server.
    await vi.waitFor(() => expect(server.requests).toContain("update"));
    const linked = (id: string) => (server.cell(id, link) as unknown[] | undefined)?.length === 1;
    expect(["r0", copy, "r1"].map(linked)).toEqual([true, isCopied, isCopied]);
  },
);

// The three cells share one file_id but need three reference_ids; with a shared one, taking the
// file out of one row couldn't be told from taking it out of another.
test("copies of a row have its files by references of their own, so that each can be taken out alone", async () => {
  const { session, server } = openTestTable({ records: 2, fields: [{}, { field_type: "attachment" }] });
  const surface = session.surface("pane");
  await vi.waitFor(() => expect(surface.rows.count).toBe(2));
  const { fields } = session.store.getState();
  const files = fields[1]!.id;
  server.editAsOther("r0", files, [{ reference_id: "plan", file_id: "plan", name: "plan.pdf" }]);
  server.editAsOther("r1", files, []);
  await vi.waitFor(() => expect(session.records.get("r0")?.fields[files]).toHaveLength(1));
  const copy = duplicateRecord(surface, session.records.get("r0")!);
  await vi.waitFor(() => expect(server.ids).toContain(copy));
  // Only column 1, the attachments, is filled from row 0.
  await fillSelection(
    { surface, fields } as never,
    [
      [1, 0],
      [1, 0],
    ],
    2,
  );
  await vi.waitFor(() => expect(server.cell("r1", files)).toHaveLength(1));
  const found = ["r0", copy, "r1"].flatMap((id) => server.cell(id, files) as AttachmentReference[]);
  expect(found.map(({ file_id }) => file_id)).toEqual(["plan", "plan", "plan"]);
  expect(new Set(found.map(({ reference_id }) => reference_id)).size).toBe(3);
});

// For rows and columns each pair is a range of its own: rows 1 and 3 are emptied and row 2 stays.
// For cells the two pairs are opposite corners, column first, and may come in reverse: 1,2 to 0,1
// empties columns 0 to 1 in rows 1 to 2.
test.each([
  [
    "Rows",
    [
      [1, 1],
      [3, 3],
    ],
    ["f0 f1 f2", "", "f0 f1 f2", ""],
  ],
  [
    "Columns",
    [
      [0, 0],
      [2, 2],
    ],
    ["f1", "f1", "f1", "f1"],
  ],
  [
    "Cells",
    [
      [1, 2],
      [0, 1],
    ],
    ["f0 f1 f2", "f2", "f2", "f0 f1 f2"],
  ],
] as const)("emptied %s %j leave what stands between them", async (type, ranges, left) => {
  const { session, server } = openTestTable({ records: 4, fields: [{}, {}, {}] });
  const surface = session.surface("pane");
  await vi.waitFor(() => expect(surface.rows.count).toBe(4));
  const { fields } = session.store.getState();
  await clearSelection({ surface, fields } as never, { type, ranges });
  // Names the fields that still have a value in a row, so an emptied row gives an empty string.
  const filled = (id: string) => fields.flatMap((field) => (server.cell(id, field.id) ? [field.id] : []));
  await vi.waitFor(() => expect(server.ids.map((id) => filled(id).join(" "))).toEqual(left));
});

// Numbers follow the straight line that fits best, rounded to the decimals of the source: 1, 2, 4
// rises by 1.5 a row, so 5.33, 6.83, 8.33 and 9.83 become 5, 7, 8, 10. Upwards, the value nearest
// the source comes first. Text repeats instead, and going up it starts from its last value, B.
test.each([
  ["number", [1, 2, 4], 4, "down", [5, 7, 8, 10]],
  ["number", [1, 2, 4], 3, "up", [-1, -2, -4]],
  ["number", [5, 5], 2, "down", [5, 5]],
  ["number", [0.1, 0.2], 1, "down", [0.3]],
  ["date", ["2027-03-27", "2027-03-28"], 2, "down", ["2027-03-29", "2027-03-30"]],
  ["text", ["A", "B"], 3, "up", ["B", "A", "B"]],
] as const)("%s: %j goes on %i rows %s", (type, source, count, direction, values) => {
  expect(fillValues(source, field(type), count, direction)).toEqual(values);
});

// Without a scheme https is put in front, also for localhost:8080, where the part before the colon
// is a host and not a scheme. Outer spaces go, but inner ones and capitals stay as typed. Other
// schemes, bare paths and empty text give null.
test.each([
  ["example.com/a b", "https://example.com/a b"],
  ["localhost:8080/x", "https://localhost:8080/x"],
  ["//example.com", "https://example.com"],
  [" HTTP://example.com ", "HTTP://example.com"],
  ["javascript:alert(1)", null],
  ["mailto:a@b.c", null],
  ["/etc/passwd", null],
  ["", null],
])("the address %j opens %j", (typed, url) => {
  expect(normalizeOpenableUrl(typed)).toBe(url);
});
