import { CHART_FONT_SIZE, type SlideChartOptions, type SlideChartType } from "#protocol/slides/model.ts";
import { normalizeHexColor } from "#protocol/slides/themeColors.ts";
import { colorIn, plainKey, themeKeyOf } from "./colors.ts";
import { readOutline } from "./fills.ts";
import { boxFields, type Frame } from "./frames.ts";
import type { Part } from "./parts.ts";
import type { Fields } from "./shapes.ts";
import type { Surroundings } from "./surroundings.ts";
import { child, children, isOn, numberOf, textOf, within, wordsIn, type XmlNode } from "./xml.ts";

const TYPES: Readonly<Record<string, SlideChartType>> = {
  barChart: "bar",
  bar3DChart: "bar",
  lineChart: "line",
  line3DChart: "line",
  stockChart: "line",
  areaChart: "area",
  area3DChart: "area",
  pieChart: "pie",
  pie3DChart: "pie",
  ofPieChart: "pie",
  doughnutChart: "ring",
  radarChart: "radar",
  scatterChart: "scatter",
  bubbleChart: "scatter",
};
/** Charts that look otherwise here. */
const CHANGED = ["stockChart", "ofPieChart", "bubbleChart"];

const isLyingIn = (plot: XmlNode) => textOf(child(plot, "barDir"), "val") === "bar";

const isOnAxesOf = (plot: XmlNode, other: XmlNode): boolean => {
  const axes = (each: XmlNode) => children(each, "axId").map((id) => textOf(id, "val"));
  return axes(other).every((id) => axes(plot).includes(id));
};

/** Whether a chart has one value for each name, in a row. */
const isAlongNames = ({ name }: XmlNode) => ["bar", "line", "area"].includes(TYPES[name]!);

const seriesOf = (plots: readonly XmlNode[]): XmlNode[] => plots.flatMap((plot) => children(plot, "ser"));

interface Plots {
  /** The kind as which the chart is drawn. */
  main: XmlNode;
  /** The lines over the chart's bars. */
  lines: XmlNode[];
  /** Drawn in other ways above the same names, the lines among them: no numbers are lost. */
  others: XmlNode[];
  /** Whether some of the plots look otherwise here, or are missing. */
  isMixed: boolean;
}

function plotsOf(chart: XmlNode | undefined): Plots | undefined {
  const all = (child(chart, "plotArea")?.children ?? []).filter(({ name }) => name.endsWith("Chart"));
  const known = all.filter(({ name }) => Object.hasOwn(TYPES, name));
  const bars = known.find((each) => TYPES[each.name] === "bar" && !isLyingIn(each));
  const main = bars ?? known[0];
  if (!main) return undefined;
  const lines = bars ? known.filter(({ name }) => name === "lineChart") : [];
  const others = isAlongNames(main) ? known.filter((each) => each !== main && isAlongNames(each)) : [];
  return { main, lines, others, isMixed: all.some((each) => each !== main && !lines.includes(each)) };
}

/** Reads a chart with the values that the file has stored; undefined for kinds that we don't have. */
export function readChart(part: Part, frame: Frame, around: Surroundings): Fields | undefined {
  const chart = child(part.xml, "chart");
  const plots = plotsOf(chart);
  if (!plots) return undefined;
  const { main, lines, others, isMixed } = plots;
  const isInPercent = textOf(child(main, "grouping"), "val") === "percentStacked";
  if (isMixed || isInPercent || CHANGED.includes(main.name)) around.warn("charts");

  const chartType = isLyingIn(main) ? "column" : TYPES[main.name]!;
  const series = seriesOf([main, ...others]);
  const nameOf = (each: XmlNode) => textsIn(child(each, "tx"))[0] ?? `${series.indexOf(each) + 1}`;
  const { labels, ...values } = valuesOf(series, chartType, chart);
  const isRound = chartType === "pie" || chartType === "ring";
  const title = titleOf(chart, series);
  return {
    type: "chart",
    ...boxFields(frame),
    chartType,
    data: { labels, legends: series.map(nameOf), ...values },
    ...colorsOf(
      isRound ? sliceColors(series[0], labels.length) : series.map((each) => colorNode(each)),
      around,
      seriesOf([main]).length,
    ),
    options: {
      ...optionsOf(main, chart),
      ...(others.length > lines.length && { stack: false }),
      ...(lines.length > 0 && {
        lines: seriesOf(lines).map(nameOf),
        hasLineAxis: lines.some((each) => !isOnAxesOf(main, each)),
      }),
    },
    ...(title && { title }),
    ...looksOf(part.xml, around),
  };
}

