/*
 * Tests import and export through HTTP against a real backend, which each test starts anew with
 * one team, its owner and an empty table. `bringIn` and `preview` send a file as the body, `post`
 * also sends forms and JSON, and `takeOut` fetches an export. What arrived is then mostly read
 * back with `records`, by field names. Imports ask for English and exports for German, which the
 * expected messages and words depend on.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { encode } from "iconv-lite";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { strFromU8, strToU8, unzipSync, zipSync } from "fflate";
import type { ApiEnvelope } from "#protocol/api/envelope.ts";
import { withQuery } from "#protocol/api/path.ts";
import { RESOURCE_SHARING } from "#protocol/api/resource.ts";
import {
  type ExportRequest,
  FIELD,
  IMPORT_EXPORT,
  type ImportOptions,
  type ImportPreview,
  type ImportResult,
  RECORD,
  TABLE_EVENT,
  UNDO_REDO,
  VIEW,
} from "#protocol/api/table.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import type { TableField, TableInfo, TableRecord } from "#protocol/tables/model.ts";
import { findBrowser } from "../../../host/launcher/findBrowser.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../../testing.ts";
import { createTableClient, type TableClient } from "../testing.ts";

let backend: TestBackend;
let client: TableClient;
let team: Awaited<ReturnType<TestBackend["createTeam"]>>;
let ann: TestPerson;
let table: TableInfo;

beforeEach(async () => {
  // `findBrowser` may find none, and the backend then starts without one. The test that prints a
  // PDF needs it.
  backend = await startTestBackend(undefined, findBrowser(process.env) ?? undefined);
  team = await backend.createTeam();
  ann = team.owner;
  client = createTableClient(backend, team.id);
  table = await client.createTable(ann, { name: "客户" });
});
afterEach(() => backend.close());

/**
 * Hides the global `File` on purpose: here a file is just its content, and its name travels in the
 * address.
 */
type File = string | Uint8Array<ArrayBuffer>;

/**
 * The default person is looked up at each call, so it is the `ann` of the current test. A refusal
 * isn't thrown but comes back as an envelope with its code, which tests compare.
 */
async function post<Data>(path: string, body: BodyInit, { token } = ann): Promise<ApiEnvelope<Data>> {
  const headers = { ...backend.headersOf(token), "Accept-Language": "en-US" };
  const response = await fetch(`${backend.url}/api${path}`, { method: "POST", headers, body });
  return (await response.json()) as ApiEnvelope<Data>;
}

const sample = (name: string) => new Uint8Array(readFileSync(join(import.meta.dirname, "samples", name)));

/**
 * Sends no field mapping, so the backend itself decides which column goes where. Options end up in
 * the address.
 */
const bringIn = (
  file: File,
  options: Omit<ImportOptions, "field_mapping"> & { name?: string } = {},
  who = ann,
) => post<ImportResult>(withQuery(IMPORT_EXPORT.IMPORT_FILE(table.id), { ...options }), file, who);
const preview = (file: File, name = "") =>
  post<ImportPreview>(withQuery(IMPORT_EXPORT.PREVIEW_FILE, { table_id: table.id, name }), file);

/**
 * Answers the body whatever the status was, so a refused export comes back as the bytes of its
 * error message. Tests look for the code in there.
 */
async function takeOut(
  path: string,
  request: Partial<ExportRequest> = {},
  { token } = ann,
): Promise<Uint8Array<ArrayBuffer>> {
  const response = await fetch(`${backend.url}/api${path}`, {
    method: "POST",
    headers: {
      ...backend.headersOf(token),
      "Content-Type": "application/json",
      "Accept-Language": "de-DE",
    },
    body: JSON.stringify({ table_id: table.id, ...request }),
  });
  return new Uint8Array(await response.arrayBuffer());
}

/**
 * The decoder drops a byte order mark at the beginning, so comparisons of whole texts don't have
 * to mention one.
 */
const textOf = (bytes: Uint8Array) => new TextDecoder().decode(bytes);

