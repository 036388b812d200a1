import type { SlideChartData, SlideChartType } from "#protocol/slides/model.ts";
import { normalizeChartData } from "./chartData.ts";

/** What people write: names of the series in the first row, labels in the first column. */
export type DataGrid = string[][];

/** More than any chart can show. */
const [MOST_ROWS, MOST_COLUMNS] = [500, 30];

export const gridOf = ({ labels, legends, series }: SlideChartData): DataGrid => [
  ["", ...legends],
  ...labels.map((label, at) => [label, ...legends.map((_, row) => String(series[row]?.[at] ?? ""))]),
];

/** `before` has what the sheet doesn't show: where each series of a scatter chart is measured. */
export function dataOf(type: SlideChartType, grid: DataGrid, before: SlideChartData): SlideChartData {
  const [[, ...legends] = [], ...rows] = grid;
  const labels = rows.map(([label = ""]) => label);
  const series = legends.map((_, column) => rows.map((cells) => numberIn(cells[column + 1])));
  const xSeries = before.xSeries?.map((values) =>
    labels.map((label, at) => (label === before.labels[at] ? (values[at] ?? NaN) : numberIn(label))),
  );
  return normalizeChartData(type, { labels, legends, series, ...(xSeries && { xSeries }) });
}

/** As people write numbers: "1,200.5", "1 200,5", "12 %". What is none counts as 0. */
export function numberIn(text = ""): number {
  const plain = text.replace(/[\s%\u00A0\u202F'’]/g, "");
  const isDecimalComma = /,\d+$/.test(plain) && !/,\d{3}$/.test(plain) && !/\.\d+$/.test(plain);
  const isGerman = /^-?\d{1,3}(\.\d{3})+,\d+$/.test(plain);
  const english =
    isDecimalComma || isGerman ? plain.replaceAll(".", "").replace(",", ".") : plain.replaceAll(",", "");
  const value = Number(english);
  return Number.isFinite(value) ? value : 0;
}

/** Lines and tabs, as spreadsheets copy them. The sheet grows with them. */
export function pasteInto(grid: DataGrid, row: number, column: number, text: string): DataGrid {
  const cells = text
    .replace(/\r\n?/g, "\n")
    .replace(/\n$/, "")
    .split("\n")
    .map((line) => line.split("\t"));
  const height = Math.min(MOST_ROWS, Math.max(grid.length, row + cells.length));
  const width = Math.min(
    MOST_COLUMNS,
    Math.max(grid[0]!.length, column + Math.max(...cells.map((line) => line.length))),
  );
  return Array.from({ length: height }, (_, y) =>
    Array.from({ length: width }, (__, x) => cells[y - row]?.[x - column] ?? grid[y]?.[x] ?? ""),
  );
}

export const withoutRow = (grid: DataGrid, row: number): DataGrid => grid.toSpliced(row, 1);
export const withoutColumn = (grid: DataGrid, column: number): DataGrid =>
  grid.map((cells) => cells.toSpliced(column, 1));
