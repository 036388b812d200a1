/*
 * Draws the board and calendar previews from three records and compares their level-four headings,
 * which are the columns and days, in page order. Language and texts are set before each case,
 * since the expected headings are in English.
 */
import { render, screen } from "@testing-library/react";
import { beforeEach, expect, test } from "vitest";
import type { TableField, TableRecord, TableView } from "#protocol/tables/model.ts";
import i18n, { loadTexts } from "#src/services/i18n.ts";
import { HistoryCalendarPreview, HistoryKanbanPreview } from "./cardPreviews.tsx";

const field = (id: string, field_type: string, options = {}) =>
  ({ id, name: id, field_type, options, is_primary: id === "Task" }) as TableField;

const FIELDS = [
  field("Task", "text"),
  field("Who", "user", { multiple: true }),
  field("Done", "checkbox"),
  field("Day", "date", { formatting: { date: "YYYY-MM-DD", time: "HH:mm", timeZone: "UTC" } }),
];
/**
 * Two hold the same people in a different order, two lie on one UTC day at different hours, and
 * the last has neither Done nor Day.
 */
const ROWS = [
  { Task: "Sails", Who: ["ann", "ben"], Done: true, Day: "2027-01-05T08:00:00Z" },
  { Task: "Ropes", Who: ["ben", "ann"], Done: false, Day: "2027-01-05T17:30:00Z" },
  { Task: "Oars", Who: ["ann"] },
].map((fields) => ({ id: fields.Task, fields }) as unknown as TableRecord);

beforeEach(async () => {
  await i18n.changeLanguage("en-US");
  await loadTexts(["view", "table"]);
});

// A board heading runs name and card count together: "Ann, Ben2" is one column of two cards. "Done
// ✗2" counts Ropes, which is false, and Oars, which has no value.
test.each([
  [HistoryKanbanPreview, { group_by_field: "Who" }, ["Ann, Ben2", "Ann1"]],
  [HistoryKanbanPreview, { group_by_field: "Done" }, ["Done ✓1", "Done ✗2"]],
  [HistoryCalendarPreview, { date_field: "Day" }, ["2027-01-05", "No date"]],
  // it has become a text since
  [HistoryCalendarPreview, { date_field: "Task" }, ["2027-01-05", "No date"]],
])("a version stands in the columns and days of its view (%#)", (Preview, config, headings) => {
  const view = { view_type: "kanban", config, visible_fields: [], field_order: [], column_meta: {} };
  render(
    <Preview
      fields={FIELDS}
      rows={ROWS}
      view={view as unknown as TableView}
      deletedIds={new Set()}
      group={undefined}
      words={{ language: "en-US", userDisplayNameById: { ann: "Ann", ben: "Ben" } }}
    />,
  );
  expect(screen.getAllByRole("heading", { level: 4 }).map((heading) => heading.textContent)).toEqual(
    headings,
  );
});
