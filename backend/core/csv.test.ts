/*
 * Checks the exact text of CSV lines, and that `withoutGuard` gives back what was there before the
 * guard.
 */
import { expect, it } from "vitest";
import { csvLine, csvLines, withoutGuard } from "./csv.ts";

it.each([
  ["=1+1", "'=1+1"],
  ["'=x", "''=x"],
  ["-cmd", "'-cmd"],
  ["@x, y", `"'@x, y"`],
  ['say "no"', '"say ""no"""'],
  ["'tis", "'tis"],
  ["-5", "-5"],
  ["+49 30 123", "+49 30 123"],
])("writes %s so that no other program calculates it", (text, cell) => {
  expect(csvLine([text, null, 5])).toBe(`${cell},,5\r\n`);
});

it("takes off only what it has put there", () => {
  expect(["'=1+1", "''=x", "'tis", "'"].map(withoutGuard)).toEqual(["=1+1", "'=x", "'tis", "'"]);
});

it("writes for spreadsheets of regions with decimal commas", () => {
  // The text "1.5; 2" keeps its point and needs quotes for its semicolon, while "a, b" needs none
  // here.
  expect(csvLines(",")([1234.5, -0.5, "1.5; 2", "a, b", true])).toBe('1234,5;-0,5;"1.5; 2";a, b;true\r\n');
});
