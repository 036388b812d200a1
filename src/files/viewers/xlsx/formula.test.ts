/*
 * Checks evaluateFormula against a small fixed sheet: first formulas with the value each must
 * give, then formulas that must give undefined, be it for a value that can't be found, for
 * spelling or for a limit.
 */
import { expect, test } from "vitest";
import { evaluateFormula, type Value } from "./formula.ts";

/** A2 and Z9 are empty. */
const CELLS: Partial<Record<string, Value>> = { A1: 2, A3: 4, B1: "x", B2: true, C1: new Date(0) };

/**
 * Cells outside the list read as null and not as undefined, so a failure below comes from the
 * formula itself.
 */
const evaluate = (formula: string) =>
  evaluateFormula(formula, (reference) => ({ value: CELLS[reference] ?? null }));

test.each<[string, Value]>([
  ["=-2^2", 4],
  ["=2^3^2", 64],
  ["=1+2*3-4/2", 5],
  ["=(1+2)*3", 9],
  ["= $A$1 + a3", 6],
  ["=A2+1", 1],
  ["=SUM(A1:A3)", 6],
  ["=SUM(A3:A1;1,2)", 9],
  ["=AVERAGE(A1:A3)", 2],
  ["=COUNT(A1:C3)", 2],
  ["=COUNTA(A1:C3)", 5],
  ["=MAX(A1:B2)", 2],
  ["=MOD(-7,3)", -1],
  ["=ROUND(2.5,0)", 3],
  ["=ROUND(-2.5,0)", -3],
  ["=ROUND(1.005,2)", 1.01],
  ["=ROUNDUP(1.21,1)", 1.3],
  ["=ROUNDDOWN(-1.29,1)", -1.2],
  ['="a ""b"" "&A1&TRUE', 'a "b" 2true'],
  ['=1="1"', false],
  ['=1<"2"', true],
  ['=1<"x"', false],
  ["=IF(A1>1,A3,1/0)", 4],
  ["=IF(A1>3,1)", false],
  ["=IFERROR(1/0,7)", 7],
  ["=AND()", true],
  ["=OR(A2,B2)", true],
  ["=NOT(A2)", true],
  ["=CONCATENATE(B1,A2,A1)", "x2"],
  ["=A2", null],
])("%s is %j", (formula, value) => {
  expect(evaluate(formula)).toEqual({ value });
});

// The last two are one past a limit: 256 times "1+" and a 1 make 513 tokens, and the blanks are
// 4097 characters.
test.each([
  "=1/0",
  "=A2>0",
  '=A2&"x"',
  "=A1:A3",
  "=SUM(A1:ZZ1000)",
  "=Sheet2!A1",
  "=10%",
  "=LOG10(100)",
  "=NOSUCHFN(1)",
  "=toString(1)",
  "=SUM(1/0)",
  "=ABS(1,2)",
  "=B1+1",
  "=C1+1",
  '="open',
  "=1 2",
  "=(1",
  "=",
  `=${"1+".repeat(256)}1`,
  `=${" ".repeat(4_097)}`,
])("%s has no value here", (formula) => {
  expect(evaluate(formula)).toBeUndefined();
});
