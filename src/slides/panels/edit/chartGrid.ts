import type { SlideChartData, SlideChartType } from "#protocol/slides/model.ts";
import { isSame } from "#protocol/slides/same.ts";
import { figureIn } from "#protocol/tables/numberText.ts";
import { normalizeChartData } from "./chartData.ts";

/** What people write: names of the series in the first row, labels in the first column. */
export type DataGrid = string[][];

/** Most rows and columns that are read: more than any chart can show. */
const [MOST_ROWS, MOST_COLUMNS] = [500, 30];

export const gridOf = ({ labels, legends, series }: SlideChartData): DataGrid => [
  ["", ...legends],
  ...labels.map((label, at) => [label, ...legends.map((_, row) => String(series[row]?.[at] ?? ""))]),
];

/**
 * Whether a chart measures each series at places of its own, as a scatter chart may: then they stand in a column before
 * it.
 */
export const hasOwnPlaces = (type: SlideChartType, { xSeries = [] }: SlideChartData): boolean =>
  type === "scatter" && xSeries.some((places) => !isSame(places, xSeries[0]));

export const pairedGridOf = ({ labels, legends, series, xSeries }: SlideChartData): DataGrid => [
  legends.flatMap((legend) => ["", legend]),
  ...labels.map((label, at) =>
    legends.flatMap((_, row) => [String(xSeries?.[row]?.[at] ?? label), String(series[row]?.[at] ?? "")]),
  ),
];

export function pairedDataOf(grid: DataGrid): SlideChartData {
  const [header = [], ...rows] = grid;
  const legends = header.filter((_, column) => column % 2 === 1);
  const column = (at: number) => rows.map((cells) => cells[at] ?? "");
  return normalizeChartData("scatter", {
    labels: column(0),
    legends,
    series: legends.map((_, at) => column(2 * at + 1).map(numberIn)),
    xSeries: legends.map((_, at) => column(2 * at).map((text) => (text.trim() ? numberIn(text) : NaN))),
  });
}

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

/** What is no number counts as 0. */
const numberIn = (text = ""): number => figureIn(text) ?? 0;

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
/** A chart's data without one series. With `isPaired` its places go, too. */
export const withoutSeries = (grid: DataGrid, column: number, isPaired: boolean): DataGrid =>
  grid.map((cells) => (isPaired ? cells.toSpliced(column - 1, 2) : cells.toSpliced(column, 1)));
