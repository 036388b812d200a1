import { figureIn } from "../../tables/numberText.ts";
import type { SlideChartData, SlideChartElement, SlideChartOptions, SlideChartType } from "../model.ts";
import { isSame } from "../same.ts";
import { flag, given, list, type Loose, number, oneOf, record } from "./loose.ts";

/** More than can be told apart on a page. */
const MAX_VALUES = 10_000;

const texts = (value: unknown): string[] =>
  list(value)
    .slice(0, MAX_VALUES)
    .map((each) => (typeof each === "string" || typeof each === "number" ? String(each) : ""));
const numbers = (value: unknown): number[] =>
  list(value)
    .slice(0, MAX_VALUES)
    .map((each) => figure(each) ?? 0);
const figure = (value: unknown) => (typeof value === "string" ? figureIn(value) : number(value));

/**
 * Puts a chart's data in order: as many values in each series as there are labels, and as many names as there are
 * series. What nobody has named gets a number, which reads the same in every language.
 */
export function normalizeChartData(type: SlideChartType, loose: unknown): SlideChartData {
  const data = record(loose) ?? {};
  const [labels, legends] = [texts(data["labels"]), texts(data["legends"])];
  const series = seriesOf(data).slice(0, MAX_VALUES / 10);
  if (type === "pie" || type === "ring") {
    const [first = []] = series;
    const names = labels.length > 0 ? labels : first.map(numbered);
    return { labels: names, legends: [legends[0] ?? "1"], series: [names.map((_, at) => first[at] ?? 0)] };
  }
  const longest = Math.max(0, ...series.map((values) => values.length));
  const names = labels.length > 0 ? labels : Array.from({ length: longest }, numbered);
  const rows = series.length > 0 || names.length === 0 ? series : [[]];
  const common = {
    labels: names,
    legends: rows.map((row, at) => legends[at] ?? numbered(row, at)),
    series: rows.map((values) => names.map((_, at) => values[at] ?? 0)),
  };
  return type === "scatter" ? withPlaces(common, data) : common;
}

/** The same for data that may be of any kind. */
export const readAllData = (loose: unknown): SlideChartData =>
  normalizeChartData(list(record(loose)?.["xSeries"]).length > 0 ? "scatter" : "bar", loose);

/** What changes in a chart that becomes one of another kind. What that can't show is kept for the way back. */
export function asChartType(
  { data, allData = data }: SlideChartElement,
  chartType: SlideChartType,
  normalize: (type: SlideChartType, data: SlideChartData) => SlideChartData = normalizeChartData,
): Pick<SlideChartElement, "chartType" | "data"> & { allData: SlideChartData | undefined } {
  const shown = normalize(chartType, allData);
  return { chartType, data: shown, allData: isSame(shown, allData) ? undefined : allData };
}

const numbered = (_: unknown, at: number) => String(at + 1);

/** A single series may stand there without a list around it. */
function seriesOf(data: Loose): number[][] {
  const series = list(data["series"]);
  return series.length > 0 && !series.some(Array.isArray) ? [numbers(series)] : series.map(numbers);
}

/** Where each value of a scatter chart lies across. */
function withPlaces(common: SlideChartData, data: Loose): SlideChartData {
  const places = list(data["xSeries"]).map(list);
  const xSeries = common.series.map((_, row) =>
    common.labels.map((label, at) => figure(places[row]?.[at]) ?? figure(label) ?? at + 1),
  );
  const [first] = xSeries;
  return first ? { ...common, labels: first.map(String), xSeries } : common;
}

const POSITIONS = ["t", "b", "l", "r"] as const;
const POSITION_OF: Readonly<Record<string, (typeof POSITIONS)[number]>> = {
  top: "t",
  bottom: "b",
  left: "l",
  right: "r",
};
const WITH_STACK = ["bar", "column", "line", "area"];
const WITH_SMOOTH = ["line", "area", "scatter"];

/** The options that mean something for a chart's type. */
export function normalizeChartOptions(type: SlideChartType, loose: unknown): SlideChartOptions | undefined {
  const options = record(loose) ?? {};
  const { legendPosition } = options;
  const lines = type === "bar" ? texts(options["lines"]) : [];
  const found = given({
    showLegend: flag(options["showLegend"]),
    showDataLabel: flag(options["showDataLabel"]),
    legendPosition:
      oneOf(POSITIONS, legendPosition) ?? POSITION_OF[oneOf(Object.keys(POSITION_OF), legendPosition) ?? ""],
    stack: WITH_STACK.includes(type) ? flag(options["stack"]) : undefined,
    lineSmooth: WITH_SMOOTH.includes(type) ? flag(options["lineSmooth"]) : undefined,
    radarFilled: type === "radar" ? flag(options["radarFilled"]) : undefined,
    ...(lines.length > 0 && { lines, hasLineAxis: flag(options["hasLineAxis"]) }),
  });
  return Object.keys(found).length > 0 ? found : undefined;
}
