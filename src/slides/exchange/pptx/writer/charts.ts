/*
 * Builds the XML of a chart together with the workbook that holds its numbers. chartPart puts the
 * whole together: plotElement draws the series, linesElement those that run as lines over bars,
 * and axes the scales, and they find each other through the fixed axis numbers. Each series names
 * its cells in the sheet by formula, so the columns reckoned in seriesElement must match the ones
 * rowsOf lays out. The order of child elements is set by the format's schema and is not free to
 * change.
 */
import { CHART_FONT_SIZE } from "#protocol/slides/model.ts";
import { NAMESPACES, xml, type XmlElement } from "../xml.ts";
import { lineElement, solidFill } from "./drawing.ts";
import type { Line } from "./settings.ts";
import { columnName, SHEET, workbookOf } from "./workbook.ts";

/**
 * The same settings feed both the drawing and the workbook. Which fields count depends on the
 * type: barDirection and barGrouping, for example, have a meaning only for bars.
 */
export interface ChartSettings {
  type: "bar" | "line" | "area" | "pie" | "doughnut" | "radar" | "scatter";
  series: readonly ChartSeries[];
  /** The colours of series, or of the pieces of a pie. */
  colors: readonly string[];
  legend?: "t" | "b" | "l" | "r" | undefined;
  title?: string | undefined;
  /**
   * Also decides, along with showPercent, whether labelsElement writes a position for the labels.
   */
  showValues: boolean;
  showPercent: boolean;
  /** The direction of bars: "bar" for lying ones. */
  barDirection: "col" | "bar";
  barGrouping: "clustered" | "stacked";
  isSmooth: boolean;
  /** Whether the chart's lines lie over bars, and are measured on the other side. */
  hasLineAxis?: boolean;
  radarStyle: "marker" | "filled";
  fill?: string | undefined;
  outline?: Line | undefined;
  /** The size of letters, in points. */
  fontSize?: number | undefined;
  textColor?: string | undefined;
  gridColor?: string | undefined;
}

/**
 * The position in the series list is the identity of a series. It gives the index, the colour and
 * the column in the sheet.
 */
export interface ChartSeries {
  name: string;
  labels: readonly string[];
  values: readonly number[];
  /** The places of a scatter chart's values, in place of labels. */
  xValues?: readonly number[];
  /** Whether the series runs as a line over the bars of the others. */
  isLine?: boolean;
}

const TEXT = "54555A";
const GRID = "E0E6F1";
/** How many times as large as the other words a title is. */
const TITLE_SHARE = 1.5;
const LINE_WIDTH = 1.5;
/**
 * An axis number appears in the chart element that uses the axis, in the axis itself and as
 * c:crossAx in its partner. The four numbers must differ from each other.
 */
const [CATEGORIES, VALUES] = [111, 222];
/** The numbers of the axes for lines over bars. */
const [LINE_CATEGORIES, LINE_VALUES] = [333, 444];

/**
 * Booleans are written as 1 and 0.
 */
const value = (name: string, val: string | number | boolean) =>
  xml(name, { val: typeof val === "boolean" ? Number(val) : val });

/** The part with the chart, and the workbook with its numbers, which it names as "rId1". */
export function chartPart(chart: ChartSettings): [part: XmlElement, workbook: Uint8Array] {
  const { type, title, legend, fill, outline, fontSize = CHART_FONT_SIZE, textColor = TEXT } = chart;
  // Round charts have no axes, neither as elements nor as numbers in the chart element.
  const isRound = type === "pie" || type === "doughnut";
  // The schema wants the layout first, then the drawn charts, then the axes and last the looks of
  // the area.
  const plot = xml(
    "c:plotArea",
    {},
    xml("c:layout"),
    plotElement(chart),
    hasLines(chart) && linesElement(chart),
    !isRound && axes(chart),
    xml("c:spPr", {}, xml("a:noFill")),
  );
  // Without a title autoTitleDeleted is true, since a program may otherwise show the name of a
  // single series as the title. The relation rId1 has to lead to the workbook that is returned
  // beside this part.
  const part = xml(
    "c:chartSpace",
    {
      "xmlns:c": "http://schemas.openxmlformats.org/drawingml/2006/chart",
      "xmlns:a": NAMESPACES["xmlns:a"],
      "xmlns:r": NAMESPACES["xmlns:r"],
    },
    value("c:date1904", false),
    value("c:roundedCorners", false),
    xml(
      "c:chart",
      {},
      title ? titleElement(title, fontSize * TITLE_SHARE, textColor) : undefined,
      value("c:autoTitleDeleted", !title),
      plot,
      legend && xml("c:legend", {}, value("c:legendPos", legend), value("c:overlay", false)),
      value("c:plotVisOnly", true),
      value("c:dispBlanksAs", "gap"),
    ),
    xml("c:spPr", {}, fill ? solidFill({ color: fill }) : xml("a:noFill"), lineElement("a:ln", outline)),
    lettering("c:txPr", fontSize, textColor),
    xml("c:externalData", { "r:id": "rId1" }, value("c:autoUpdate", false)),
  );
  return [part, workbookOf(rowsOf(chart))];
}

