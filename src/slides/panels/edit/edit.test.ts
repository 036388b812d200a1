/*
 * Checks the pure functions behind the edit panels: fitting chart data and keeping what a kind
 * hides, reading sheets, and handling colours, bent lines and the words in shapes. Each test
 * passes plain objects or strings in and compares what comes back, without rendering anything.
 * Several chart tests run a round trip, since losing data on the way there and back is what they
 * guard against.
 */
import { expect, it } from "vitest";
import type {
  SlideChartData,
  SlideChartElement,
  SlideChartType,
  SlideLineElement,
} from "#protocol/slides/model.ts";
import { updatedElement } from "#protocol/slides/normalize.ts";
import { asChartType } from "#protocol/slides/records/charts.ts";
import { normalizeChartData, withChartData } from "./chartData.ts";
import { dataOf, gridOf, pairedDataOf, pairedGridOf, pasteInto, withoutSeries } from "./chartGrid.ts";
import { opacityOf, toHexColor, withOpacity } from "./colors.ts";
import { stripInlineStyles } from "./inlineStyles.ts";
import { setLineRouting } from "./lineRouting.ts";
import { lineOf, withLine } from "./shapeLine.ts";
import { usedColors } from "../../text/toolbar/usedColors.ts";

// Each row gives a kind, the data it starts from and the part of the result that matters. They
// cover missing values filled with 0, a second name dropped for a pie, labels and names made up,
// values beyond the labels cut off, and a scatter label that is no number replaced by its
// position.
it.each<[SlideChartType, Partial<SlideChartData>, Partial<SlideChartData>]>([
  [
    "pie",
    { labels: ["A", "B", "C"], series: [[5]], legends: ["L", "M"] },
    { series: [[5, 0, 0]], legends: ["L"] },
  ],
  ["pie", { series: [[1, 2]] }, { labels: ["defaultCategory 1", "defaultCategory 2"] }],
  ["bar", { labels: ["Q1", "Q2"], series: [[1, 2, 3]] }, { series: [[1, 2]], legends: ["defaultSeries 1"] }],
  ["line", { labels: ["1"], series: [[1], [2]], legends: ["a", "b", "c"] }, { legends: ["a", "b"] }],
  ["area", { labels: ["a", "b"] }, { series: [[0, 0]] }],
  [
    "scatter",
    { labels: ["1", "x", "3"], series: [[4, 5, 6]] },
    { labels: ["1", "2", "3"], xSeries: [[1, 2, 3]] },
  ],
])("gives a %s chart what it needs", (type, data, expected) => {
  const whole = { labels: [], legends: [], series: [], ...data };
  // The naming function is replaced, so the expected names don't depend on translations;
  // `toMatchObject` ignores whatever a row doesn't mention.
  expect(normalizeChartData(type, whole, (kind, index) => `${kind} ${index}`)).toMatchObject(expected);
});

it("shows a chart as one kind after another, and loses neither numbers nor names", () => {
  const data = {
    labels: ["Jan", "Feb", "Mar"],
    legends: ["North", "South"],
    series: [
      [1, 2, 3],
      [4, 5, 6],
    ],
  };
  let chart = { type: "chart", chartType: "bar", data } as unknown as SlideChartElement;
  // Applies the change to `chart` itself, so each call goes on from the kind shown before, and the
  // order of the calls matters.
  const show = (type: SlideChartType) => (chart = updatedElement(chart, asChartType(chart, type))).data;
  expect(show("pie")).toEqual({ labels: data.labels, legends: ["North"], series: [[1, 2, 3]] });
  // A scatter chart measures along numbers, so the months turn into positions here; the next step
  // shows that their names were kept.
  expect(show("scatter").labels).toEqual(["1", "2", "3"]);
  expect(show("bar")).toEqual(data);
  // A bar chart shows all of the data again, so no fuller copy may remain.
  expect(chart).not.toHaveProperty("allData");

  show("ring");
  const fewer = { labels: ["Jan", "March"], legends: ["All"], series: [[10, 30]] };
  // Feb goes first. The number of labels changes, so the hidden South values are matched by name
  // and [4, 5, 6] becomes [4, 6].
  chart = updatedElement(chart, withChartData(chart, { ...fewer, labels: ["Jan", "Mar"] }));
  // Then Mar is renamed. The number stays at two, so values match by position and South keeps its
  // 6. In one step, March would not have been found among the old labels and South would have got
  // 0.
  chart = updatedElement(chart, withChartData(chart, fewer));
  expect(show("line")).toEqual({
    labels: ["Jan", "March"],
    legends: ["All", "South"],
    series: [
      [10, 30],
      [4, 6],
    ],
  });
});

