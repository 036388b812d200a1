import type { EChartsCoreOption } from "echarts/core";
import { cssColor } from "#protocol/slides/cssColor.ts";
import {
  CHART_FONT_SIZE,
  type SlideChartElement,
  type SlideChartOptions,
  type SlideChartType,
} from "#protocol/slides/model.ts";
import { defaultThemeColors, normalizeHexColor } from "#protocol/slides/themeColors.ts";
import { fallbackFonts } from "../fonts.ts";
import { legendRoom, longestWord, widthOfWords } from "./legendRoom.ts";

export interface ChartOptionInput {
  chartType: SlideChartType;
  data: SlideChartElement["data"];
  themeColors: readonly string[];
  options?: SlideChartOptions | undefined;
  textColor?: string | undefined;
  gridColor?: string | undefined;
  chartTitle?: string | undefined;
}

/** What the charting library draws for a chart. The bars of "bar" stand, those of "column" lie. */
export function buildChartOption(input: ChartOptionInput): EChartsCoreOption {
  const { chartType, data, options = {}, textColor, gridColor, chartTitle } = input;
  const { legendPosition = "b" } = options;
  const palette = buildChartPalette(input.themeColors);
  const inColor = textColor ? { color: textColor } : {};
  const isRound = isRoundChart(chartType);
  const hasLegend = showsLegend(input);
  return {
    color: palette,
    animation: false,
    tooltip: { trigger: isRound || chartType === "scatter" ? "item" : "axis" },
    ...(chartTitle && {
      title: { text: chartTitle, left: "center", ...(textColor && { textStyle: inColor }) },
    }),
    ...(!isRound &&
      chartType !== "radar" && {
        grid: {
          top: chartTitle ? 40 : 20,
          bottom: legendPosition === "b" ? 40 : 20,
          left: legendPosition === "l" ? 80 : "auto",
          right: legendPosition === "r" ? 80 : "auto",
          containLabel: true,
        },
      }),
    ...((isRound || hasLegend) && {
      legend: {
        show: hasLegend,
        data: isRound ? data.labels : data.legends.map((_, row) => seriesName(data, row)),
        ...legendPlacement(legendPosition, Boolean(chartTitle)),
        ...(textColor && { textStyle: inColor }),
      },
    }),
    ...contentOf(input, palette, axisStyles(textColor, gridColor)),
  };
}

/** The name by which the legend finds a series. */
const seriesName = ({ legends }: SlideChartElement["data"], row: number) =>
  legends[row] || `Series ${row + 1}`;

const isRoundChart = (type: SlideChartType) => type === "pie" || type === "ring";

/** Whether a chart shows its legend. Without a word about it, names stand beside a chart that has several. */
export const showsLegend = ({
  chartType,
  data,
  options,
}: Pick<ChartOptionInput, "chartType" | "data" | "options">): boolean =>
  options?.showLegend ?? (isRoundChart(chartType) || data.legends.length > 1);

/** Parts of a whole say how large they are, unless somebody doesn't want it. */
export const showsValues = ({
  chartType,
  options,
}: Pick<ChartOptionInput, "chartType" | "options">): boolean =>
  options?.showDataLabel ?? isRoundChart(chartType);

/** The place of a legend: beside the title, where that stands at the top. */
function legendPlacement(position: "t" | "b" | "l" | "r", hasTitle: boolean) {
  if (position === "t") return { top: hasTitle ? 28 : 0, left: "center" };
  if (position === "b") return { bottom: 0, left: "center" };
  return { orient: "vertical", top: "middle", [position === "l" ? "left" : "right"]: 0 };
}

function axisStyles(textColor: string | undefined, gridColor: string | undefined) {
  const common = textColor && {
    axisLabel: { color: textColor },
    axisLine: { lineStyle: { color: gridColor ?? textColor } },
  };
  return {
    common,
    values: { ...common, ...(gridColor && { splitLine: { lineStyle: { color: gridColor } } }) },
  };
}

type AxisStyles = ReturnType<typeof axisStyles>;

