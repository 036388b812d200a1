/*
 * Checks how conditions get their first operator and value, what survives a change of operator,
 * and how numbers pass between text and stored value. The functions are called directly with
 * minimal fields, without rendering anything.
 */
import { expect, test } from "vitest";
import type { FieldType } from "#protocol/tables/fieldTypes.ts";
import { numberIn, operatorsOf, ruleFor, textOfNumber, withOperator } from "./filterRules.ts";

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

test("days of a condition begin when those of its field do", () => {
  const options = { formatting: { timeZone: "Asia/Tokyo" } };
  // toMatchObject compares only the zone here and leaves the other parts of the date value open.
  expect(ruleFor("rule", { ...field("date"), options }).value).toMatchObject({ timeZone: "Asia/Tokyo" });
});

test("another operator keeps the value while it fits", () => {
  const rule = { ...ruleFor("rule", field("single_select")), operator: "equals", value: "open" };
  // Both operators start from a text value, so "open" stays. The next two start from a list and
  // from null, so it gives way.
  expect(withOperator(rule, field("single_select"), "not_equals").value).toBe("open");
  expect(withOperator(rule, field("single_select"), "is_any_of").value).toEqual([]);
  expect(withOperator(rule, field("single_select"), "is_empty").value).toBeNull();
});

test("an operator that isn't offered any more stays where a rule has it", () => {
  expect(operatorsOf(field("date"))).not.toContain("less_than_or_equals");
  expect(operatorsOf(field("date"), "less_than_or_equals")).toContain("less_than_or_equals");
  // Without a field the text operators apply, and an unknown one is appended last.
  expect(operatorsOf(undefined, "sounds_like").at(-1)).toBe("sounds_like");
});

test.each<[FieldType, string, number | string, string]>([
  ["percent", "40", 0.4, "40"],
  ["percent", "7.3 %", 0.073, "7.3"],
  ["currency", "1,200.50", 1200.5, "1200.5"],
  ["rating", "0", 0, "0"],
  ["number", "-", "-", "-"],
  ["number", "", "", ""],
])("a condition on %s reads %j as people mean it", (type, text, value, shown) => {
  // toBe demands the exact number: "7.3 %" has to give 0.073 without a rounding remainder. Text
  // that is no number comes back unchanged.
  expect(numberIn(type, text)).toBe(value);
  expect(textOfNumber(type, value)).toBe(shown);
});