it("reads and keeps what shows through a colour", () => {
  expect(toHexColor("#ABC")).toBe("#aabbcc");
  expect(toHexColor("url(x)")).toBe("#000000");
  const half = withOpacity("rgb(255, 0, 16)", 0.5);
  // The opacity is left out of the six digits and read separately; a colour that names none counts
  // as fully opaque, 1.
  expect([toHexColor(half), opacityOf(half), opacityOf("#123456")]).toEqual(["#ff0010", 0.5, 1]);
});

it("bends a line where it has been bent before", () => {
  const line = { start: [0, 0], end: [300, 0] } as unknown as SlideLineElement;
  const curved = setLineRouting(line, "curve");
  // A straight line gets its bend halfway along, at 150 of 300, and 60 away from it; the other
  // ways of bending are cleared.
  expect(curved).toEqual({ broken: undefined, broken2: undefined, cubic: undefined, curve: [150, -60] });
  expect(setLineRouting({ ...line, curve: [9, 9] }, "curve").curve).toEqual([9, 9]);
});

/**
 * Series A is measured at the labels and B at places of its own, which is what calls for the
 * paired sheet.
 */
const SCATTER = {
  labels: ["1", "2"],
  legends: ["A", "B"],
  series: [
    [1, 2],
    [3, 4],
  ],
  xSeries: [
    [1, 2],
    [1.5, 2.5],
  ],
};

it("takes what was copied from a spreadsheet, and keeps where points were measured", () => {
  // Pasting starts at the second point and adds a third row. Label 1 is untouched, so B keeps its
  // place 1.5, while the new labels 5 and 7 become places for both series. Nothing was pasted for
  // B, so it keeps 4 and gets 0 in the new row.
  const grid = pasteInto(gridOf(SCATTER), 2, 0, "5\t6\r\n7\t8\r\n");
  expect(dataOf("scatter", grid, SCATTER)).toEqual({
    labels: ["1", "5", "7"],
    legends: ["A", "B"],
    series: [
      [1, 6, 8],
      [3, 4, 0],
    ],
    xSeries: [
      [1, 5, 7],
      [1.5, 5, 7],
    ],
  });
});

it("offers the colours of a deck again, the most frequent ones first", () => {
  const words = (color: string) => ({ type: "text", content: `<p style="color: ${color}">a</p>` });
  const elements = [words("rgb(1, 2, 3)"), words("#FFaa00"), { type: "shape", fill: "#ffaa00" }];
  const pages = [
    { id: "a", elements },
    { id: "b", elements: [], background: { color: "#112233" } },
  ];
  // #ffaa00 occurs twice, as upper and lower case count as the same colour. The limit of 2 then
  // leaves out the background.
  expect(usedColors(pages as never, 2)).toEqual(["#ffaa00", "#010203"]);
});

it("takes one look from words and leaves the others", () => {
  const rule = { quickPattern: /font-size/, styleProps: ["font-size"], attrs: ["size"] };
  const html = '<p style="font-size: 9pt">a<span style="color: #ff0000; font-size: 18pt">b</span></p>';
  // A style left without any property goes altogether; the colour beside the removed size stays.
  expect(stripInlineStyles(html, rule)).toBe('<p>a<span style="color: #ff0000">b</span></p>');
  expect(stripInlineStyles("<p>a<br></p>", rule)).toBe("<p>a<br></p>");
});

// The rows show where new words land: at a border between two looks they join the one before it,
// and a replacement across looks takes the first one, leaving the other tag empty. Plain words are
// escaped, and no words give an empty string.
it.each([
  ["<p>ab<strong>cd</strong></p>", "abXcd", "<p>abX<strong>cd</strong></p>"],
  ["<p>ab<strong>cd</strong></p>", "abcXd", "<p>ab<strong>cXd</strong></p>"],
  ["<p>ab<strong>cd</strong>ef</p>", "aZf", "<p>aZ<strong></strong>f</p>"],
  ["<p>aa</p>", "aaa", "<p>aaa</p>"],
  ["", "a < b", "<p>a &lt; b</p>"],
  ["<p>ab</p>", "", ""],
])("writes into %s the words %s", (html, words, expected) => {
  expect(withLine(html, words)).toBe(expected);
});

// Undefined means that the content has more structure than one line, such as two paragraphs or a
// list; an empty string is still a line.
it("leaves to the page what a single line can't show", () => {
  expect(["<p>a &amp; b</p>", "", "<p>a</p><p>b</p>", "<ul><li>a</li></ul>"].map(lineOf)).toEqual([
    "a & b",
    "",
    undefined,
    undefined,
  ]);
});

it("shows where each series of a scatter chart is measured", () => {
  const grid = pairedGridOf(SCATTER);
  expect(grid[1]).toEqual(["1", "1", "1.5", "3"]);
  expect(pairedDataOf(grid)).toEqual(SCATTER);
  // Removing column 1 takes the places in column 0 with it, so B's places move to the front and
  // become the labels.
  expect(pairedDataOf(withoutSeries(grid, 1, true))).toMatchObject({
    legends: ["B"],
    labels: ["1.5", "2.5"],
  });
});
