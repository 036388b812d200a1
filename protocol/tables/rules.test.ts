/*
 * Runs values against a field's rules and compares the whole result. Length is judged before the
 * pattern, so "a" under both fails with min_length. Numbers are measured as text, limits may be
 * text themselves, and empty values, objects and patterns that don't compile pass.
 */
import { expect, test } from "vitest";
import { validateFieldRules } from "./rules.ts";

test.each([
  ["abcdef", { max_length: 5 }, { errorCode: "max_length", params: { maxLength: 5 } }],
  [
    "abcdef",
    { max_length: 5, message: "Too long" },
    { errorCode: "max_length", params: { maxLength: 5, message: "Too long" } },
  ],
  [1234, { max_length: 3 }, { errorCode: "max_length", params: { maxLength: 3 } }],
  [["a", "b", "c"], { max_items: 2 }, { errorCode: "max_items", params: { maxItems: 2 } }],
  [["a", "b", "c"], { pattern: "^x$" }, undefined],
  ["a", { min_length: 2, pattern: "^x$" }, { errorCode: "min_length", params: { minLength: 2 } }],
  ["ab", { min_length: 2, pattern: "^x$" }, { errorCode: "pattern" }],
  ["ab", { pattern: "^x$", message: "Only x" }, { errorCode: "pattern", params: { message: "Only x" } }],
  [42, { pattern: "^\\d{2}$" }, undefined],
  ["ab", { pattern: "(" }, undefined],
  ["abc", { max_length: "2" }, { errorCode: "max_length", params: { maxLength: 2 } }],
  ["abc", { min_length: "many", max_length: "" }, undefined],
  ["", { min_length: 1, pattern: "x" }, undefined],
  [[], { min_length: 1 }, undefined],
  [{ id: 1 }, { max_length: 0, pattern: "x" }, undefined],
])("%j under %j", (value, rules, failure) => {
  // A row without a failure must give just `valid: true`. Otherwise the limit counts as well, as a
  // number even where the rule holds "2".
  expect(validateFieldRules(value, rules as object)).toEqual(
    failure ? { valid: false, ...failure } : { valid: true },
  );
});
