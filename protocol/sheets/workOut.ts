import { type CellReader, type Evaluated, evaluateFormula, type Value } from "./formula.ts";

export interface SheetFormula {
  reference: string;
  formula: string;
}

/** What is left of the work that somebody's file may ask for; all its sheets spend the same. */
export interface FormulaBudget {
  evaluations: number;
  reads: number;
}

/** What a cell can show. */
export type Result = Exclude<Value, object | null>;

const MAX_FORMULA_DEPTH = 64;

/**
 * The results of a sheet's formulas by their places, as far as they can be found: programs that make workbooks often
 * leave them to whoever opens these. `readStored` answers for cells without such a formula.
 */
export function workOut(
  formulas: readonly SheetFormula[],
  readStored: CellReader,
  budget: FormulaBudget,
): Map<string, Result> {
  const pending = new Map(formulas.map(({ reference, formula }) => [reference, formula]));
  const known = new Map<string, Evaluated | "at work">();
  const results = new Map<string, Result>();

  const evaluate = (reference: string, depth: number): Evaluated => {
    const formula = pending.get(reference);
    if (formula === undefined) return readStored(reference);
    if (known.has(reference)) {
      const result = known.get(reference);
      return result === "at work" ? undefined : result;
    }
    known.set(reference, "at work");
    const mayBegin = depth < MAX_FORMULA_DEPTH && budget.evaluations-- > 0;
    const result = mayBegin
      ? evaluateFormula(formula, (other) => (budget.reads-- > 0 ? evaluate(other, depth + 1) : undefined))
      : undefined;
    known.set(reference, result);
    if (result && typeof result.value !== "object") results.set(reference, result.value);
    return result;
  };
  for (const reference of pending.keys()) evaluate(reference, 0);
  return results;
}

/**
 * Whether a workbook (its `workbook.xml`) wants its formulas worked out by whoever opens it: a result of 0 then stands for
 * none.
 */
export const asksForCalculation = (workbook: string): boolean =>
  /<(?:\w+:)?calcPr\s[^>]*\bfullCalcOnLoad\s*=\s*["'](?:1|true)["']/.test(workbook);
