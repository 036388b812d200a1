/*
 * Fits chart data to what a kind of chart can draw, and works out what changes in a chart element
 * when its data are replaced. The first step pads, cuts and names until labels, legends and series
 * agree in length. The second puts the new data beside a fuller copy, `allData`, so that what the
 * present kind hides can come back when the kind changes.
 */
import type { SlideChartData, SlideChartElement, SlideChartType } from "#protocol/slides/model.ts";
import { figureIn } from "#protocol/tables/numberText.ts";
import i18n from "#src/services/i18n.ts";

type Name = (kind: "defaultCategory" | "defaultLegendShare" | "defaultSeries", index: number) => string;

const inWords: Name = (kind, index) => i18n.t(`kivslide:property.chart.${kind}`, { index });

/** What a chart of this kind can show of the data, with a value for each label and a name for each series. */
export function normalizeChartData(
  type: SlideChartType,
  { labels, legends, series, xSeries = [] }: SlideChartData,
  nameOf: Name = inWords,
): SlideChartData {
  const isRound = type === "pie" || type === "ring";
  const kept = isRound ? series.slice(0, 1) : series;
  // Matters where there are no labels; where there are, their number decides, so two labels over
  // [1, 2, 3] leave [1, 2].
  const count = Math.max(labels.length, ...kept.map((values) => values.length));
  const names = (from: number, to: number, kind: Parameters<Name>[0]) =>
    Array.from({ length: Math.max(0, to - from) }, (_, at) => nameOf(kind, from + at + 1));
  const allLabels =
    labels.length > 0
      ? [...labels]
      : isRound
        ? names(0, count, "defaultCategory")
        : Array.from({ length: count }, (_, at) => String(at + 1));
  const valuesFor = (values: readonly number[]) => allLabels.map((_, at) => values[at] ?? 0);
  // Labels without a series get one row of zeros: two labels give [[0, 0]].
  const allSeries = (kept.length > 0 || allLabels.length === 0 ? kept : [[]]).map(valuesFor);
  if (isRound)
    return {
      labels: allLabels,
      legends: [legends[0] ?? nameOf("defaultLegendShare", 1)],
      series: allSeries.length > 0 ? allSeries : [[]],
    };

  const allLegends = [
    ...legends.slice(0, allSeries.length),
    ...names(legends.length, allSeries.length, "defaultSeries"),
  ];
  if (type !== "scatter") return { labels: allLabels, legends: allLegends, series: allSeries };
  // A label that is no number gives way to its position: 1, x, 3 become 1, 2, 3.
  const usual = allLabels.map((label, at) => figureIn(label) ?? at + 1);
  const allX = allSeries.map((_, row) =>
    usual.map((value, at) => (Number.isFinite(xSeries[row]?.[at]) ? xSeries[row]![at]! : value)),
  );
  return { labels: (allX[0] ?? usual).map(String), legends: allLegends, series: allSeries, xSeries: allX };
}

/**
 * What changes in a chart with other data. A line over its bars stays one under another name, and what a chart of this kind
 * doesn't show goes along.
 */
export function withChartData(
  chart: SlideChartElement,
  data: SlideChartData,
): Partial<SlideChartElement> & { allData: SlideChartData | undefined } {
  const { data: before, options } = chart;
  const changes = { data, allData: allDataWith(chart, data) };
  // Lines are known by the names of their series, so a renamed series is followed by its position.
  // With another number of series positions may have shifted, and the names stay as they are.
  if (!options?.lines || data.legends.length !== before.legends.length) return changes;
  const lines = options.lines.map((name) => data.legends[before.legends.indexOf(name)] ?? name);
  return { ...changes, options: { ...options, lines } };
}

function allDataWith(
  { chartType, data: before, allData }: SlideChartElement,
  { labels, legends, series }: SlideChartData,
): SlideChartData | undefined {
  if (!allData) return undefined;
  const isAsLong = labels.length === before.labels.length;
  // its names stand where the points are measured
  if (chartType === "scatter") return isAsLong ? { labels: allData.labels, legends, series } : undefined;
  if (chartType !== "pie" && chartType !== "ring") return undefined;
  // With as many labels as before, points match by position, which survives a renaming. Otherwise
  // they match by name, and a label not found gives -1, whose hidden values become 0.
  const places = labels.map((label, at) => (isAsLong ? at : before.labels.indexOf(label)));
  const others = allData.series.slice(1).map((values) => places.map((place) => values[place] ?? 0));
  return {
    labels,
    legends: [...legends.slice(0, 1), ...allData.legends.slice(1)],
    series: [...series.slice(0, 1), ...others],
  };
}
