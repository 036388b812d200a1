/*
 * Checks which filter conditions count as finished, and how a surface's view is put into words for
 * an agent. The second test runs one surface through both states: first with its saved filter
 * alone, then with an unsaved query laid over it.
 */
import { expect, test, vi } from "vitest";
import type { FieldType } from "#protocol/tables/fieldTypes.ts";
import type { TableField } from "#protocol/tables/model.ts";
import { openTestTable } from "./testing.ts";
import { viewFacts } from "./viewFacts.ts";
import { changeQuery } from "./views.ts";
import { finishedRules } from "./viewQuery.ts";

// Zero is a value to compare with, while an exact date without its day is not. Select and checkbox
// fields take an empty value as an answer, unless the operator wants a list, as has_any_of does.
test.each<[FieldType, string, unknown, boolean]>([
  ["text", "contains", "", false],
  ["text", "is_empty", null, true],
  ["number", "greater_than", 0, true],
  ["date", "equals", { mode: "exactDate", exactDate: "" }, false],
  ["date", "is_within", { mode: "today" }, true],
  ["date", "greater_than", "2027-01-31", true],
  ["date", "equals", null, false],
  ["multi_select", "has_any_of", "open", true],
  ["multi_select", "has_any_of", [], false],
  ["single_select", "equals", "", true],
  ["checkbox", "is", null, true],
])("a condition on %s that %s %j counts: %s", (field_type, operator, value, counts) => {
  const rule = { id: "rule", field_id: "f", operator, value };
  expect(finishedRules([rule], [{ id: "f", field_type } as TableField])).toHaveLength(counts ? 1 : 0);
});

test("an agent is told what the person sees: the view's name, and what it shows of the table", async () => {
  const rule = (field_id: string, operator: string, value: unknown) => ({
    id: "",
    field_id,
    operator,
    value,
  });
  const choices = [{ value: "1", label: "Done" }];
  const { session } = openTestTable({
    records: 1,
    fields: [
      { name: "State", field_type: "select", options: { choices } },
      { name: "Due", field_type: "date" },
    ],
    view: { name: "Finished ones", filters: [rule("f0", "is", "1")] },
  });
  const surface = session.surface("pane");
  await vi.waitFor(() => expect(surface.store.getState().status).toBe("ready"));
  const own = {
    current_view: expect.stringContaining("Finished ones"),
    current_view_id: session.store.getState().views[0]!.id,
  };
  // The filter is as saved, so it is told in words but not repeated as current_view_filters. The
  // stored value "1" reads as its label, and "is" as "equals".
  expect(viewFacts(surface)).toEqual({ ...own, current_view_shows: 'State equals "Done"' });
  const days = { mode: "dateRange", exactDate: "2027-01-01", exactDateEnd: "2027-01-31" };
  const filters = [rule("f1", "is_within", days), rule("f0", "is_empty", null)];
  // These rules differ from the saved ones, so the filters themselves are now passed on too. The
  // "or" joins the words and sets current_view_is_any, and is_empty ends without a value.
  changeQuery(surface, { filters, filter_logic: "or" });
  expect(viewFacts(surface)).toEqual({
    ...own,
    current_view_shows: 'Due is within "2027-01-01 to 2027-01-31" or State is empty',
    current_view_filters: filters,
    current_view_is_any: true,
  });
});