/** A workbook as libraries write it that leave the formulas to whoever opens it. */
function workbookOf(sheets: Record<string, string>): Uint8Array<ArrayBuffer> {
  // Each value is the XML of the rows alone; the frame around it, the relations and the list of
  // sheets are made here. There are no styles and no shared texts, so cells have to hold their
  // text themselves.
  const names = Object.keys(sheets);
  const listed = names
    .map((name, at) => `<sheet name="${name}" sheetId="${at + 1}" r:id="r${at}"/>`)
    .join("");
  const targets = names.map((_, at) => `<Relationship Id="r${at}" Target="worksheets/s${at}.xml"/>`).join("");
  const parts = {
    "_rels/.rels":
      '<Relationships><Relationship Id="r" Type="x/officeDocument" Target="xl/workbook.xml"/></Relationships>',
    "xl/workbook.xml": `<workbook><sheets>${listed}</sheets><calcPr fullCalcOnLoad="1"/></workbook>`,
    "xl/_rels/workbook.xml.rels": `<Relationships>${targets}</Relationships>`,
    ...Object.fromEntries(
      names.map((name, at) => [
        `xl/worksheets/s${at}.xml`,
        `<worksheet><sheetData>${sheets[name]}</sheetData></worksheet>`,
      ]),
    ),
  };
  return zipSync(Object.fromEntries(Object.entries(parts).map(([name, text]) => [name, strToU8(text)])));
}

/** The cells of the records by the names of the fields. */
async function records(): Promise<TableRecord["fields"][]> {
  // One page of 500, which is more than the tests that use it bring in; counting goes through
  // `countOf` instead.
  const query = { page_size: 500, field_key_type: "name" as const };
  const { data } = await client.send(ann, "GET", withQuery(RECORD.LIST(table.id), query));
  return data!.records.map(({ fields }) => fields);
}
const countOf = async () => (await client.send(ann, "GET", RECORD.LIST(table.id))).data!.total;

