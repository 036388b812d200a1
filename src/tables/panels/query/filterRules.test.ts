import { expect, test } from "vitest";
import type { FieldType } from "#protocol/tables/fieldTypes.ts";
import { operatorsOf, ruleFor, withOperator } from "./filterRules.ts";

const field = (field_type: FieldType) => ({ id: "f", field_type });

test.each<[FieldType, string, unknown]>([
  ["long_text", "contains", ""],
  ["multi_select", "has_any_of", []],
  ["created_by", "is_any_of", []],
  ["select", "is_any_of", []],
  ["checkbox", "is", null],
  ["link", "is_empty", null],
])("a new condition on %s begins with %s", (type, operator, value) => {
  expect(ruleFor("rule", field(type))).toMatchObject({ field_id: "f", operator, value, enabled: true });
});

test("another operator keeps the value while it fits", () => {
  const rule = { ...ruleFor("rule", field("single_select")), operator: "equals", value: "open" };
  expect(withOperator(rule, field("single_select"), "not_equals").value).toBe("open");
  expect(withOperator(rule, field("single_select"), "is_any_of").value).toEqual([]);
  expect(withOperator(rule, field("single_select"), "is_empty").value).toBeNull();
});

test("an operator that isn't offered any more stays where a rule has it", () => {
  expect(operatorsOf(field("date"))).not.toContain("less_than_or_equals");
  expect(operatorsOf(field("date"), "less_than_or_equals")).toContain("less_than_or_equals");
  expect(operatorsOf(undefined, "sounds_like").at(-1)).toBe("sounds_like");
});