/**
 * Sizes are written in hundredths of a point, so 10.5 becomes 1050. Rounding is needed as the
 * attribute takes whole numbers. The 0 for bold is written out, so that no bold from elsewhere
 * applies.
 */
const look = (name: string, size: number, color: string) =>
  xml(name, { sz: Math.round(size * 100), b: 0 }, solidFill({ color }));

/**
 * Settings for letters that the chart makes itself, such as those at the axes. The paragraph
 * therefore holds default properties and an end mark but no words.
 */
const lettering = (name: string, size: number, color: string) =>
  xml(
    name,
    {},
    xml("a:bodyPr"),
    xml("a:lstStyle"),
    xml("a:p", {}, xml("a:pPr", {}, look("a:defRPr", size, color)), xml("a:endParaRPr")),
  );

function titleElement(title: string, size: number, color: string): XmlElement {
  // The title has words of its own, so its look stands twice: here on the run and below as the
  // default of the paragraph.
  const words = xml("a:r", {}, look("a:rPr", size, color), xml("a:t", {}, title));
  const text = xml(
    "c:rich",
    {},
    xml("a:bodyPr"),
    xml("a:lstStyle"),
    xml("a:p", {}, xml("a:pPr", {}, look("a:defRPr", size, color)), words),
  );
  return xml("c:title", {}, xml("c:tx", {}, text), value("c:overlay", false));
}

// ---- What is drawn

const hasLines = ({ series }: ChartSettings) => series.some(({ isLine }) => isLine);

/** The lines of a chart that lie over its bars. */
function linesElement(chart: ChartSettings): XmlElement {
  // With the type changed, seriesElement and labelsElement treat these series as those of a line
  // chart, with markers, smoothing and labels on top.
  const asLines = { ...chart, type: "line" } as const;
  // The second pair may be named only if axes also draws it, which it does under the same
  // hasLineAxis. Otherwise the lines share the scales of the bars.
  const [across, up] = chart.hasLineAxis ? [LINE_CATEGORIES, LINE_VALUES] : [CATEGORIES, VALUES];
  return xml(
    "c:lineChart",
    {},
    value("c:grouping", "standard"),
    value("c:varyColors", false),
    chart.series.flatMap((each, at) => (each.isLine ? seriesElement(asLines, each, at) : [])),
    labelsElement(asLines),
    value("c:marker", true),
    value("c:axId", across),
    value("c:axId", up),
  );
}

/**
 * Draws the series that are not lines over bars. The children of each case follow the schema:
 * grouping and colours, then series, labels and the settings of that chart type, with the axis
 * numbers last.
 */