describe("files that other programs wrote", () => {
  // The number is the record's place after the import, from 0. The cases cover values that are
  // easily spoiled: leading zeros, decimal commas, letters outside UTF-8, days counted from 1904,
  // and texts such as "=1+1" or "1e5" that must stay texts.
  it.each<[file: string, record: number, cells: Record<string, unknown>]>([
    [
      "umsatz-semikolon-1252.csv",
      0,
      {
        "Kundennr.": "00007",
        Name: "Bäckerei Süßkorn",
        Umsatz: 13560.61,
        "Letzter Kauf": "2025-06-20",
        Aktiv: false,
      },
    ],
    ["kehu-gb18030.csv", 0, { 编号: "1", 姓名: "孙𠮷明", 金额: 216.2 }],
    ["quotes-and-line-breaks.csv", 3, { id: "4", said: "=1+1", where: "+441234567" }],
    ["quotes-and-line-breaks.csv", 4, { id: "5", said: "0012", where: "1e5" }],
    [
      "dates-1904.xlsx",
      1,
      { Event: "Leap day", Date: "2024-02-29", "Date as text (must match)": "2024-02-29" },
    ],
    ["achats-libreoffice.ods", 0, { Facture: "A-001", Date: "2027-01-03", Montant: 1250.5 }],
    ["noten-klasse-7b.xlsx", 0, { Name: "Ada Birkner", Mathe: 1, Schnitt: 1.33 }],
  ])("%s comes in as people see it there, record %i", async (file, record, cells) => {
    expect((await bringIn(sample(file))).data).toMatchObject({ errors: [], error_summary: "" });
    expect((await records())[record]).toMatchObject(cells);
  });

  // Content decides here, as no name is given. In the web page, the title across three columns
  // must not become the header, "007" keeps its zeros, and the sum comes from `x:num` and not from
  // the text shown.
  it.each<[string, File, record: Record<string, unknown>]>([
    [
      "a web page under the name of a workbook",
      `<html xmlns:x="urn:schemas-microsoft-com:office:excel"><head><meta charset="utf-8"></head><body><table border=1>
       <tr><th colspan=3>Boat hire, August</th></tr><tr><th>Boat</th><th>Hours</th><th>Sum</th></tr>
       <tr><td>青鸟</td><td>007</td><td x:num="1144.5">1,144.50</td></tr></table></body></html>`,
      { Boat: "青鸟", Hours: "007", Sum: 1144.5 },
    ],
    [
      "a workbook of 2003",
      `<?xml version="1.0"?><Workbook xmlns="urn:schemas-microsoft-com:office:spreadsheet" xmlns:ss="urn:schemas-microsoft-com:office:spreadsheet">
       <Worksheet ss:Name="A"><Table><Row><Cell><Data ss:Type="String">Boat</Data></Cell><Cell><Data ss:Type="String">Hours</Data></Cell></Row>
       <Row><Cell><Data ss:Type="String">Heron</Data></Cell><Cell><Data ss:Type="Number">12</Data></Cell></Row></Table></Worksheet></Workbook>`,
      { Boat: "Heron", Hours: 12 },
    ],
    [
      "Japanese text",
      new Uint8Array(encode("氏名,会社\n山田太郎,株式会社\n", "shift_jis")),
      { 氏名: "山田太郎", 会社: "株式会社" },
    ],
  ])("%s comes in as people see it there", async (_, file, record) => {
    expect((await bringIn(file)).data).toMatchObject({ created_count: 1, errors: [] });
    expect((await records())[0]).toEqual(record);
  });

  it("a text's letters are those that the person has chosen", async () => {
    // The same bytes are read three times: without a choice the encoding is guessed, and with
    // "euc-kr" the choice wins, though the letters then come out wrong.
    const file = new Uint8Array(encode("名称,Note\nA,概览\n", "gb18030"));
    const read = async (encoding?: string) => {
      const path = withQuery(IMPORT_EXPORT.PREVIEW_FILE, {
        table_id: table.id,
        ...(encoding && { encoding }),
      });
      return (await post<ImportPreview>(path, file)).data!;
    };
    expect(await read()).toMatchObject({ encoding: "gb18030", rows: [["A", "概览"]] });
    expect(await read("euc-kr")).toMatchObject({ encoding: "euc-kr" });
    expect((await read("euc-kr")).rows[0]).not.toEqual(["A", "概览"]);
  });

  it("formulas without a result get theirs, and sheets that stay out are named", async () => {
    // Builds a row whose first cell is text; the cells for net and gross are passed as XML, so
    // each row can lack its result in another way.
    const row = (number: number, net: string, gross: string) =>
      `<row r="${number}"><c r="A${number}" t="inlineStr"><is><t>no ${number}</t></is></c>${net}${gross}</row>`;
    // These cells have no `r`, so the reader has to count their columns itself.
    const head = ["Name", "Net", "Gross"]
      .map((name) => `<c t="inlineStr"><is><t>${name}</t></is></c>`)
      .join("");
    // Cover and Lists have no row with two filled cells, so Cash is the first list. Its C2 has an
    // empty result, while C3 and C4 hold a 0 that counts as none, because `workbookOf` sets
    // `fullCalcOnLoad`.
    const sheets = {
      Cover: `<row r="1"><c r="A1"><v>2027</v></c></row><row r="2"><c r="A2"><v>1</v></c></row>`,
      Cash: `<row r="1">${head}</row>${row(2, '<c r="B2"><v>100</v></c>', '<c r="C2" s="1"><f>B2*1.19</f><v></v></c>')}
        ${row(3, '<c r="B3"><v>50</v></c>', '<c r="C3" s="1"><f>SUM(C2,B3)</f><v>0</v></c>')}
        ${row(4, '<c r="B4"><v>7</v></c>', '<c r="C4" s="1"><f>VLOOKUP(B4,A1:B9,2)</f><v>0</v></c>')}`,
      Empty: "",
      Lists: `<row r="1"><c r="A1"><v>1</v></c></row>`,
    };
    const data = await bringIn(workbookOf(sheets));
    // The one formula left without a result is in row 4, hence ": 1.". Cover and Lists are named
    // since each has a filled cell; Empty has none and isn't mentioned.
    expect(data.data).toMatchObject({
      created_count: 3,
      errors: [
        { type: "file", row: 4, message: expect.stringContaining(": 1.") },
        { type: "file", message: expect.stringMatching(/: Cover, Lists$/) },
      ],
    });
    // C2 is 100 · 1.19 = 119, and C3 adds 50 to that result, which makes 169: a formula can build
    // on another that had to be worked out first.
    expect((await records()).map(({ Gross }) => Gross)).toEqual([119, 169, undefined]);
  });

  it("says what a workbook lacks", async () => {
    const { data } = await preview(sample("errors.xlsx"));
    // One issue for the whole sheet, with the row of the first error and the number of all 8.
    expect(data!.validation_issues).toMatchObject([
      { type: "file", row: 2, message: expect.stringContaining("8") },
    ]);
    expect(data!.sheet_names).toEqual(["Errors"]);
  });

  // All go out under the name "file.json", yet the archives and the picture are refused for what
  // they are. The other archive has no relations, so the reader looks for the workbook under its
  // usual name and doesn't find it.
  it.each([
    ["a workbook that was cut short", () => sample("broken-cut-short.xlsx"), "FILE_DAMAGED"],
    ["nothing", () => "", "FILE_EMPTY"],
    ["another archive", () => zipSync({ "word/document.xml": strToU8("<w/>") }), "FILE_KIND_UNSUPPORTED"],
    ["a picture", () => new Uint8Array([0x89, 0x50, 0x4e, 0x47, 0, 0, 0, 13]), "FILE_KIND_UNSUPPORTED"],
    ["JSON that isn't any", () => "[{", "FILE_DAMAGED"],
  ])("refuses %s with its reason", async (_, file, code) => {
    expect(await bringIn(file() as File, { name: "file.json" })).toMatchObject({ success: false, code });
  });

  it("refuses a request that isn't JSON with its reason", async () => {
    // The first isn't JSON at all. The second is valid JSON, but no object that could name a table
    // or a file, and so gets another code.
    for (const [request, code] of [
      ["Town\nBath\n", "FILE_DAMAGED"],
      ["null", "FILE_KIND_UNSUPPORTED"],
    ] as const)
      expect(await post(IMPORT_EXPORT.IMPORT_CSV, new Blob([request]))).toMatchObject({ code });
  });
});