function valuesOf(series: readonly XmlNode[], type: SlideChartType, chart: XmlNode | undefined) {
  const isScatter = type === "scatter";
  const values = series.map((each) => numbersIn(child(each, isScatter ? "yVal" : "val")));
  const count = Math.max(0, ...values.map(({ length }) => length));
  const names = textsIn(child(series[0], "cat"));
  // lying bars begin at the bottom here, and in files wherever their axis says so
  const isFromTop =
    type === "column" && textOf(child(chart, "plotArea/catAx/scaling/orientation"), "val") === "maxMin";
  const inOrder = <Value>(valueAt: (at: number) => Value): Value[] => {
    const row = Array.from({ length: count }, (_, at) => valueAt(at));
    return isFromTop ? row.toReversed() : row;
  };
  return {
    labels: inOrder((at) => names[at] ?? String(at + 1)),
    series: values.map((row) => inOrder((at) => row[at] ?? 0)),
    ...(isScatter && { xSeries: series.map((each) => numbersIn(child(each, "xVal"))) }),
  };
}

/** How many values a chart has at most: more than anybody can tell apart on a page. */
const MAX_VALUES = 10_000;

function cached(node: XmlNode | undefined): { values: string[]; format: string } {
  const cache =
    within(node, "numCache")[0] ??
    within(node, "strCache")[0] ??
    within(node, "numLit")[0] ??
    within(node, "strLit")[0];
  // of several levels the innermost one names the values
  const points = children(cache ?? within(node, "lvl")[0], "pt");
  const values: string[] = [];
  for (const point of points) {
    const at = numberOf(point, "idx") ?? values.length;
    if (Number.isInteger(at) && at >= 0 && at < MAX_VALUES) values[at] = child(point, "v")?.text ?? "";
  }
  return {
    values: Array.from(values, (value) => value ?? ""),
    format: child(cache, "formatCode")?.text ?? "",
  };
}

const numbersIn = (node: XmlNode | undefined): number[] =>
  cached(node).values.map((value) => (Number.isFinite(Number(value)) ? Number(value) : 0));

const DAY_MS = 86_400_000;
/** The day from which others are counted. */
const EPOCH = Date.UTC(1899, 11, 30);

