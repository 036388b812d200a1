/*
 * Checks how single operations become the entries of the history: grouping, naming, merging of
 * changes, short summaries and the comparison beneath them. Two builders supply the data, with
 * times that differ only by the minute, so a test can make operations simultaneous by giving them
 * the same one. In that case their ids decide the order.
 */
import { expect, it } from "vitest";
import type { HistoryItem, HistoryOperation } from "#protocol/api/table.ts";
import type { TableField } from "#protocol/tables/model.ts";
import {
  buildRecordChangeSummaries,
  groupOperations,
  mergeFieldChanges,
  valuesEqual,
  whatWasDone,
} from "./changeLog.ts";

/**
 * Name and type are null, so the code under test has to find them elsewhere: in the settings of a
 * field or in the table's present fields.
 */
const item = (before: unknown, after: unknown, field_key = "f"): HistoryItem => ({
  field_key,
  field_name: null,
  field_type: null,
  before,
  after,
});
const operation = (
  id: string,
  minute: number,
  group: string | null,
  items: HistoryItem[],
  record_id = "r1",
): HistoryOperation => ({
  id,
  record_id,
  record_title: null,
  created_at: `2027-01-01T10:${String(minute).padStart(2, "0")}:00Z`,
  operation_group_id: group,
  group_count: 1,
  user: { id: "u", name: "Ann" },
  action: "update",
  action_display: "Edited",
  is_undone: false,
  editor_type: "user",
  agent_name: null,
  agent_run_id: null,
  items,
});

it("shows what belongs together as one entry, where its latest change stands", () => {
  const groups = groupOperations([
    operation("1", 0, "a", [item("A", "B")]),
    operation("2", 3, "b", [item("A", "B")]),
    operation("3", 4, null, [item("A", "B")]),
    operation("4", 5, "a", [item("B", "C")], "r2"),
  ]);
  // Operations 1 and 4 share group "a", which therefore stands at minute 5, ahead of the others,
  // and lists r2 before r1. Operation 3 has no group and makes an entry of its own.
  expect(groups.map(({ id, count, recordIds }) => [id, count, recordIds])).toEqual([
    ["4", 2, ["r2", "r1"]],
    ["3", 1, ["r1"]],
    ["2", 1, ["r1"]],
  ]);
});

// An import wins wherever it stands. After a create, an update names the group only if it concerns
// a record that was not made in it: r2 does, r1 does not. A group that begins with another action
// keeps that action's name.
it.each([
  [["field_create", "import", "update r1"], "import"],
  [["create r1", "update r2"], "update"],
  [["create r1", "update r1"], "create"],
  [["field_update", "update r1"], "field_update"],
])("calls %j done at once %s", (done, name) => {
  const [group] = groupOperations(
    done.map((one, at) => {
      // An entry without a record, such as "import", leaves record_id undefined, and the builder
      // then puts in "r1".
      const [action = "", record_id] = one.split(" ");
      return { ...operation(`${at}`, at, "a", [item("A", "B")], record_id), action, action_display: action };
    }),
  );
  expect(whatWasDone(group!)).toBe(name);
});

it("tells the way from the first value to the last, for each record, also when all happened at once", () => {
  const changes = [
    operation("3", 0, "a", [item("C", "D")]),
    operation("2", 0, "a", [item("B", "C")]),
    operation("1", 0, "a", [item("A", "B")]),
    // back to where it was
    operation("5", 0, "a", [item("B", "A")], "r2"),
    operation("4", 0, "a", [item("A", "B")], "r2"),
    operation("6", 0, "a", [item("1", "2", "__position")], "r3"),
  ];
  // Sorted by id, r1 goes from A over B and C to D, though the list gives the last step first. r2
  // ends at A, where it began, and the key of r3 starts with an underscore, which hides it.
  expect(mergeFieldChanges(changes).map((change) => [change.recordId, change.old, change.new])).toEqual([
    ["r1", "A", "D"],
  ]);
  // What is left are updates without a visible change, so the whole group disappears.
  expect(groupOperations(changes.slice(3))).toEqual([]);
});

it("knows fields that were made, changed and deleted, by the names that they had", () => {
  const field = { name: "Amount", field_type: "number" };
  // A missing value before means made, a missing one after means deleted, and both present mean
  // changed. The name is looked for in the older settings first, hence "Amount" and not "Sum" for
  // the renamed field.
  const [made, renamed, gone] = mergeFieldChanges([
    operation("1", 0, "a", [
      item(undefined, field, "field:x"),
      item(field, { ...field, name: "Sum" }, "field:y"),
      item(field, undefined, "field:z"),
    ]),
  ]);
  expect(
    [made, renamed, gone].map((change) => [change!.fieldId, change!.changeKind, change!.fieldName]),
  ).toEqual([
    ["x", "field_create", "Amount"],
    ["y", "field_update", "Amount"],
    ["z", "field_delete", "Amount"],
  ]);
});

it("sums up a record in few words", () => {
  const choices = ["a", "b", "c"].map((value) => ({ value, label: value.toUpperCase() }));
  const fields = [
    { id: "f", name: "Tags", field_type: "multi_select", options: { choices } },
    { id: "done", name: "Done", field_type: "checkbox", options: {} },
  ] as TableField[];
  const long = "x".repeat(25);
  // Covers the short forms: two of three choices and then "…", 20 of 25 characters, and a mark for
  // false. The field "gone" is not among the table's fields, so its name comes from the item and
  // it is read as text.
  const items = [
    item(null, ["a", "b", "c"]),
    { ...item("", long, "gone"), field_name: "Old" },
    item(true, false, "done"),
  ];
  const [group] = groupOperations([operation("1", 0, null, items)]);
  expect(buildRecordChangeSummaries("r1", group, fields, { language: "en-US" })).toEqual([
    { fieldId: "f", fieldName: "Tags", oldText: "-", newText: "A, B…" },
    { fieldId: "gone", fieldName: "Old", oldText: "-", newText: `${"x".repeat(20)}…` },
    { fieldId: "done", fieldName: "Done", oldText: "✓", newText: "✗" },
  ]);
});

// The order of keys does not matter, but a list differs from an object with the same keys. In the
// third pair the number of keys is equal, so only the check for the key itself tells them apart.
it.each([
  [{ a: 1, b: [1, 2] }, { b: [1, 2], a: 1 }, true],
  [[1], { 0: 1 }, false],
  [{ a: undefined }, { b: 1 }, false],
  [Number.NaN, Number.NaN, true],
  [null, undefined, false],
])("%j and %j are equal: %s", (one, other, isEqual) => {
  expect(valuesEqual(one, other)).toBe(isEqual);
});