function plotElement(chart: ChartSettings): XmlElement {
  const { type, barGrouping, isSmooth } = chart;
  // Only for the number of bars in a group.
  const series = chart.series.filter(({ isLine }) => !isLine);
  // The full list is walked so that each series keeps its place in it. If the lines were filtered
  // out first, the colours and columns of the series behind them would shift.
  const drawn = chart.series.flatMap((each, at) => (each.isLine ? [] : seriesElement(chart, each, at)));
  const labels = labelsElement(chart);
  const onAxes = [value("c:axId", CATEGORIES), value("c:axId", VALUES)];
  const oneColor = value("c:varyColors", false);
  switch (type) {
    // Stacked bars overlap fully and count as one bar in width. Others stand apart by 30 percent
    // of a bar, the same share that gapWidth reckons with.
    case "bar":
      return xml(
        "c:barChart",
        {},
        value("c:barDir", chart.barDirection),
        value("c:grouping", barGrouping),
        oneColor,
        drawn,
        labels,
        value("c:gapWidth", gapWidth(barGrouping === "stacked" ? 1 : series.length)),
        value("c:overlap", barGrouping === "stacked" ? 100 : -30),
        onAxes,
      );
    case "line":
      return xml(
        "c:lineChart",
        {},
        value("c:grouping", "standard"),
        oneColor,
        drawn,
        labels,
        value("c:marker", true),
        onAxes,
      );
    case "area":
      return xml("c:areaChart", {}, value("c:grouping", "standard"), oneColor, drawn, labels, onAxes);
    case "radar":
      return xml("c:radarChart", {}, value("c:radarStyle", "marker"), oneColor, drawn, labels, onAxes);
    case "scatter":
      return xml(
        "c:scatterChart",
        {},
        value("c:scatterStyle", isSmooth ? "smoothMarker" : "lineMarker"),
        oneColor,
        drawn,
        labels,
        onAxes,
      );
    // Pie and doughnut. Colours vary within the series here, as each piece has its own. The first
    // piece starts at the top.
    default:
      return xml(
        type === "pie" ? "c:pieChart" : "c:doughnutChart",
        {},
        value("c:varyColors", true),
        drawn,
        labels,
        value("c:firstSliceAng", 0),
        type === "doughnut" && value("c:holeSize", 57),
      );
  }
}

/** Between groups of bars, for one bar's width: as much room as on the page. */
function gapWidth(bars: number): number {
  // The share of a group's room that stays free: 31 percent for one bar, 23 for three, and no less
  // than 15, which is reached at five.
  const free = Math.max(35 - 4 * bars, 15) / 100;
  // A group is as wide as its bars and the 0.3 wide spaces between them. Solving gap / (gap +
  // group) = free for the gap gives this, in percent of a bar: about 45 for one bar and about 108
  // for three.
  return (100 * free * (bars + 0.3 * (bars - 1))) / (1 - free);
}

function labelsElement({ type, showValues, showPercent, barGrouping }: ChartSettings): XmlElement {
  const place = { bar: barGrouping === "stacked" ? "ctr" : "outEnd", line: "t", scatter: "t", pie: "outEnd" };
  // Types outside the table, such as area and doughnut, get no position, and neither do charts
  // that show no labels. Stacked bars take the middle, since the format has no outer end for them.
  const at = type in place && (showValues || showPercent) && place[type as keyof typeof place];
  return xml(
    "c:dLbls",
    {},
    at && value("c:dLblPos", at),
    value("c:showLegendKey", false),
    value("c:showVal", showValues),
    value("c:showCatName", false),
    value("c:showSerName", false),
    value("c:showPercent", showPercent),
    value("c:showBubbleSize", false),
  );
}

/**
 * One series with its looks, its formulas and the cached values. Columns count from 0: normally
 * column 0 holds the labels and series 1 stands in column 2, while in a scatter chart series 1 has
 * its X in column 2 and its values in column 3.
 */
