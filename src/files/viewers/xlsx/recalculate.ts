import type { CellObject } from "@e965/xlsx";
import { type Evaluated, FAULT } from "#protocol/sheets/formula.ts";
import { placeOf } from "#protocol/sheets/places.ts";
import { type FormulaBudget, workOut } from "#protocol/sheets/workOut.ts";
import type { CutSheet } from "./cutSheet.ts";
import type { FormulaCalculationStats } from "./result.ts";

const MAX_FORMULA_EVALUATIONS = 1_000;
const MAX_FORMULA_CELL_READS = 20_000;

export interface ReadSheet extends CutSheet {
  /** The cells, row by row, with gaps. */
  data: CellObject[][];
}

/**
 * Fills in what the file's formulas have no result for. Programs that make workbooks often leave that to whoever opens
 * them.
 */
export function recalculateUncachedFormulas(sheets: readonly ReadSheet[]): FormulaCalculationStats {
  const stats: FormulaCalculationStats = { cached: 0, calculated: 0, unavailable: 0 };
  const budget: FormulaBudget = { evaluations: MAX_FORMULA_EVALUATIONS, reads: MAX_FORMULA_CELL_READS };
  for (const sheet of sheets) {
    const calculated = calculateSheet(sheet, budget);
    stats.cached += sheet.cached;
    stats.calculated += calculated;
    stats.unavailable += sheet.unavailable + sheet.formulas.length - calculated;
  }
  return stats;
}

/** Answers how many cells have got a result. */
function calculateSheet({ data, formulas, isLeftOut }: ReadSheet, budget: FormulaBudget): number {
  const references = new Set(formulas.map(({ reference }) => reference));
  // the reader takes a missing result for 0
  for (const { reference } of formulas) removeValue(cellAt(reference));
  const ownFormulas = formulas.filter(({ formula }) => formula);
  const results = workOut(ownFormulas, readStored, budget);
  for (const [reference, value] of results) {
    const { row, column } = placeOf(reference);
    const cells = (data[row - 1] ??= []);
    cells[column] = { ...cells[column], t: TYPES[typeof value]!, v: value };
  }
  return results.size;

  function cellAt(reference: string): CellObject | undefined {
    const { row, column } = placeOf(reference);
    return data[row - 1]?.[column];
  }

  function readStored(reference: string): Evaluated {
    const cell = cellAt(reference);
    // cells may share the formula of another one
    if (references.has(reference) || (!cell && isLeftOut(placeOf(reference).row))) return undefined;
    // errors are numbers to the reader
    if (cell?.t === "e") return { value: FAULT };
    return { value: cell?.v ?? null };
  }
}

const TYPES: Partial<Record<string, CellObject["t"]>> = { number: "n", boolean: "b", string: "s" };

function removeValue(cell: CellObject | undefined) {
  if (!cell) return;
  cell.t = "z";
  delete cell.v;
  delete cell.w;
}
