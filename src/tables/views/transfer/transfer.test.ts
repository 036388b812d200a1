/*
 * Checks what leaves the table and what is handed out to be filled in: the choice of export
 * fields, the names of sheets and files, and the templates. Export cases run actions through the
 * reducer without any interface. Templates are read back from the finished blob, so the writing is
 * tested along with the values.
 */
import { read, utils } from "@e965/xlsx";
import { expect, test } from "vitest";
import type { TableField } from "#protocol/tables/model.ts";
import { type ExportAction, generateFilename, exportStateFor, reduceExport } from "./exportState.ts";
import { buildTemplateFromFields } from "./template.ts";

/**
 * The id doubles as the name, so the expected strings below can be read as either. The cast covers
 * properties that these tests leave out.
 */
const field = (id: string, type: TableField["field_type"] = "text", options = {}) =>
  ({ id, name: id, field_type: type, options }) as TableField;
const FIELDS = ["Task", "Due", "Hours"].map((name) => field(name));

test("fields of an export are those that were ticked, also after others have changed the table", () => {
  // Starts with the three fields ticked, applies the actions in turn, and returns the ticked ids
  // with the flag for "all".
  const after = (...actions: ExportAction[]) => {
    const { selectedFields, selectAllFields } = actions.reduce(
      reduceExport,
      exportStateFor("view", FIELDS, FIELDS, "Plan"),
    );
    return [selectedFields.join(" "), selectAllFields];
  };
  const toggle = (fieldId: string): ExportAction => ({ type: "TOGGLE_FIELD", fieldId, fieldCount: 3 });
  const sync = (...fields: TableField[]): ExportAction => ({ type: "SYNC_FIELDS", fields });
  expect(after(toggle("Task"))).toEqual(["Due Hours", false]);
  // A field ticked again goes to the end, so the order differs from the table's.
  expect(after(toggle("Task"), toggle("Task"))).toEqual(["Due Hours Task", true]);
  expect(after(sync(...FIELDS, field("New")))).toEqual(["Task Due Hours New", true]);
  // The one unticked field is gone from the table, so the two that remain are all there are and
  // the flag turns true.
  expect(after(toggle("Task"), sync(FIELDS[1]!, FIELDS[2]!))).toEqual(["Due Hours", true]);
});

test("names of sheets and files are such as other programs take", () => {
  const state = exportStateFor("all", FIELDS, FIELDS, "Plan");
  const sheet = (value: string) => reduceExport(state, { type: "SET_SHEET_NAME", value }).sheetName;
  // Four characters are replaced one by one; the colon and the bracket stand side by side, hence
  // the double underscore.
  expect(sheet("Q1/Q2:[draft]")).toBe("Q1_Q2__draft_");
  // Excel takes at most 31 characters in the name of a sheet.
  expect(sheet("x".repeat(40))).toHaveLength(31);
  const moment = new Date("2025-03-04T05:06:07Z");
  expect(generateFilename("A/B: plan", "excel", moment)).toBe("A_B_ plan_2025-03-04T05-06-07.xlsx");
});

test("a template has the columns that can be filled in, with values as their fields take them", async () => {
  const fields = [
    field("Task"),
    field("Hours", "number"),
    field("Done", "checkbox"),
    field("Status", "select", { choices: [{ value: "a", label: "Open" }] }),
    field("Made", "created_time"),
  ];
  const book = read(await (await buildTemplateFromFields(fields, "xlsx")).arrayBuffer());
  // "Made" is missing because its type cannot be imported, and "Open" comes twice because the
  // field has one choice.
  expect(utils.sheet_to_json(book.Sheets[book.SheetNames[0]!]!)).toEqual([
    { Task: "示例文本1", Hours: 123, Done: true, Status: "Open" },
    { Task: "示例文本2", Hours: 456, Done: false, Status: "Open" },
  ]);
  const json = JSON.parse(await (await buildTemplateFromFields(fields, "json")).text());
  expect(json[1].Hours).toBe(456);
  // A blank name leaves no usable column, so no empty file is made.
  await expect(buildTemplateFromFields([field(" ")], "csv")).rejects.toThrow();
});
