import { expect, test } from "vitest";
import type { FieldType } from "#protocol/tables/fieldTypes.ts";
import type { TableField } from "#protocol/tables/model.ts";
import { finishedRules } from "./viewQuery.ts";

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