it("takes a form as pages send it, with the columns where the person has put them", async () => {
  const form = (members: Record<string, string>) => {
    const body = new FormData();
    for (const [name, value] of Object.entries({ table_id: table.id, ...members })) body.set(name, value);
    // The days tell their order only together: 1/2 could be either, but 14/2 can only have the day
    // first, and that then holds for the whole column.
    body.set(
      "file",
      new Blob(['Name,Preis,Seit\nTee,"1,50",1/2/2027\nSaft,"2,75",14/2/2027\n']),
      "Preise.csv",
    );
    return body;
  };
  // A form holds only text, so this also checks that "1" is taken as a number.
  const { data } = await post<ImportPreview>(IMPORT_EXPORT.IMPORT_PREVIEW, form({ preview_rows: "1" }));
  expect(data).toMatchObject({
    stats: { total_rows: 2, preview_rows: 1, field_count: 3 },
    field_mapping: [
      { name: "Name", field_type: "text", is_skipped: false },
      { name: "Preis", field_id: null, field_type: "number", writing: "decimal_comma" },
      { name: "Seit", field_id: null, field_type: "date", writing: "day_first" },
    ],
    rows: [["Tee", "1,50", "1/2/2027"]],
  });
  // Sends the preview's own answer back with changes, as a page would: one column renamed, one
  // skipped, and the first left alone.
  const [name, price, since] = data!.field_mapping;
  const mapping = [name, { ...price, name: "Price" }, { ...since, is_skipped: true }];
  // The path is the one for Excel although the file is CSV: the content counts, not the path.
  await post(IMPORT_EXPORT.IMPORT_EXCEL, form({ field_mapping: JSON.stringify(mapping) }));
  // The column "Name" has landed in the table's own field 名称, the new field has the changed name,
  // and no trace of "Seit" is left.
  expect(await records()).toEqual([
    { 名称: "Tee", Price: 1.5 },
    { 名称: "Saft", Price: 2.75 },
  ]);
  const { data: history } = await client.send(ann, "GET", UNDO_REDO.TABLE_HISTORY(table.id));
  // records alone, without the field that it made
  expect(history!.operations[0]).toMatchObject({ action: "import", group_count: 2 });
});

