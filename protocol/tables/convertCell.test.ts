/*
 * Checks conversion in two parts: what a single cell value turns into between two field types, and
 * which type changes are allowed at all. The first part runs a table of cases through
 * `convertCell`, where null means that the value can't be carried over; the second asks
 * `isConvertible`, which sees only types and the primary flag, never a value.
 */
import { expect, test } from "vitest";
import { convertCell, isConvertible } from "./convertCell.ts";
import type { FieldType } from "./fieldTypes.ts";
import type { CellValue, FieldOptions } from "./model.ts";

const NAMES = new Map([
  ["u1", "Ann"],
  ["u2", "Bob"],
]);
/**
 * Value and label differ, so that the cases show which of them is read and which is stored: text
 * "Alpha" is stored as "a", and "a" is written out as "Alpha".
 */
const CHOICES: FieldOptions = { choices: [{ value: "a", label: "Alpha" }] };

// Units of up to four characters are cut off before a number is read: "3 kg" leaves "3", but "12
// apples and 3 pears" still has words in it and gives null. Two people fit only where `multiple`
// is set, and two selected choices never shrink to one.
test.each<[FieldType, CellValue, FieldType, CellValue | null, FieldOptions?]>([
  ["text", "¥1,234.50", "number", 1234.5],
  ["text", "-12 %", "percent", -0.12],
  ["text", "(1,200)", "number", -1200],
  ["text", "3 kg", "number", 3],
  ["text", "1,5 €", "currency", 1.5],
  ["text", "1.234 €", "currency", 1234, { decimal: "," }],
  ["text", "12 apples and 3 pears", "number", null],
  ["text", "2027/1/5", "date", "2027-01-05"],
  ["text", "5.1.2027", "date", "2027-01-05", { writing: "day_first" }],
  ["text", "Alpha, b", "multi_select", ["a", "b"], CHOICES],
  ["text", "Ann, Bob", "user", ["u1", "u2"], { multiple: true }],
  ["text", "Ann, Bob", "user", null],
  ["text", "Eve", "user", null],
  ["text", "maybe", "checkbox", null],
  ["number", 0, "checkbox", false],
  ["number", 5, "percent", 5],
  ["percent", 0.125, "text", "12.5%"],
  ["checkbox", true, "number", 1],
  ["select", "a", "text", "Alpha", CHOICES],
  ["select", "a", "multi_select", ["a"], CHOICES],
  ["multi_select", ["a"], "select", "a", CHOICES],
  ["multi_select", ["a", "b"], "select", null, CHOICES],
  ["date", "2027-01-05", "text", "2027-01-05"],
  ["date", "2027-01-05", "number", null],
  ["user", ["u1", "u2"], "text", "Ann, Bob"],
  ["created_by", "u1", "user", "u1"],
])("%s %j becomes %s %j", (from, value, to, result, options = {}) => {
  // Both fields get the same options, since choices are needed on either side: to write out the
  // old value and to match the new one.
  expect(convertCell({ field_type: from, options }, { field_type: to, options }, value, NAMES)).toEqual(
    result,
  );
});

test("links and what a record knows of itself are no targets; a title stays a title", () => {
  const can = (from: FieldType, to: string, is_primary = false) =>
    isConvertible({ field_type: from, is_primary }, to);
  expect([can("text", "number"), can("text", "attachment"), can("created_time", "date")]).toEqual([
    true,
    true,
    true,
  ]);
  // Both targets are fine for an ordinary field; only the primary flag rules them out.
  expect([can("text", "checkbox", true), can("text", "attachment", true)]).toEqual([false, false]);
  for (const [from, to] of [
    ["text", "link"],
    ["link", "text"],
    ["text", "created_by"],
    ["text", "formula"],
  ] as const)
    expect(can(from, to)).toBe(false);
});