function seriesElement(chart: ChartSettings, series: ChartSeries, at: number): XmlElement {
  const { type, colors, isSmooth } = chart;
  const color = colorAt(colors, at);
  const { name, labels, values, xValues } = series;
  // scatter charts have a column for each of both
  const column = xValues ? 2 * at + 1 : at + 1;
  // Row 1 holds the names, so three values fill rows 2 to 4. An empty series still names row 2, as
  // a range from 2 to 1 would run backwards.
  const cells = (from: number, count: number) =>
    `${SHEET}!$${columnName(from)}$2:$${columnName(from)}$${Math.max(2, count + 1)}`;
  const title = strings("c:tx", `${SHEET}!$${columnName(column)}$1`, [name]);
  const line = { color, width: LINE_WIDTH };
  const marker = xml(
    "c:marker",
    {},
    value("c:symbol", "circle"),
    value("c:size", 5),
    xml("c:spPr", {}, solidFill({ color: type === "scatter" ? color : "FFFFFF" }), lineElement("a:ln", line)),
  );
  const begin = [value("c:idx", at), value("c:order", at), title];
  // The presence of xValues decides here, not the type. The line that joins the points gets its
  // colour and width only if the chart is smooth.
  if (xValues)
    return xml(
      "c:ser",
      {},
      begin,
      xml("c:spPr", {}, lineElement("a:ln", isSmooth ? line : undefined)),
      marker,
      numbers("c:xVal", cells(column - 1, xValues.length), xValues),
      numbers("c:yVal", cells(column, values.length), values),
      value("c:smooth", isSmooth),
    );
  // Kept as functions so that only the looks of the type at hand are built. Types without an
  // entry, the pie and the doughnut, fall back to pieces.
  const looks: Record<string, () => (XmlElement | false)[]> = {
    // Bars below zero keep their colour instead of being inverted.
    bar: () => [xml("c:spPr", {}, solidFill({ color })), value("c:invertIfNegative", false)],
    line: () => [xml("c:spPr", {}, lineElement("a:ln", line)), marker],
    area: () => [xml("c:spPr", {}, solidFill({ color, transparency: 30 }), lineElement("a:ln", line))],
    radar: () => [
      xml(
        "c:spPr",
        {},
        chart.radarStyle === "filled" && solidFill({ color, transparency: 70 }),
        lineElement("a:ln", line),
      ),
      marker,
    ],
  };
  // One entry per label, with the colour taken by the piece's place and not by that of the series.
  const pieces = () =>
    labels.map((_, piece) =>
      xml(
        "c:dPt",
        {},
        value("c:idx", piece),
        value("c:bubble3D", false),
        xml("c:spPr", {}, solidFill({ color: colorAt(colors, piece) })),
      ),
    );
  return xml(
    "c:ser",
    {},
    begin,
    (looks[type] ?? pieces)(),
    strings("c:cat", cells(0, labels.length), labels),
    numbers("c:val", cells(column, values.length), values),
    type === "line" && value("c:smooth", isSmooth),
  );
}

/**
 * Colours start over when they run out: with three of them, place 4 gets the one at 1. An empty
 * list gives NaN as the index, and so the text colour.
 */
const colorAt = (colors: readonly string[], at: number) => colors[at % colors.length] ?? TEXT;

/**
 * The formula points into the workbook, while the cache holds the same texts, so that the chart
 * can be shown without opening it.
 */
const strings = (name: string, cells: string, texts: readonly string[]) =>
  xml(
    name,
    {},
    xml(
      "c:strRef",
      {},
      xml("c:f", {}, cells),
      xml(
        "c:strCache",
        {},
        value("c:ptCount", texts.length),
        texts.map((text, idx) => xml("c:pt", { idx }, xml("c:v", {}, text))),
      ),
    ),
  );

/**
 * Numbers that are not finite get no point but still count in ptCount. Of 1, NaN and 3, the points
 * 0 and 2 are written with a count of 3, and the hole shows as a gap because of c:dispBlanksAs.
 */
const numbers = (name: string, cells: string, values: readonly number[]) =>
  xml(
    name,
    {},
    xml(
      "c:numRef",
      {},
      xml("c:f", {}, cells),
      xml(
        "c:numCache",
        {},
        xml("c:formatCode", {}, "General"),
        value("c:ptCount", values.length),
        values.map(
          (each, idx) => Number.isFinite(each) && xml("c:pt", { idx }, xml("c:v", {}, String(each))),
        ),
      ),
    ),
  );

/**
 * Gives the axes in pairs whose members name each other. The numbers must be those that
 * plotElement and linesElement wrote.
 */
