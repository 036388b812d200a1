/*
 * Runs evaluateExpression over a table of typed texts, from plain numbers and changes to a current
 * value through arithmetic to texts refused as expressions.
 */
import { expect, test } from "vitest";
import { evaluateExpression } from "./expression.ts";

// A row without a third entry leaves current undefined, so "-3" is the number -3 there, but 7 when
// current is 10.
test.each<[string, number | undefined, number?]>([
  ["  ", undefined],
  ["abc", undefined],
  ["%", undefined],
  ["50%", 50],
  ["12abc", 12],
  ["1e3", 1000],
  ["Infinity", Infinity],
  // changes to the current value
  ["+5", 15, 10],
  ["-3", 7, 10],
  ["*2", 20, 10],
  ["/4", 2.5, 10],
  ["/0", undefined, 10],
  ["-3", -3],
  // arithmetic
  ["2*(3+4)", 14],
  ["7 % 3", 1],
  ["-7 % 3", -1],
  ["8/4/2", 1],
  ["2**3**2", 512],
  ["2**-1", 0.5],
  ["(-2)**2", 4],
  ["- -2", 2],
  [".5 + 5.", 5.5],
  // refused as expressions, so that the leading number counts
  ["-2**2", -2],
  ["5--2", 5],
  ["1/0", 1],
  ["0/0", 0],
  ["08", 8],
  ["010+1", 10],
  ["10+5%", 10],
  ["3 4", 3],
  ["1.2.3", 1.2],
  ["()**0", undefined],
  ["(".repeat(100_000), undefined],
])("%s gives %s", (text, result, current) => {
  expect(evaluateExpression(text, current)).toBe(result);
});
