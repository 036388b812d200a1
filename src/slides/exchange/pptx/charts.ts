/*
 * Translates a chart of the deck into the settings of the file's writer and adds it to the slide.
 * chartSeries shapes the numbers, with special cases for round and scatter charts, while legend,
 * values and palette are decided by the same functions that the page's charts use. The link is
 * added last, because it goes to what is already on the slide.
 */
import type { SlideChartElement, SlideChartType } from "#protocol/slides/model.ts";
import {
  buildChartPalette,
  isLineOver,
  showsLegend,
  showsValues,
} from "../../elements/charts/chartOption.ts";
import { toPptxColor } from "./colors.ts";
import { finishElementExport, objectSettings, outlineOf } from "./common.ts";
import type { PptxExportContext } from "./context.ts";
import type { ChartSeries, ChartSettings } from "./writer/charts.ts";
import type { SlidePart } from "./writer/slidePart.ts";

/** The bars of "column" lie. */
const TYPES: Readonly<Record<SlideChartType, ChartSettings["type"]>> = {
  bar: "bar",
  column: "bar",
  line: "line",
  area: "area",
  pie: "pie",
  ring: "doughnut",
  radar: "radar",
  scatter: "scatter",
};

export function exportChartElement(
  slide: SlidePart,
  chart: SlideChartElement,
  context: PptxExportContext,
): void {
  const { chartType, options = {}, chartTitle, fill, outline, textColor, gridColor } = chart;
  // Round charts show one series, label shares instead of values and aren't stacked.
  const isRound = chartType === "pie" || chartType === "ring";
  // Says for each series whether it is drawn as a line over the others.
  const series = chartSeries(chart).map((each, at) => ({ ...each, isLine: isLineOver(chart, at) }));
  // The writer takes colours without "#", hence the slice. An unknown type is written as bars, and
  // "column" differs from "bar" only in its direction.
  slide.addChart(
    {
      type: TYPES[chartType] ?? "bar",
      series,
      colors: buildChartPalette(chart.themeColors).map((color) => color.slice(1).toUpperCase()),
      legend: showsLegend(chart) ? (options.legendPosition ?? "b") : undefined,
      title: chartTitle || undefined,
      showValues: !isRound && showsValues(chart),
      showPercent: isRound && showsValues(chart),
      barDirection: chartType === "column" ? "bar" : "col",
      barGrouping: options.stack && !isRound ? "stacked" : "clustered",
      isSmooth: options.lineSmooth === true,
      hasLineAxis: options.hasLineAxis === true,
      radarStyle: options.radarFilled ? "filled" : "marker",
      fill: fill && fill !== "transparent" ? toPptxColor(fill) : undefined,
      outline: outlineOf(outline),
      fontSize: chart.fontSize,
      textColor: textColor && toPptxColor(textColor),
      gridColor: gridColor && toPptxColor(gridColor),
    },
    objectSettings(chart),
  );
  finishElementExport(slide, chart, context);
}

function chartSeries({ chartType, data }: SlideChartElement): ChartSeries[] {
  const { labels, legends, series, xSeries } = data;
  // Further series are dropped. Without any, the chart gets an empty list of values.
  if (chartType === "pie" || chartType === "ring")
    return [{ name: legends[0] || "Series 1", labels, values: series[0] ?? [] }];
  // A gap in a scatter chart becomes 0, as its points are pairs; other types keep their gaps. An
  // empty legend falls back to "Series 2" for the second one.
  return series.map((values, at) => ({
    name: legends[at] || `Series ${at + 1}`,
    labels,
    values: chartType === "scatter" ? values.map((value) => value ?? 0) : values,
    ...(chartType === "scatter" && {
      xValues: values.map((_, place) => acrossOf(xSeries?.[at], labels, place)),
    }),
  }));
}

/** Where a point of a scatter chart lies across. */
function acrossOf(own: readonly unknown[] | undefined, labels: readonly string[], place: number): number {
  // The series' own number goes first, then the start of the label: "12 kg" gives 12.
  const said = own && place < own.length ? Number(own[place]) : parseFloat(labels[place] ?? "");
  // With no number to read, points are spread by their order: the third one lies at 3.
  return Number.isFinite(said) ? said : place + 1;
}