function axes(chart: ChartSettings): XmlElement[] {
  const { type, barDirection, fontSize = CHART_FONT_SIZE, textColor = TEXT, gridColor } = chart;
  const isLying = type === "bar" && barDirection === "bar";
  // Common to both kinds of axis. What differs by kind comes in as rest and has to stand last.
  // Only the axis numbered CATEGORIES is drawn as a line.
  const axis = (
    name: string,
    id: number,
    crossing: number,
    place: string,
    isGridded: boolean,
    rest: XmlElement[],
    { isHidden = false, crosses = "autoZero" } = {},
  ) =>
    xml(
      name,
      {},
      value("c:axId", id),
      xml("c:scaling", {}, value("c:orientation", "minMax")),
      value("c:delete", isHidden),
      value("c:axPos", place),
      isGridded &&
        xml(
          "c:majorGridlines",
          {},
          xml("c:spPr", {}, lineElement("a:ln", { color: gridColor ?? GRID, width: 0.75 })),
        ),
      xml("c:numFmt", { formatCode: "General", sourceLinked: 1 }),
      value("c:majorTickMark", "none"),
      value("c:minorTickMark", "none"),
      value("c:tickLblPos", crosses === "max" ? "high" : "low"),
      xml(
        "c:spPr",
        {},
        lineElement("a:ln", id === CATEGORIES ? { color: gridColor ?? textColor, width: 0.75 } : undefined),
      ),
      lettering("c:txPr", fontSize, textColor),
      value("c:crossAx", crossing),
      value("c:crosses", crosses),
      rest,
    );
  // Bars need half a place of room at both ends, or the outer ones would be cut by the edge. With
  // midCat the drawing starts right on the axis. Line charts get "between" below as well.
  const between = [value("c:crossBetween", type === "bar" ? "between" : "midCat")];
  // Lying bars swap the sides: names go to the left and values to the bottom.
  const [first, second] = isLying ? ["l", "b"] : ["b", "l"];
  const names = [
    value("c:auto", true),
    value("c:lblAlgn", "ctr"),
    value("c:lblOffset", 100),
    value("c:noMultiLvlLbl", false),
  ];
  // The values of the lines stand on the right, as their axis crosses at the far end of the names.
  // The second axis of names is hidden, but it must exist because each axis needs a partner to
  // cross.
  const ofLines =
    hasLines(chart) && chart.hasLineAxis
      ? [
          axis("c:valAx", LINE_VALUES, LINE_CATEGORIES, "r", false, between, { crosses: "max" }),
          axis("c:catAx", LINE_CATEGORIES, LINE_VALUES, "b", false, names, { isHidden: true }),
        ]
      : [];
  // A scatter chart has numbers in both directions, so its lower axis is a value axis too, under
  // the number used elsewhere for names. Grid lines across the first axis are drawn only for
  // scatter and radar.
  return [
    type === "scatter"
      ? axis("c:valAx", CATEGORIES, VALUES, "b", true, between)
      : axis("c:catAx", CATEGORIES, VALUES, first!, type === "radar", names),
    axis(
      "c:valAx",
      VALUES,
      CATEGORIES,
      second!,
      true,
      type === "line" ? [value("c:crossBetween", "between")] : between,
    ),
    ...ofLines,
  ];
}

/** The data as they stand in the sheet: names above, numbers below. */
function rowsOf({ series }: ChartSettings): (string | number | undefined)[][] {
  // The longest list sets the number of rows, and shorter ones leave cells undefined. The 0 keeps
  // the length valid when there are no series.
  const length = Math.max(0, ...series.map(({ labels, values }) => Math.max(labels.length, values.length)));
  const places = Array.from({ length }, (_, at) => at);
  // The first series decides the layout for all, whereas seriesElement looks at each one. The
  // series of a chart must therefore be alike in having xValues or not, or formulas would point at
  // wrong columns.
  if (series[0]?.xValues)
    return [
      series.flatMap(({ name }) => ["X", name]),
      ...places.map((at) => series.flatMap(({ xValues, values }) => [xValues?.[at], values[at]])),
    ];
  // Labels are taken from the first series only, as the sheet has one column for them. The empty
  // corner cell keeps the names above their numbers.
  return [
    ["", ...series.map(({ name }) => name)],
    ...places.map((at) => [series[0]?.labels[at], ...series.map(({ values }) => values[at])]),
  ];
}