it("a new field shows times where the file has some, as it has them", async () => {
  // All of Day is without a time. In Moment a single cell has one, and that is enough for the
  // whole field to show times.
  await bringIn("名称,Day,Moment\nA,2027-01-31,2027-01-31\nB,2027-02-01,2027-02-01 23:30\n");
  const [, day, moment] = await client.fieldsOf(ann, table);
  expect([day, moment].map((field) => field!.options.formatting?.time)).toEqual(["None", "HH:mm"]);
  const csv = textOf(await takeOut(IMPORT_EXPORT.EXPORT_CSV));
  expect(csv).toContain("B,2027-02-01,2027-02-01 23:30");
});

it("a file from a Mac, which takes letters apart, names the same fields and choices", async () => {
  const choices = [{ value: "여", label: "여" }];
  await client.createField(ann, table, { name: "성별", field_type: "select", options: { choices } });
  const before = (await client.fieldsOf(ann, table)).length;
  // NFD splits each syllable into its parts, so neither header nor choice equals the stored one
  // letter by letter. Without putting them together again, the import would add a second field.
  await bringIn("名称,성별\n강감찬,여\n".normalize("NFD"));
  expect(await client.fieldsOf(ann, table)).toHaveLength(before);
  expect(await records()).toEqual([{ 名称: "강감찬", 성별: "여" }]);
});

it("says how many columns a table has no room for", async () => {
  // Two columns more than fit, hence ": 2." below. The same line serves as header and as the only
  // record, which still comes in with the columns that found room.
  const names = Array.from({ length: TABLE_LIMITS.fields + 2 }, (_, column) => `c${column}`).join(",");
  const { data } = await bringIn(`${names}\n${names}\n`);
  expect(data).toMatchObject({
    created_count: 1,
    errors: [{ type: "file", message: expect.stringContaining(": 2.") }],
  });
});

it("takes text as JSON, and records as other programs list them", async () => {
  // Tags holds short texts and comes back as a list. Sizes has a long one among its entries, so
  // the field becomes text, with the entries joined by a comma. Members that a record lacks are
  // simply absent.
  const json_content = JSON.stringify([
    { 名称: "Ann", Tags: ["a", "b"], Sizes: [1, "a long text ".repeat(5)] },
    { 名称: "Bob", Age: 7 },
  ]);
  const body = JSON.stringify({ table_id: table.id, json_content, skip_errors: false });
  expect((await post<ImportResult>(IMPORT_EXPORT.IMPORT_JSON, body)).data!.created_count).toBe(2);
  expect(await records()).toEqual([
    { 名称: "Ann", Tags: ["a", "b"], Sizes: `1, ${"a long text ".repeat(5)}` },
    { 名称: "Bob", Age: 7 },
  ]);
});

describe("rows that don't fit", () => {
  const file = "名称,Amount\nAnn,5\nBob,a lot\nEve,7\n";
  // The field exists as a number before the import; otherwise "a lot" could make the new column a
  // text and nothing would fail.
  beforeEach(() => client.createField(ann, table, { name: "Amount", field_type: "number" }));

  it("keep everything out, and are named", async () => {
    // Rows count as in the file, from 1 and with the header, so Bob is row 3. Ann and Eve would
    // fit but stay out as well: without `skip_errors` it is all or nothing.
    expect((await bringIn(file)).data).toMatchObject({
      created_count: 0,
      errors: [{ type: "invalid_value", row: 3, field_name: "Amount", message: "isn’t a number" }],
    });
    expect(await countOf()).toBe(0);
  });

  it("are left out where the person says so", async () => {
    const { data } = await bringIn(file, { skip_errors: true });
    expect(data).toMatchObject({ created_count: 2, skipped_count: 1, errors: [{ row: 3 }] });
    expect(await records()).toEqual([
      { 名称: "Ann", Amount: 5 },
      { 名称: "Eve", Amount: 7 },
    ]);
  });
});

