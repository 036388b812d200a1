/** What the first sheets of a workbook show, as text. */
export interface XlsxPreviewResult {
  sheets: XlsxPreviewSheet[];
  /** Whether there are more sheets. */
  sheetsLimited: boolean;
  formulaCalculation: FormulaCalculationStats;
}

export interface XlsxPreviewSheet {
  name: string;
  /** The first rows, each with `maxCols` texts. */
  cells: string[][];
  /** The number of rows in the whole sheet; `maxCols` is of it, too. */
  totalRows: number;
  maxCols: number;
  /** Groups of cells that are one; each of the cells has its text. */
  merged: MergedCells[];
}

export interface MergedCells {
  row: number;
  column: number;
  rows: number;
  columns: number;
}

/** How many cells have a formula, by where their results come from. */
export interface FormulaCalculationStats {
  /** The file has their results. */
  cached: number;
  /** How many formulas were worked out here. */
  calculated: number;
  unavailable: number;
}
