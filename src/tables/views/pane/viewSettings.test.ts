/*
 * Checks how completeConfig fills a view's config from the table's fields and what missingSetting
 * still reports afterwards. Both are run on small made-up tables, as they need nothing but a type,
 * a config and a list of fields.
 */
import { expect, test } from "vitest";
import type { FieldType } from "#protocol/tables/fieldTypes.ts";
import type { TableField, ViewConfig, ViewType } from "#protocol/tables/model.ts";
import { completeConfig, missingSetting } from "./viewSettings.ts";

/**
 * The cast hides that these fields have nothing but an id and a type; is_primary, for one, would
 * be undefined.
 */
const fieldsOf = (types: Record<string, FieldType>) =>
  Object.entries(types).map(([id, field_type]) => ({ id, field_type }) as TableField);

/**
 * The order counts, as the first suitable field is taken: task becomes a flashcard's front, and
 * the back then goes on to note because task is used.
 */
const FIELDS = fieldsOf({
  task: "text",
  note: "long_text",
  status: "select",
  due: "date",
  files: "attachment",
});

// Each row gives the type, the config before and the config after. In the calendar row, task is a
// text and no date, so it is replaced by due.
test.each<[ViewType, ViewConfig, ViewConfig]>([
  ["grid", {}, {}],
  ["kanban", {}, { group_by_field: "status", card_title_field: "task" }],
  // by a text, too, but only when somebody wants that
  ["kanban", { group_by_field: "note" }, { group_by_field: "note", card_title_field: "task" }],
  ["kanban", { card_title_field: "note" }, { group_by_field: "status", card_title_field: "note" }],
  ["calendar", { date_field: "task" }, { date_field: "due", title_field: "task" }],
  ["gallery", {}, { title_field: "task", cover_field: "files" }],
  ["gallery", { cover_field: "" }, { title_field: "task", cover_field: "" }],
  ["flashcard", {}, { front_field: "task", back_field: "note" }],
])("a new view of type %s finds its fields by itself", (type, config, complete) => {
  expect(completeConfig(type, config, FIELDS)).toEqual(complete);
});

test("a board by texts or files is not made without asking", () => {
  const fields = fieldsOf({ task: "text", files: "attachment" });
  expect(completeConfig("kanban", {}, fields)).toEqual({ card_title_field: "task" });
  const missing = (group_by_field: string) =>
    missingSetting({ view_type: "kanban", config: { group_by_field } }, fields)?.key;
  // A text chosen by hand is accepted for the columns, while a field of files is reported as if
  // none were set.
  expect([missing("task"), missing("files")]).toEqual([undefined, "group_by_field"]);
});

test("a table without a date has no calendar yet", () => {
  const fields = fieldsOf({ task: "text" });
  const view = { view_type: "calendar" as const, config: completeConfig("calendar", {}, fields) };
  // The title has been filled with task, so the date is all that keeps this view from being drawn.
  expect(missingSetting(view, fields)?.key).toBe("date_field");
  expect(missingSetting({ ...view, config: completeConfig("calendar", {}, FIELDS) }, FIELDS)).toBeUndefined();
});