it("changes the records that it finds again and makes the others, as one step to undo", async () => {
  await client.createField(ann, table, { name: "Town", field_type: "text" });
  await client.fill(ann, table, { 名称: "Ann", Town: "Bath" }, { 名称: "Bob", Town: "York" });
  const before = await records();
  const options = { update_existing: true, primary_key_field: "名称", skip_errors: true };
  // By row: Bob is found and changed, Eve is new, the second Eve in row 4 repeats a key, row 5 has
  // none, and Ann is found but has an empty cell.
  const { data } = await bringIn("名称,Town\nBob,Leeds\nEve,Ely\nEve,Bath\n,Hull\nAnn,\n", options);
  expect(data).toMatchObject({
    created_count: 1,
    updated_count: 2,
    skipped_count: 2,
    errors: [
      { type: "duplicate_key", row: 4 },
      { type: "missing_key", row: 5 },
    ],
  });
  // Ann counts as updated, yet keeps Bath: an empty cell doesn't clear what is there. Of the two
  // Eves, the first one won.
  expect(await records()).toEqual([
    { 名称: "Ann", Town: "Bath" },
    { 名称: "Bob", Town: "Leeds" },
    { 名称: "Eve", Town: "Ely" },
  ]);
  // A single undo has to take back both the changes and the new record.
  await client.send(ann, "POST", UNDO_REDO.UNDO(table.id));
  expect(await records()).toEqual(before);
  // Without the key column no record could be found again, so the file is refused as a whole.
  expect(await bringIn("Town\nBath\n", options)).toMatchObject({ code: "KEY_FIELD_MISSING" });
});

it.each<[string, string, Partial<ExportRequest>]>([
  ["CSV", IMPORT_EXPORT.EXPORT_CSV, {}],
  ["CSV with decimal commas", IMPORT_EXPORT.EXPORT_CSV, { decimal_sign: "," }],
  ["a workbook", IMPORT_EXPORT.EXPORT_EXCEL, {}],
])("what goes out as %s comes in again as it was", async (_, path, request) => {
  const towns = await client.createTable(ann, { name: "Towns" });
  // The comma in a town's name, as in the choice "a, b" below, is also what separates several
  // values in a cell; the export has to write them so that the import can tell the difference.
  await client.fill(ann, towns, { 名称: "Bath" }, { 名称: "York, old" });
  const choices = ["a, b", "c"].map((value) => ({ value, label: value }));
  // With this zone the moment below, 20:30 UTC on 31 January, shows as 04:30 on 1 February. Mixing
  // up zones on either way would change it.
  const zone = { date: "", time: "HH:mm", timeZone: "Asia/Shanghai" };
  const fields: Partial<TableField>[] = [
    { name: "Note", field_type: "long_text" },
    { name: "Amount", field_type: "number" },
    { name: "Share", field_type: "percent" },
    { name: "Day", field_type: "date" },
    { name: "Moment", field_type: "date", options: { formatting: zone } },
    { name: "Tags", field_type: "multi_select", options: { choices } },
    { name: "Done", field_type: "checkbox" },
    { name: "Who", field_type: "user" },
    { name: "Phone", field_type: "phone" },
    { name: "Towns", field_type: "link", options: { foreignTableId: towns.id, relationship: "ManyMany" } },
  ];
  for (const field of fields)
    expect((await client.createField(ann, table, field as object)).success).toBe(true);
  // Values that a format could spoil: a text that looks like a formula, quotes and line breaks,
  // "_x0041_", which workbooks would read as "A", a control character that XML can't hold, a day
  // before 1900, and zeros in front.
  await client.fill(
    ann,
    table,
    {
      名称: "=1+1",
      Note: ' said "no",\nand _x0041_ \u0001<b>left</b> ',
      Amount: -1234567.891,
      Share: 0.075,
      Day: "2027-01-31",
      Moment: "2027-01-31T20:30:00.000Z",
      Tags: ["a, b", "c"],
      Done: true,
      Who: ann.id,
      Phone: "+49 30 123456",
      Towns: ["York, old", "Bath"],
    },
    { 名称: "'-cmd", Day: "1899-05-01" },
    { 名称: "007" },
  );
  const before = await records();
  expect((await bringIn(await takeOut(path, request))).data).toMatchObject({ created_count: 3, errors: [] });
  // The import adds to the same table, so its three records stand after the three they were made
  // from and must equal them in every field.
  expect((await records()).slice(3)).toEqual(before);
});

