/*
 * Runs formulas against a small fixed sheet and compares whole answers. The first table expects a
 * value, FAULT included; the second expects undefined, which stands for an answer that can't be
 * known and must not be mixed up with FAULT. Both go through one helper.
 */
import { expect, test } from "vitest";
import { evaluateFormula, FAULT, type Value } from "./formula.ts";

/** A2 and Z9 are empty. */
const CELLS: Partial<Record<string, Value>> = {
  A1: 2,
  A3: 4,
  B1: "x",
  B2: true,
  B3: FAULT,
  C1: new Date(0),
  D1: 120,
  D3: 180,
  D4: 90,
};

/**
 * A cell missing from CELLS is read as empty, not as unknown, so A2 counts as 0 in a sum.
 */
const evaluate = (formula: string) =>
  evaluateFormula(formula, (reference) => ({ value: CELLS[reference] ?? null }));

// A leading minus binds tighter than a power, so -2^2 is 4; powers group from the left, so 2^3^2
// is 8^2.
test.each<[string, Value]>([
  ["=-2^2", 4],
  ["=2^3^2", 64],
  ["=1+2*3-4/2", 5],
  ["=(1+2)*3", 9],
  ["= $A$1 + a3", 6],
  ["=A2+1", 1],
  ["=A2", 0],
  ["=0.3-0.1-0.2", 0],
  ['="3"+1', 4],
  ["=SUM(A1:A3)", 6],
  ["=SUM(A3:A1;1,2,TRUE)", 10],
  ["=AVERAGE(D1:D4)", 130],
  ["=MIN(D1:D4)", 90],
  ["=MIN(D1,D2)", 120],
  ["=MAX(A1:B2)", 2],
  ["=MAX(Z9)", 0],
  ["=COUNT(A1:C3)", 3],
  ["=COUNTA(A1:C3)", 6],
  ["=MOD(-7,3)", 2],
  ["=MOD(7,-3)", -2],
  ["=ROUND(2.5,0)", 3],
  ["=ROUND(-2.5,0)", -3],
  ["=ROUND(1.005,2)", 1.01],
  ["=ROUND(10.075,2)", 10.08],
  ["=ROUNDUP(1.1,2)", 1.1],
  ["=ROUNDDOWN(4.35,2)", 4.35],
  ["=ROUNDDOWN(-1.29,1)", -1.2],
  ['="a ""b"" "&A1&TRUE&A2&0.1*3', 'a "b" 2TRUE0.3'],
  ['=1="1"', false],
  ["=0.1+0.2=0.3", true],
  ['=B1="X"', true],
  ['=1<"x"', true],
  ["=A2>0", false],
  ['=IF(A2="","-",A2)', "-"],
  ["=IF(A1>1,A3,1/0)", 4],
  ["=IF(A1>3,1)", false],
  ["=IFERROR(1/0,7)", 7],
  ["=IFERROR(SUM(B1:B3),7)", 7],
  ["=OR(A2,B1:B2)", true],
  ["=AND(A1:A3)", true],
  ["=NOT(A2)", true],
  ["=CONCATENATE(B1,A2,A1)", "x2"],
  ["=1/0", FAULT],
  ["=B1+1", FAULT],
  ["=AVERAGE(Z9)", FAULT],
])("%s is %j", (formula, value) => {
  expect(evaluate(formula)).toEqual({ value });
});

// 256 times "1+" and a last 1 make 513 tokens, one above the limit of 512.
test.each([
  "=A1:A3",
  "=A1:A3+1",
  "=SUM(A1:ZZ1000)",
  "=Sheet2!A1",
  "=10%",
  "=LOG10(100)",
  "=NOSUCHFN(1)",
  "=IFERROR(NOSUCHFN(1),0)",
  "=toString(1)",
  "=ABS(1,2)",
  "=C1+1",
  "=MAX(A1:C1)",
  '=C1&"x"',
  '="open',
  "=1 2",
  "=(1",
  "=",
  `=${"1+".repeat(256)}1`,
  `=${" ".repeat(4_097)}`,
])("what %s is can't be known here", (formula) => {
  expect(evaluate(formula)).toBeUndefined();
});