function contentOf(
  { chartType, data, options = {}, textColor, gridColor }: ChartOptionInput,
  palette: readonly string[],
  axes: AxisStyles,
): EChartsCoreOption {
  const { labels, series } = data;
  const { showDataLabel = false, stack, lineSmooth = false, radarFilled } = options;
  const inColor = textColor ? { color: textColor } : {};
  const nameOf = (row: number) => seriesName(data, row);
  switch (chartType) {
    case "pie":
    case "ring":
      return {
        series: [
          {
            type: "pie",
            radius: chartType === "ring" ? ["40%", "70%"] : "70%",
            data: labels.map((name, at) => ({
              name,
              value: series[0]?.[at] ?? 0,
              ...(palette[at] && { itemStyle: { color: palette[at] } }),
            })),
            label: { show: showsValues({ chartType, options }), formatter: "{b}: {d}%", ...inColor },
          },
        ],
      };
    case "radar":
      return {
        radar: {
          indicator: labels.map((name) => ({ name })),
          ...(textColor && { axisName: inColor }),
          ...(gridColor && { splitLine: { lineStyle: { color: gridColor } } }),
        },
        series: [
          {
            type: "radar",
            data: series.map((value, row) => ({ value, name: nameOf(row) })),
            ...(radarFilled && { areaStyle: { opacity: 0.3 } }),
            ...(showDataLabel && { label: { show: true, ...inColor } }),
          },
        ],
      };
    case "scatter":
      return {
        xAxis: { type: "value", ...axes.values },
        yAxis: { type: "value", ...axes.values },
        series: series.map((row, at) => ({
          type: "scatter",
          name: nameOf(at),
          data: row.map((value, place) => [acrossOf(data, at, place), value]),
          showSymbol: true,
          symbolSize: lineSmooth ? 8 : 6,
          ...(showDataLabel && {
            label: {
              show: true,
              formatter: ({ value }: { value: readonly unknown[] }) => String(value[1] ?? ""),
              ...inColor,
            },
          }),
        })),
      };
    default: {
      const categories = { type: "category", data: labels, ...axes.common };
      const values = { type: "value", ...axes.values };
      const isLying = chartType === "column";
      const isCurve = chartType === "line" || chartType === "area";
      return {
        xAxis: isLying ? values : categories,
        yAxis: isLying ? categories : values,
        series: series.map((row, at) => ({
          type: isCurve ? "line" : "bar",
          name: nameOf(at),
          data: row,
          ...(isCurve && { smooth: lineSmooth }),
          ...(stack && { stack: "total" }),
          ...(chartType === "area" && { areaStyle: {} }),
          ...(showDataLabel && {
            label: { show: true, position: stack ? "inside" : isLying ? "right" : "top", ...inColor },
          }),
        })),
      };
    }
  }
}

/** Where a point of a scatter chart lies across: as it says, as its label says, or in its order. */
function acrossOf({ labels, xSeries }: SlideChartElement["data"], row: number, place: number): number {
  const own = xSeries?.[row];
  const said: unknown = own && place < own.length ? own[place] : labels[place];
  const number = said === "" || said === null || said === undefined ? NaN : Number(said);
  return Number.isFinite(number) ? number : place + 1;
}

/** How much larger than usual a chart is drawn, so that its words have the size that it wants. */
export const chartScale = ({ fontSize = CHART_FONT_SIZE }: SlideChartElement): number =>
  fontSize / CHART_FONT_SIZE;

/** "#" and six digits each; the standard ones where a chart has none. */
export function buildChartPalette(themeColors: readonly string[]): string[] {
  const own = themeColors.flatMap((color) => normalizeHexColor(color) ?? []);
  return own.length > 0 ? own : [...defaultThemeColors];
}

/** Whether this series of a chart runs as a line over the bars of the others. */
export const isLineOver = ({ chartType, data, options }: SlideChartElement, series: number): boolean =>
  chartType === "bar" && options?.lines?.includes(data.legends[series] ?? "") === true;

export const chartHasData = ({ data: { series } }: SlideChartElement): boolean =>
  series.some((row) => row.some((value) => Number.isFinite(value)));

const TITLE_HEIGHT = 28;
/** What a round chart takes of the shorter side. */
const ROUND_SHARE = 0.7;
/** The room above and below a radar chart, and between it and the names at its sides. */
const [NAMES_HEIGHT, NAMES_GAP] = [28, 15];
/** How high values stand around a pie, and the share of a small one that they may take. */
const [VALUES_HEIGHT, MOST_FOR_VALUES] = [14, 1 / 16];
/** How long the line is from a pie to its words. */
const LINE_LENGTH = 14;

/** How much room the legend takes; nothing where none shows. */
function roomOfLegend(element: SlideChartElement) {
  if (!showsLegend(element)) return undefined;
  const { chartType, data, width, options } = element;
  const names = isRoundChart(chartType) ? data.labels : data.legends;
  return { side: options?.legendPosition ?? "b", ...legendRoom(names, width) };
}

/** Where a round chart lies, and its radius: as large as usual, unless title, legend or words around it need the room. */
function roundPlace(element: SlideChartElement, words = { height: 0, width: 0 }) {
  const { width, height, chartTitle } = element;
  const legend = roomOfLegend(element);
  const taken = (side: string) => {
    if (legend?.side !== side) return 0;
    return side === "l" || side === "r" ? legend.width : legend.height;
  };
  const top = (chartTitle ? TITLE_HEIGHT : 0) + taken("t") + words.height;
  const bottom = height - taken("b") - words.height;
  const [left, right] = [taken("l"), taken("r")];
  const across = (width - left - right) / 2;
  const usual = (ROUND_SHARE * Math.min(width, height)) / 2;
  const reach = Math.max(usual / 2, across - words.width);
  const radius = Math.round(Math.max(8, Math.min(usual, (bottom - top) / 2, reach)));
  return {
    radius,
    /** Between the legend and the other side. */
    across,
    y: Math.max(top + radius, Math.min(height / 2, bottom - radius)),
    left,
    right,
    hasRoomForWords: reach <= across - words.width,
  };
}

