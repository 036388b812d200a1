/*
 * Checks what a new record starts with in a filtered view, whether the view would still show it,
 * and what becomes of drafts. The first two questions are put to a surface directly, while links
 * and drafts are followed until the test server has the records. Surfaces are asked only once
 * their store is ready, because the functions under test read its state at the moment of the call.
 */
import { expect, test, vi } from "vitest";
import type { FilterLogic } from "#protocol/tables/model.ts";
import { createDraft, createRecords, editCells, leaveDraft } from "./changes.ts";
import { cellsOfNewRecord, passesFilters } from "./cellsOfNewRecord.ts";
import { openTestTable } from "./testing.ts";

/**
 * The fields are addressed by their position: f1 is the select, f2 the number and f3 the date.
 */
const open = async (rules: readonly (readonly [string, string, unknown])[], filter_logic: FilterLogic) => {
  const filters = rules.map(([field_id, operator, value], index) => ({
    id: `${index}`,
    field_id,
    operator,
    value,
  }));
  const table = openTestTable({
    records: 1,
    fields: [{}, { field_type: "single_select" }, { field_type: "number" }, { field_type: "date" }],
    view: { filters, filter_logic, config: { filter_logic } },
  });
  const surface = table.session.surface("pane");
  await vi.waitFor(() => expect(surface.store.getState().status).toBe("ready"));
  return { ...table, surface };
};

// Each row holds rules, logic and the expected cells. With "open" and "done" both asked of f1, the
// first implied value stays, fails the second rule, and so all implied cells are dropped.
// "greater_than" implies no value, so f1 alone does not pass and is dropped as well. "is_empty"
// implies nothing either, but a missing f0 satisfies it.
test.each([
  [
    [
      ["f1", "is_any_of", ["open"]],
      ["f2", "equals", 3],
    ],
    "and",
    { f1: "open", f2: 3 },
  ],
  [
    [
      ["f1", "equals", "open"],
      ["f0", "is_empty", null],
    ],
    "and",
    { f1: "open" },
  ],
  [[["f3", "equals", { mode: "exactDate", exactDate: "2027-03-05" }]], "and", { f3: "2027-03-05" }],
  // none of these has a single answer
  [[["f1", "equals", "open"]], "or", {}],
  [
    [
      ["f1", "equals", "open"],
      ["f1", "equals", "done"],
    ],
    "and",
    {},
  ],
  [
    [
      ["f1", "equals", "open"],
      ["f2", "greater_than", 3],
    ],
    "and",
    {},
  ],
  [[["f1", "is_any_of", ["open", "done"]]], "and", {}],
  // the one for whom it was begun counts
  [[], "and", { f0: "given" }],
] as const)("where %j count by “%s”, a new record begins with %j", async (rules, logic, cells) => {
  const { surface } = await open(rules, logic);
  // Only the last row expects f0, and there the expected cells are also what the caller gives; the
  // other rows give nothing.
  expect(cellsOfNewRecord(surface, "f0" in cells ? cells : undefined)).toEqual(cells);
});

test("the table's own additions to a new record may take it out of the view", async () => {
  // With no cell for f0 the default "new" is filled in and breaks the rule "is_empty". A null that
  // is given outright keeps the default out, so that record passes.
  const default_value = { mode: "literal", value: "new" } as const;
  const rule = { id: "rule", field_id: "f0", operator: "is_empty", value: null };
  const { session } = openTestTable({ records: 1, fields: [{ default_value }], view: { filters: [rule] } });
  const surface = session.surface("pane");
  await vi.waitFor(() => expect(surface.store.getState().status).toBe("ready"));
  expect([passesFilters(surface, {}), passesFilters(surface, { f0: null })]).toEqual([false, true]);
});

test.each([
  ["ManyMany", [{ id: "o1" }]],
  ["OneMany", undefined],
] as const)(
  "a new record takes no %s links from another, neither by its group nor by a condition",
  async (relationship, linked) => {
    // The relationship alone decides the outcome: with ManyMany the order o1 is linked to the new
    // record as well, with OneMany it would have to leave its present one. The condition is tested
    // through cellsOfNewRecord, the group through createRecords, which takes such links out of the
    // group's values.
    const options = { foreignTableId: "orders", relationship } as const;
    const rule = { id: "rule", field_id: "f1", operator: "has_any_of", value: [{ id: "o1" }] };
    const { session, server } = openTestTable({
      records: 1,
      fields: [{}, { field_type: "link", options }],
      view: { filters: [rule] },
    });
    const surface = session.surface("pane");
    await vi.waitFor(() => expect(surface.store.getState().status).toBe("ready"));
    expect(cellsOfNewRecord(surface)["f1"]).toEqual(linked);
    void createRecords(session, [{ id: "new", fields: {} }], { groupValues: { f1: [{ id: "o1" }] } });
    await vi.waitFor(() => expect(server.ids).toContain("new"));
    expect(server.cell("new", "f1")).toEqual(linked);
  },
);

test("a draft in which nothing was typed goes, whatever it began with", async () => {
  const { session, server } = await open([], "and");
  for (const id of ["untouched", "typed"]) void createDraft(session, { id, fields: { f1: "open" } });
  // Drafts that still wait for their person are not counted as pending.
  expect(session.pending.count).toBe(0);
  // This edit is the only difference between the two drafts; the value in f1 that both began with
  // does not count as typed.
  void editCells(session, [{ recordId: "typed", fieldId: "f0", value: "a", base: null }]);
  for (const id of ["untouched", "typed"]) leaveDraft(session, id);
  await vi.waitFor(() => expect(server.cell("typed", "f1")).toBe("open"));
  // "r0" is the record that the table was opened with. The typed draft arrived together with its
  // first value, the untouched one not at all.
  expect(server.ids).toEqual(["r0", "typed"]);
});
