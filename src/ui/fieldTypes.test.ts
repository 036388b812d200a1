/*
 * Checks what buildFieldDefaultValue stores: literals converted by field type, other modes by name
 * alone, and undefined where a field gets no default.
 */
import { expect, test } from "vitest";
import { buildFieldDefaultValue } from "./fieldTypes.ts";

test.each([
  ["checkbox", "true", true],
  ["checkbox", "True", false],
  ["number", " 12 ", 12],
  ["number", "", 0],
  ["number", "many", NaN],
  ["multi_select", "a, ,b", ["a", "b"]],
  ["user", "1,2", "1,2"],
  ["text", "a, b", "a, b"],
])("the default of a %s field, typed as %j", (fieldType, defaultLiteral, value) => {
  // toEqual compares arrays by content and takes NaN as equal to NaN, which the "many" row relies
  // on.
  expect(buildFieldDefaultValue({ fieldType, defaultMode: "literal", defaultLiteral })).toEqual({
    mode: "literal",
    value,
  });
});

test("a default may also be filled in later, or not at all", () => {
  const settings = { fieldType: "user", defaultMode: "creator", defaultLiteral: "1, 2" };
  expect(buildFieldDefaultValue(settings)).toEqual({ mode: "creator" });
  expect(buildFieldDefaultValue({ ...settings, defaultMode: "literal", userMultiple: true })).toEqual({
    mode: "literal",
    value: ["1", "2"],
  });
  expect(buildFieldDefaultValue({ ...settings, defaultMode: "none" })).toBeUndefined();
  // The mode is still "creator" here, so the field type alone rules the default out.
  expect(buildFieldDefaultValue({ ...settings, fieldType: "created_by" })).toBeUndefined();
});
