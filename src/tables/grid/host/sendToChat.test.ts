/*
 * Pins the label, preview and meta of the context built from chosen records, from one whole record
 * to several records in one field, and the null when no records are chosen. A helper fills in a
 * fixed table, title and count label, so each case varies only records and fields.
 */
import { expect, test } from "vitest";
import type { TableField } from "#protocol/tables/model.ts";
import { buildTableSelectionContext } from "./sendToChat.ts";

const title = { id: "f1", name: "Title" } as TableField;
const size = { id: "f2", name: "Size" } as TableField;
const selection = (recordIds: string[], fields: TableField[], texts: Record<string, string> = {}) =>
  buildTableSelectionContext({
    tableId: "t",
    tableName: " Boats ",
    spaceId: null,
    recordIds,
    fields,
    textOf: ({ id }) => texts[id] ?? "",
    title: "Anna",
    countLabel: "5 records",
  });

test.each([
  [["r1"], [], "Boats · Anna", "Anna"],
  [["r1"], [title], "Boats · Title", "Title: (empty)"],
  [["r1"], [size], "Boats · Size · 12", "12"],
  [["r1"], [title, size], "Boats · Anna", "Title: \nSize: 12"],
  [["r1", "r2", "r3", "r4", "r5"], [size], "Boats · 5 records", "Anna (+4)"],
])("%j with %j is called %j", (recordIds, fields, label, preview) => {
  // Only f2 has a text here, so Title alone previews as "(empty)", while Title beside Size stays
  // blank after its colon.
  expect(selection(recordIds, fields, { f2: "12" })).toMatchObject({
    label,
    preview,
    meta: { record_ids: recordIds, ...(fields.length > 0 && { field_ids: fields.map(({ id }) => id) }) },
  });
});

test("without records there is nothing to refer to", () => {
  expect(selection([], [title])).toBeNull();
});
