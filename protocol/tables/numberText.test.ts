/*
 * Checks written numbers in two directions: words matched against the text by which a cell's
 * number is searched, and whole texts read as one figure. Points and commas occur in both roles.
 */
import { expect, test } from "vitest";
import type { FieldType } from "./fieldTypes.ts";
import type { FieldOptions } from "./model.ts";
import { figureIn, numberWords, searchedNumber } from "./numberText.ts";

test.each<[FieldType, number, words: string, isFound: boolean, options?: FieldOptions]>([
  ["currency", 1234.5, "1,234.50", true],
  ["currency", 1234.5, "1.234,50", true],
  ["currency", 1234.5, "1 234,50 €", true],
  ["currency", 1234.5, "NT$1,234.50", true],
  ["number", 1234.5, "1.234,50", true, { decimals: 2 }],
  ["number", 1234, "1.234", true],
  ["number", 1.2345, "1.234", true],
  ["number", 1.2345, "1,234", true],
  ["percent", 2 / 3, "66.67%", true],
  ["number", 1234.5, "1,234.50", false],
  ["number", 5, "five", false],
])("a cell of the type %s with %d is found by %s: %s", (field_type, value, words, isFound, options = {}) => {
  // One reading inside the shown text is enough: "1.234" reads as 1.234 or 1234, so it finds
  // 1.2345 and 1234 alike. "1,234.50" becomes 1234.50, which "1234.5" lacks unless the field shows
  // two decimals.
  const shown = searchedNumber({ field_type, options }, value);
  expect(numberWords(words).some((figures) => shown.includes(figures))).toBe(isFound);
});

test.each([
  ["1,200.5", 1200.5],
  ["1.200,5", 1200.5],
  ["1 200,5", 1200.5],
  ["1,200", 1200],
  ["12 %", 12],
  ["HK$1,200", 1200],
  ["-3,5", -3.5],
  // as an input method writes them
  ["８２．５", 82.5],
  ["￥１，２００", 1200],
  ["980円", 980],
  ["△3", -3],
  ["(12)", -12],
  ["n/a", undefined],
  ["5/6", undefined],
  ["", undefined],
])("%s is the figure %s", (text, figure) => {
  expect(figureIn(text)).toBe(figure);
});