function textsIn(node: XmlNode | undefined): string[] {
  const { values, format } = cached(node);
  if (values.length === 0) return node && child(node, "v") ? [child(node, "v")!.text] : [];
  const isDate = /[yd]/i.test(format.replace(/"[^"]*"|\[[^\]]*\]/g, "")) && !/general/i.test(format);
  return isDate && values.every((value) => Number(value) > 0 && Number(value) < 2_958_466)
    ? values.map((value) => new Date(EPOCH + Number(value) * DAY_MS).toISOString().slice(0, 10))
    : values;
}

function titleOf(chart: XmlNode | undefined, series: readonly XmlNode[]): string | undefined {
  const title = child(chart, "title");
  const said = within(title, "t").map(wordsIn).join("").trim() || textsIn(child(title, "tx"))[0];
  if (said) return said;
  // a chart of one series is named by it, unless somebody has deleted the title
  const isDeleted = isOn(textOf(child(chart, "autoTitleDeleted"), "val"));
  return title && !isDeleted && series.length === 1 ? textsIn(child(series[0], "tx"))[0] : undefined;
}

const colorNode = (node: XmlNode | undefined) =>
  child(node, "spPr/solidFill") ?? child(node, "spPr/ln/solidFill") ?? child(node, "marker/spPr/solidFill");

function sliceColors(series: XmlNode | undefined, count: number) {
  const own = new Map(
    children(series, "dPt").map((each) => [numberOf(child(each, "idx"), "val"), colorNode(each)]),
  );
  return Array.from({ length: Math.min(count, 100) }, (_, at) => own.get(at));
}

/**
 * The colours of a chart's series. Those that the file leaves open are the theme's, in their order. What runs over the
 * first `own` of them must not have the colour of one: there, each single bar may have been painted instead.
 */
function colorsOf(
  nodes: readonly (XmlNode | undefined)[],
  { palette }: Surroundings,
  own = nodes.length,
): Fields {
  const colors = new Array<{ color: string; key: string }>();
  for (const [at, node] of nodes.entries()) {
    const name = `accent${(at % 6) + 1}`;
    const said = colorIn(node, palette);
    // areas let others shine through anyway
    const color = normalizeHexColor(said?.color);
    const isLost = at >= own && colors.slice(0, own).some((each) => each.color === color);
    colors.push(
      said && color && !isLost
        ? { color, key: plainKey(said) ?? "" }
        : { color: palette.get(name)!, key: themeKeyOf(name, palette) ?? "" },
    );
  }
  return { themeColors: colors.map(({ color }) => color), themeColorKeys: colors.map(({ key }) => key) };
}

/**
 * The labels of a series. What stands at each single value counts instead of what holds for all, once each has
 * something of its own.
 */
function labelsOf(series: XmlNode): XmlNode[] {
  const all = children(series, "dLbls");
  const single = all.flatMap((each) => children(each, "dLbl"));
  return single.length > 0 && single.length >= numbersIn(child(series, "val")).length ? single : all;
}

function optionsOf(plot: XmlNode, chart: XmlNode | undefined): SlideChartOptions {
  const legend = child(chart, "legend");
  const position = textOf(child(legend, "legendPos"), "val") ?? "r";
  const grouping = textOf(child(plot, "grouping"), "val") ?? "";
  const isLabelled = [plot, ...children(plot, "ser")]
    .flatMap(labelsOf)
    .some((each) =>
      ["showVal", "showPercent", "showCatName"].some((name) => isOn(textOf(child(each, name), "val"))),
    );
  return {
    showLegend: legend !== undefined,
    showDataLabel: isLabelled,
    legendPosition: position === "tr" ? "r" : (position as "r"),
    stack: /stacked$/i.test(grouping),
    lineSmooth: children(plot, "ser").some((each) => {
      const smooth = child(each, "smooth");
      return smooth !== undefined && (textOf(smooth, "val") === undefined || isOn(textOf(smooth, "val")));
    }),
    radarFilled: textOf(child(plot, "radarStyle"), "val") === "filled",
  };
}

/** The colour of lines behind the values where a chart says nothing of them. */
const USUAL_GRID = "#e0e6f1";

/** Office programs write it with each part of a chart, and others once for all. */
const WORDS = ["txPr", "chart/plotArea/catAx/txPr", "chart/plotArea/valAx/txPr", "chart/legend/txPr"];
/** The size of letters in points, where a file says nothing. */
const USUAL_SIZE = 10;

function sizeIn(space: XmlNode): number | undefined {
  const [said] = WORDS.flatMap((path) => numberOf(child(space, `${path}/p/pPr/defRPr`), "sz") ?? []);
  const size = said ? said / 100 : USUAL_SIZE;
  return size === CHART_FONT_SIZE ? undefined : size;
}

function looksOf(space: XmlNode, around: Surroundings): Fields {
  const colorAt = (path: string) => colorIn(child(space, path), around.palette)?.color;
  const gridColor = colorAt("chart/plotArea/valAx/majorGridlines/spPr/ln/solidFill");
  const looks = {
    fontSize: sizeIn(space),
    textColor: colorAt("txPr/p/pPr/defRPr/solidFill"),
    fill: colorAt("spPr/solidFill"),
    outline: readOutline(child(space, "spPr/ln"), undefined, around),
    gridColor: gridColor === USUAL_GRID ? undefined : gridColor,
  };
  return Object.fromEntries(Object.entries(looks).filter(([, look]) => look !== undefined));
}
