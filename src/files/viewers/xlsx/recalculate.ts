import type { CellObject } from "@e965/xlsx";
import type { CutSheet } from "./cutSheet.ts";
import { type Evaluated, evaluateFormula, placeOf, type Value } from "./formula.ts";
import type { FormulaCalculationStats } from "./result.ts";

const MAX_FORMULA_EVALUATIONS = 1_000;
const MAX_FORMULA_DEPTH = 64;
const MAX_FORMULA_CELL_READS = 20_000;

export interface ReadSheet extends CutSheet {
  /** Row by row, with gaps. */
  data: CellObject[][];
}

/**
 * Fills in what the file's formulas have no result for. Programs that make workbooks often leave that to whoever opens
 * them.
 */
export function recalculateUncachedFormulas(sheets: readonly ReadSheet[]): FormulaCalculationStats {
  const stats: FormulaCalculationStats = { cached: 0, calculated: 0, unavailable: 0 };
  const spent = { evaluations: 0, reads: 0 };
  for (const sheet of sheets) {
    stats.cached += sheet.cached;
    stats.unavailable += sheet.unavailable;
    calculateSheet(sheet, stats, spent);
  }
  return stats;
}

function calculateSheet(
  { data, formulas, isLeftOut }: ReadSheet,
  stats: FormulaCalculationStats,
  spent: { evaluations: number; reads: number },
) {
  const pending = new Map(
    formulas.flatMap(({ reference, formula }) => (formula ? [[reference, formula]] : [])),
  );
  const known = new Map<string, Evaluated | "at work">();

  const evaluateCell = (reference: string, depth: number): Evaluated => {
    const formula = pending.get(reference);
    if (formula === undefined) return readStored(reference);
    if (known.has(reference)) {
      const result = known.get(reference);
      return result === "at work" ? undefined : result;
    }
    const mayBegin = depth < MAX_FORMULA_DEPTH && spent.evaluations < MAX_FORMULA_EVALUATIONS;
    known.set(reference, "at work");
    if (mayBegin) spent.evaluations++;
    const result = mayBegin ? evaluateFormula(formula, (other) => readFor(other, depth + 1)) : undefined;
    const isShown = result !== undefined && write(reference, result.value);
    known.set(reference, isShown ? result : undefined);
    stats[isShown ? "calculated" : "unavailable"]++;
    return isShown ? result : undefined;
  };
  const readFor = (reference: string, depth: number) =>
    spent.reads++ < MAX_FORMULA_CELL_READS ? evaluateCell(reference, depth) : undefined;

  // the reader takes a missing result for 0
  for (const { reference } of formulas) removeValue(cellAt(reference));
  for (const reference of pending.keys()) if (!known.has(reference)) evaluateCell(reference, 0);

  function cellAt(reference: string): CellObject | undefined {
    const { row, column } = placeOf(reference);
    return data[row - 1]?.[column];
  }

  function readStored(reference: string): Evaluated {
    const cell = cellAt(reference);
    // errors are numbers to the reader
    if (cell?.t === "e" || (!cell && isLeftOut(placeOf(reference).row))) return undefined;
    return { value: cell?.v ?? null };
  }

  /** False for what no cell can show. */
  function write(reference: string, value: Value): boolean {
    if (value === null || value instanceof Date || (typeof value === "number" && !Number.isFinite(value)))
      return false;
    const { row, column } = placeOf(reference);
    const cells = (data[row - 1] ??= []);
    cells[column] = { ...cells[column], t: TYPES[typeof value]!, v: value };
    return true;
  }
}

const TYPES: Partial<Record<string, CellObject["t"]>> = { number: "n", boolean: "b", string: "s" };

function removeValue(cell: CellObject | undefined) {
  if (!cell) return;
  cell.t = "z";
  delete cell.v;
  delete cell.w;
}
