/*
 * Draws a chart as a few plain bars with the element's own fill, outline and theme colours, using
 * no chart library. The heights come from the first series alone, and where that holds no finite
 * value the word "chart" stands in the box.
 */
import { cssColor } from "#protocol/slides/cssColor.ts";
import type { SlideChartElement } from "#protocol/slides/model.ts";
import { outlineBorder } from "../strokes.ts";

const MOST_BARS = 6;
const ACCENT = "#5b9bd5";

/** A few bars in place of the chart. */
export function ChartThumbnail({ element }: { element: SlideChartElement }) {
  const { fill, outline, themeColors } = element;
  const heights = barHeights(element);
  return (
    <div
      style={{
        boxSizing: "border-box",
        width: "100%",
        height: "100%",
        display: "flex",
        alignItems: "flex-end",
        gap: 2,
        padding: "6px 6px 4px",
        background: cssColor(fill) ?? "#f3f1ed",
        border: outline ? outlineBorder(outline) : "1px solid #dddad4",
        borderRadius: 4,
      }}
    >
      {heights.map((height, at) => (
        <div
          key={at}
          style={{
            flex: 1,
            minWidth: 2,
            height: `${height}%`,
            borderRadius: 2,
            background: cssColor(themeColors[at]) ?? ACCENT,
          }}
        />
      ))}
      {heights.length === 0 && <span style={{ margin: "auto", fontSize: 11 }}>chart</span>}
    </div>
  );
}

/** The heights of the first values, in per cent of the box. */
export function barHeights({ data: { series } }: SlideChartElement): number[] {
  const values = (series[0] ?? []).filter(Number.isFinite);
  // The largest is sought among all values, not only the six shown. Starting at 1 keeps the
  // divisor above zero when every value is zero or negative.
  const largest = values.reduce((most, value) => Math.max(most, value), 1);
  // With 10 and 40 the bars get 18 and 70 per cent; zero and negative values still get 8.
  return values.slice(0, MOST_BARS).map((value) => Math.max(8, Math.round((value / largest) * 70)));
}