it("writes ticks as spreadsheets of the language call them, and for programs as all call them", async () => {
  await client.createField(ann, table, { name: "Done", field_type: "checkbox" });
  await client.fill(ann, table, { 名称: "A", Done: true }, { 名称: "B", Done: false });
  // Cuts off the header, so that only the ticks and the sign between columns are compared.
  const linesOf = async (decimal_sign: "." | ",") =>
    textOf(await takeOut(IMPORT_EXPORT.EXPORT_CSV, { decimal_sign }))
      .trim()
      .split("\r\n")
      .slice(1);
  // With a decimal comma the file is meant for a spreadsheet, so columns are parted by semicolons
  // and ticks are in German, as `takeOut` asks for that language. With a point, both are as
  // programs expect.
  expect([await linesOf(","), await linesOf(".")]).toEqual([
    ["A;WAHR", "B;FALSCH"],
    ["A,true", "B,false"],
  ]);
});

it.each([
  ["kanban", {}],
  ["calendar", { date_range: "2027-01-01,2027-01-31" }],
  ["grid", {}],
] as const)("a %s view goes out with each of its records once", async (view_type, query) => {
  const [day, last] = await Promise.all(
    ["Day", "Last"].map((name) => client.createField(ann, table, { name, field_type: "date" })),
  );
  // Spans three days, so a calendar shows the record on each of them, and the other record,
  // without a day, on none. The export must hold both exactly once.
  const dates = { Day: "2027-01-04", Last: "2027-01-06" };
  await client.fill(ann, table, { 名称: "three days", ...dates }, { 名称: "none" });
  // One config serves all three kinds of view, each of which needs only some of its members.
  const config = { date_field: day!.data!.id, end_date_field: last!.data!.id, group_by_field: day!.data!.id };
  const body = { table_id: table.id, name: "View", view_type, config };
  const view_id = (await client.send(ann, "POST", VIEW.CREATE, body)).data!.id;
  const written = textOf(await takeOut(IMPORT_EXPORT.EXPORT_JSON, { view_id, query }));
  expect(JSON.parse(written)).toEqual([
    { 名称: "three days", ...dates },
    { 名称: "none", Day: null, Last: null },
  ]);
});

it("takes out what somebody may see, in the order and with the fields they want", async () => {
  const amount = (await client.createField(ann, table, { name: "Amount", field_type: "number" })).data!;
  // Made in the order 3, 1, 2, so neither the order of creation nor an ascending sort could pass
  // for the descending one asked for.
  await client.fill(ann, table, ...[3, 1, 2].map((n) => ({ 名称: `No. ${n}`, Amount: n })));
  const query = { sorts: [{ field_id: amount.id, direction: "desc" as const }] };
  const csv = async (request: Partial<ExportRequest>) =>
    textOf(await takeOut(IMPORT_EXPORT.EXPORT_CSV, request));
  expect(await csv({ query, field_ids: [amount.id] })).toBe("Amount\r\n3\r\n2\r\n1\r\n");

  const all = (await client.send(ann, "GET", RECORD.LIST(table.id))).data!.records;
  // The ids are given as 1, then 3, yet 3 comes out first: the query's sorting goes before the
  // order in which records were chosen.
  const chosen = { record_ids: [all[1]!.id, all[0]!.id], query };
  expect(await csv({ ...chosen, include_headers: false })).toBe("No. 3,3\r\nNo. 1,1\r\n");
  expect((await client.send(ann, "POST", IMPORT_EXPORT.SELECTION_STATS(table.id), chosen)).data).toEqual({
    record_count: 2,
    field_count: 2,
    total_records: 3,
  });

  // Ann is the owner, not one of the roles named, so the field is hidden from her. Asking for it
  // by its id must not bring it back.
  await client.send(ann, "PUT", FIELD.UPDATE(amount.id), { visibility_roles: ["editor"] });
  expect(await csv({ field_ids: [amount.id] })).not.toContain("Amount");
});

it("amounts and days of a list keep their form, also in a workbook made of it", async () => {
  // The line beginning with "Total" is a sum and not a record: only two come in, and the first
  // column can still be a date although that word stands in it.
  await bringIn("Date;Montant;Solde\n03/01/2027;1 250,50 €;12,50\n04/01/2027;99 €;7,00\nTotal;1 349,50 €;\n");
  const [date, amount, balance] = await client.fieldsOf(ann, table);
  expect([date!.field_type, amount!.options, balance!.options]).toEqual([
    "date",
    { currency: "€" },
    { decimals: 2 },
  ]);
  expect(await countOf()).toBe(2);
  const parts = unzipSync(await takeOut(IMPORT_EXPORT.EXPORT_EXCEL));
  // The quotes around the sign are escaped because the code stands in an XML attribute; it reads
  // `#,##0.00 "€"`.
  expect(strFromU8(parts["xl/styles.xml"]!)).toContain('formatCode="#,##0.00 &quot;€&quot;"');
});

