/*
 * Spellings of an operator fold into one name; unknown ones, even "constructor", which plain
 * objects inherit, stay unaliased, and undefined becomes empty text.
 */
import { expect, test } from "vitest";
import { normalizeFilterOperator } from "./operators.ts";

test.each([
  ["Is Any Of", "in"],
  ["is-any-of", "in"],
  ["isAnyOf", "in"],
  [" Does-Not Contain ", "not_contains"],
  ["IS", "equals"],
  ["lte", "less_than_or_equals"],
  ["gt", "greater_than"],
  ["is_within", "is_within"],
  ["constructor", "constructor"],
  ["", ""],
  [undefined, ""],
])("%j is %j", (operator, name) => expect(normalizeFilterOperator(operator)).toBe(name));