export function chartElementToOption(element: SlideChartElement): EChartsCoreOption {
  const option = buildChartOption({
    ...element,
    textColor: cssColor(element.textColor),
    gridColor: cssColor(element.gridColor),
  });
  // by itself it would stand lower, on the legend and the chart
  if (option["title"]) option["title"] = { ...option["title"], top: 0, padding: 5 };
  const legend = roomOfLegend(element);
  if (legend?.side === "l" || legend?.side === "r") {
    const own = option["legend"] as { textStyle?: object };
    const textStyle = { ...own.textStyle, width: legend.wordsWidth, overflow: "break" };
    option["legend"] = { ...own, textStyle };
  }
  if (option["grid"]) option["grid"] = besideLegend(element, option["grid"] as { top: number });
  for (const name of ["xAxis", "yAxis"]) {
    const axis = option[name] as { axisLabel?: object } | undefined;
    // a low chart has room for some of its numbers
    if (axis) option[name] = { ...axis, axisLabel: { ...axis.axisLabel, hideOverlap: true } };
  }
  return { ...option, ...partsAsInOffice(element, option), textStyle: { fontFamily: fallbackFonts() } };
}

/** The room beside the legend. By itself a chart keeps as much for each legend, also for one that isn't there. */
function besideLegend(element: SlideChartElement, grid: { top: number }): object {
  const legend = roomOfLegend(element);
  if (!legend) return { ...grid, bottom: 10, left: "auto", right: "auto" };
  switch (legend.side) {
    case "t":
      return { ...grid, top: grid.top + legend.height };
    case "b":
      return { ...grid, bottom: 14 + legend.height };
    default:
      return { ...grid, [legend.side === "l" ? "left" : "right"]: Math.max(80, legend.width) };
  }
}

/** What a chart of this kind has otherwise than the library draws it by itself. */
function partsAsInOffice(element: SlideChartElement, option: EChartsCoreOption): EChartsCoreOption {
  const { chartType, options = {}, themeColors } = element;
  const series = option["series"] as { label?: object }[];
  switch (chartType) {
    case "pie":
    case "ring": {
      const words = {
        height: Math.min(VALUES_HEIGHT, element.height * MOST_FOR_VALUES),
        width: LINE_LENGTH + longestWord(["00.00%", ...element.data.labels.map((name) => `${name}:`)]),
      };
      const roomy = roundPlace(element, showsValues(element) ? words : undefined);
      // the legend says which is which
      const isWithin = !roomy.hasRoomForWords && showsLegend(element);
      const { across, y, radius, left, right } = isWithin ? roundPlace(element) : roomy;
      const looks = {
        radius: chartType === "ring" ? [(radius * 4) / 7, radius] : radius,
        center: [across, y],
        left,
        right,
        labelLine: { length: 8, length2: LINE_LENGTH - 8 },
        ...(isWithin && { minShowLabelAngle: 20 }),
      };
      // beside a pie there is little room: names go on in a second line in place of being cut off
      const label = isWithin ? { position: "inside", formatter: "{d}%" } : { overflow: "break" };
      return { series: series.map((each) => ({ ...each, ...looks, label: { ...each.label, ...label } })) };
    }
    case "radar": {
      const width = NAMES_GAP + Math.max(0, ...element.data.labels.map(widthOfWords));
      const { left, across, y, radius } = roundPlace(element, { height: NAMES_HEIGHT, width });
      const center = [left + across, y];
      return { radar: { ...(option["radar"] as object), radius, center, clockwise: true } };
    }
    case "bar": {
      if (!series.some((_, at) => isLineOver(element, at))) return {};
      const yAxisIndex = options.hasLineAxis ? 1 : 0;
      const line = { type: "line", stack: undefined, yAxisIndex, z: 3 };
      const axis = option["yAxis"] as object;
      return {
        yAxis: options.hasLineAxis ? [axis, { ...axis, splitLine: { show: false } }] : axis,
        series: series.map((each, at) => (isLineOver(element, at) ? { ...each, ...line } : each)),
      };
    }
    case "column": {
      if (options.stack) return {};
      // the lowest bar of each name is that of the first series
      const palette = buildChartPalette(themeColors);
      const color = (at: number) => ({ itemStyle: { color: palette[at % palette.length] } });
      return { series: series.map((each, at) => ({ ...each, ...color(at) })).toReversed() };
    }
    default:
      return {};
  }
}

const LOOKS = [
  "width",
  "height",
  "chartType",
  "data",
  "themeColors",
  "options",
  "chartTitle",
  "fontSize",
  "textColor",
  "gridColor",
] as const satisfies (keyof SlideChartElement)[];

/** A chart that has only been moved needs no new drawing. */
export const looksSame = (one: SlideChartElement, other: SlideChartElement): boolean =>
  LOOKS.every((field) => one[field] === other[field]);
