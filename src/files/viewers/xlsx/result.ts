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
  /** Cells that are one; each of them has its text. */
  merged: MergedCells[];
}

export interface MergedCells {
  row: number;
  column: number;
  rows: number;
  columns: number;
}

/** Cells with a formula. */
export interface FormulaCalculationStats {
  /** The file has their results. */
  cached: number;
  /** Worked out here. */
  calculated: number;
  unavailable: number;
}