it("lines of a cell stand below each other in a workbook", async () => {
  await client.fill(ann, table, { 名称: "Quay 1\n2nd floor" });
  const parts = unzipSync(await takeOut(IMPORT_EXPORT.EXPORT_EXCEL));
  const [sheet, styles] = ["worksheets/sheet1", "styles"].map((name) => strFromU8(parts[`xl/${name}.xml`]!));
  // Finds the style index of the cell by its text, then looks it up among the `xf` of `cellXfs`,
  // where the position is the index. The piece before the first `<xf ` is dropped, or all would be
  // off by one.
  const style = Number(/s="(\d+)"><is><t[^>]*>Quay 1/.exec(sheet!)?.[1]);
  const looks = /<cellXfs.*<\/cellXfs>/s.exec(styles!)![0].split("<xf ").slice(1);
  expect(looks[style]).toContain('wrapText="1"');
});

it("prints a table, but no more than a PDF holds", async () => {
  await client.fill(ann, table, { 名称: "张三" });
  const pdf = await takeOut(IMPORT_EXPORT.EXPORT_PDF, { orientation: "landscape" });
  expect(textOf(pdf)).toMatch(/^%PDF-/);
  // With the record that is already there, this makes one more than may be printed.
  await bringIn(`名称\n${"Ann\n".repeat(TABLE_LIMITS.printed)}`);
  expect(textOf(await takeOut(IMPORT_EXPORT.EXPORT_PDF))).toContain("EXPORT_TOO_LARGE");
});

it("one import at a time; a half one is gone after the next start", async () => {
  await client.fill(ann, table, { 名称: "Ann" });
  // So many rows that writing takes a while: the second import and the crash have to fall in the
  // middle of it.
  const lines = Array.from({ length: 60_000 }, (_, row) => `No. ${row},${row}`).join("\n");
  // Subscribes before the import starts, as the event would otherwise be missed.
  const begun = new Promise<void>((resolve) => {
    backend.events.subscribe(({ type, payload }) => {
      if (type === TABLE_EVENT.IMPORT && payload.stage === "writing") resolve();
    });
  });
  // Isn't awaited yet. The crash cuts off its answer, and the `catch` keeps that from failing the
  // test.
  const importing = bringIn(`名称,Amount\n${lines}\n`).catch(() => undefined);
  await begun;
  expect(await bringIn("名称\nBob\n")).toMatchObject({ code: "IMPORT_RUNNING" });
  // Proves that part of the import is really stored; without it, the check after the crash would
  // show nothing.
  expect(await countOf()).toBeGreaterThan(1);
  await backend.crash();
  await importing;
  // Polls, since taking back the half import runs on while the backend already answers. Ann's
  // record, which was there before, must survive it.
  await expect.poll(countOf, { timeout: 30_000 }).toBe(1);
  expect(await records()).toEqual([{ 名称: "Ann" }]);
  // The import had also made the field Amount, which has to go with its records; nothing of this
  // may be left to redo.
  await expect.poll(async () => (await client.fieldsOf(ann, table)).length, { timeout: 10_000 }).toBe(1);
  expect((await client.send(ann, "GET", UNDO_REDO.STACKS(table.id))).data).toMatchObject({ can_redo: false });
});

it("whoever only reads a table takes it out, and brings nothing in", async () => {
  const bob = await team.add("editor");
  // Bob is an editor of the team but only a viewer of this table, and the table's permission is
  // what counts: an import asks for "editor", an export for "viewer".
  const share = { user_ids: [bob.id], permission: "viewer" as const };
  await client.send(ann, "POST", RESOURCE_SHARING.INVITE("kivdata", table.id), share);
  await client.fill(ann, table, { 名称: "Ann" });
  expect(await bringIn("名称\nBob\n", {}, bob)).toMatchObject({ code: "ACCESS_DENIED" });
  expect(textOf(await takeOut(IMPORT_EXPORT.EXPORT_CSV, {}, bob))).toBe("名称\r\nAnn\r\n");
});
