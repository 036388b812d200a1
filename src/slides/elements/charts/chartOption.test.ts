/*
 * Checks the options that charts hand to the library, and the bar heights of thumbnails. The first
 * tests reach `buildChartOption` through the helper `chart`; later ones pass elements to
 * `chartElementToOption`, which adds places, legend room and series order. Where they compare with
 * `toMatchObject`, fields that aren't named are free but arrays must have the same length, so an
 * empty object stands for an entry that merely has to exist.
 */
import { expect, it } from "vitest";
import type { SlideChartElement, SlideChartType } from "#protocol/slides/model.ts";
import { buildChartOption, chartElementToOption, type ChartOptionInput } from "./chartOption.ts";
import { barHeights } from "./chartThumbnail.tsx";

/**
 * `more` replaces whole fields: a `data` given there isn't merged with the one here.
 */
const chart = (chartType: SlideChartType, more: Partial<ChartOptionInput> = {}) =>
  buildChartOption({
    chartType,
    data: {
      labels: ["A", "x"],
      legends: ["S1", "S2"],
      series: [
        [1, 2],
        [3, 4],
      ],
    },
    themeColors: [],
    ...more,
  });

// The labels "A" and "x" aren't numbers, so the first scatter chart counts its points 1, 2. In the
// last case `NaN` stands among the chart's own places, so that point gets its order, 1, and not
// its label, 7.
it.each<[string, ReturnType<typeof chart>, object]>([
  [
    "shows all of a pie by its names and shares",
    chart("pie"),
    {
      legend: { show: true, data: ["A", "x"] },
      series: [{ radius: "70%", label: { show: true, formatter: "{b}: {d}%" } }],
    },
  ],
  ["leaves the middle of a ring free", chart("ring"), { series: [{ radius: ["40%", "70%"] }] }],
  ["lays the bars of columns", chart("column"), { xAxis: { type: "value" }, yAxis: { data: ["A", "x"] } }],
  ["names the series when there are several", chart("bar"), { legend: { show: true, data: ["S1", "S2"] } }],
  [
    "puts the values of stacked bars inside",
    chart("bar", { options: { stack: true, showDataLabel: true } }),
    { series: [{ stack: "total", label: { position: "inside" } }, {}] },
  ],
  [
    "finds the places of a scatter chart by its labels, else by their order",
    chart("scatter"),
    {
      series: [
        {
          data: [
            [1, 1],
            [2, 2],
          ],
        },
        {},
      ],
    },
  ],
  [
    "takes the places that a scatter chart has of its own",
    chart("scatter", { data: { labels: ["7", "8"], legends: [], series: [[1, 2]], xSeries: [[NaN, 5]] } }),
    {
      series: [
        {
          data: [
            [1, 1],
            [5, 2],
          ],
        },
      ],
    },
  ],
])("%s", (_what, option, expected) => expect(option).toMatchObject(expected));

it("names no single series", () => {
  const data = { labels: ["A"], legends: ["S1"], series: [[1]] };
  expect(chart("bar", { data })).not.toHaveProperty("legend");
});

// The heights fit 70 × value / largest, with the largest taken as at least 1 and no height below
// 8: 0.2 gives 14. Of eight values six are drawn, yet the eighth still sets the scale: 1 gives 70
// / 8, rounded to 9.
it.each([
  [
    [0.2, 0.5],
    [14, 35],
  ],
  [
    [1, 2, 3, 4, 5, 6, 7, 8],
    [9, 18, 26, 35, 44, 53],
  ],
  [
    [-3, -1],
    [8, 8],
  ],
  [[], []],
])("draws %j as a few bars", (values, heights) => {
  expect(barHeights({ data: { series: [values] } } as unknown as SlideChartElement)).toEqual(heights);
});

// The series are turned round, but each colour is picked by the stored order, which the legend
// keeps too.
it("draws lying bars from below, each in the colour of its series", () => {
  const data = { labels: ["A"], legends: ["S1", "S2"], series: [[1], [2]] };
  const element = { chartType: "column", data, themeColors: ["#ff0000", "#0000ff"] };
  expect(chartElementToOption(element as unknown as SlideChartElement)).toMatchObject({
    legend: { data: ["S1", "S2"] },
    series: [
      { name: "S2", itemStyle: { color: "#0000ff" } },
      { name: "S1", itemStyle: { color: "#ff0000" } },
    ],
  });
});

it.each([
  ["a title above and a legend below", {}, { center: [150, 61.5], radius: 26 }],
  ["both above", { options: { legendPosition: "t" } }, { center: [150, 87.5], radius: 26 }],
  [
    "a legend beside",
    { options: { legendPosition: "l" } },
    { left: 46.6, center: [126.7, 74.5], radius: 39 },
  ],
])("leaves room for %s a round chart", (_what, more, place) => {
  const data = { labels: ["A", "B"], legends: ["S1"], series: [[1, 2]] };
  const looks = { chartTitle: "Sales", themeColors: [], width: 300, height: 120 };
  const element = { chartType: "pie", data, ...looks, ...more };
  expect(chartElementToOption(element as unknown as SlideChartElement)).toMatchObject({ series: [place] });
});

// `bottom` is 14 plus the legend's height, which grows by 24 with each further row as the chart
// narrows: 26, 50, 74.
it("leaves room for all rows of a legend", () => {
  const legends = ["Northern region", "Southern region", "Elsewhere"];
  const data = { labels: ["A"], legends, series: [[1], [2], [3]] };
  const bottomAt = (width: number) => {
    const element = { chartType: "bar", data, themeColors: [], width, height: 300 };
    return chartElementToOption(element as unknown as SlideChartElement)["grid"];
  };
  expect([600, 300, 160].map(bottomAt)).toMatchObject([{ bottom: 40 }, { bottom: 64 }, { bottom: 88 }]);
});

// `stack` has to be cleared on the line, or its values would be added on top of the bars.
it("draws lines over bars, on the other side where they have an axis of their own", () => {
  const data = { labels: ["A"], legends: ["Sold", "Growth"], series: [[1], [2]] };
  const options = { stack: true, lines: ["Growth"], hasLineAxis: true };
  const element = { chartType: "bar", data, themeColors: [], options };
  expect(chartElementToOption(element as unknown as SlideChartElement)).toMatchObject({
    yAxis: [{}, {}],
    series: [
      { type: "bar", stack: "total" },
      { type: "line", stack: undefined, yAxisIndex: 1 },
    ],
  });
});
