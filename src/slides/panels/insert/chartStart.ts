/*
 * Builds the title, data and options of a new chart from translated words and fixed figures. Pie
 * and ring share a case, radar and scatter have their own, and the last return serves the rest.
 * The lists have to match: legends holds a name for each row of series, and each row a value for
 * each label.
 */
import type { SlideChartElement, SlideChartType } from "#protocol/slides/model.ts";
import type { TextKey } from "#src/locales/textKey.ts";

type ChartWord =
  | `${"pie" | "ring" | "line" | "area" | "compare" | "radar" | "scatter"}Title`
  | `labels.${"a" | "b" | "c" | "d"}`
  | `dimension${1 | 2 | 3 | 4 | 5}`
  | `series${1 | 2}`
  | `sample${"A" | "B"}`
  | "legendShare";
type ChartStart = Pick<SlideChartElement, "chartTitle" | "data" | "options">;

/** The data with which a new chart begins, so that people see what it shows before they write their own figures. */
export function chartStartingData(type: SlideChartType, translate: (key: TextKey) => string): ChartStart {
  const say = (...names: ChartWord[]) =>
    names.map((name) => translate(`kivslide:insert.chart.default.${name}`));
  const title = (name: ChartWord) => translate(`kivslide:insert.chart.default.${name}`);
  const options = { showLegend: true, legendPosition: "b", showDataLabel: false } as const;
  // A single series whose four shares add up to 100. These two kinds alone begin with data labels
  // switched on.
  if (type === "pie" || type === "ring")
    return {
      chartTitle: title(`${type}Title`),
      data: {
        labels: say("labels.a", "labels.b", "labels.c", "labels.d"),
        legends: say("legendShare"),
        series: [[35, 25, 20, 20]],
      },
      options: { ...options, showDataLabel: true },
    };
  if (type === "radar")
    return {
      chartTitle: title("radarTitle"),
      data: {
        labels: say("dimension1", "dimension2", "dimension3", "dimension4", "dimension5"),
        legends: say("series1", "series2"),
        series: [
          [80, 60, 75, 90, 70],
          [65, 82, 58, 78, 88],
        ],
      },
      options,
    };
  // The rows of xSeries run beside those of series, value by value: the second sample begins with
  // 1.5 and 8.
  if (type === "scatter")
    return {
      chartTitle: title("scatterTitle"),
      data: {
        labels: ["1", "2", "3", "4", "5", "6"],
        legends: say("sampleA", "sampleB"),
        series: [
          [12, 20, 18, 30, 26, 34],
          [8, 15, 22, 24, 28, 40],
        ],
        xSeries: [
          [1, 2, 3, 4, 5, 6],
          [1.5, 2.5, 3.5, 4.5, 5.5, 6.5],
        ],
      },
      options,
    };
  // Line and area have titles of their own and get lineSmooth; other types are shown as a
  // comparison. For those the condition is false, and spreading false adds no key.
  return {
    chartTitle: title(type === "line" || type === "area" ? `${type}Title` : "compareTitle"),
    data: {
      labels: ["Q1", "Q2", "Q3", "Q4"],
      legends: say("series1", "series2"),
      series: [
        [120, 132, 101, 134],
        [220, 182, 191, 234],
      ],
    },
    options: { ...options, stack: false, ...((type === "line" || type === "area") && { lineSmooth: false }) },
  };
}
