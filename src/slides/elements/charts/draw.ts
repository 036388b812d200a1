import { BarChart, LineChart, PieChart, RadarChart, ScatterChart } from "echarts/charts";
import {
  GridComponent,
  LegendComponent,
  RadarComponent,
  TitleComponent,
  TooltipComponent,
} from "echarts/components";
import * as echarts from "echarts/core";
import { SVGRenderer } from "echarts/renderers";
import type { SlideChartElement } from "#protocol/slides/model.ts";
import { chartElementToOption, chartScale, looksSame } from "./chartOption.ts";

echarts.use([BarChart, LineChart, PieChart, RadarChart, ScatterChart]);
echarts.use([GridComponent, LegendComponent, RadarComponent, TitleComponent, TooltipComponent, SVGRenderer]);

/** The last drawing of these numbers. */
const drawn = new WeakMap<SlideChartElement["data"], { element: SlideChartElement; svg: string }>();

/** A chart without its scale: the library draws it at its own size, and the page makes it larger or smaller. */
function unscaled(element: SlideChartElement): SlideChartElement {
  const scale = chartScale(element);
  return { ...element, width: element.width / scale, height: element.height / scale };
}

/** Draws a chart for places in which nobody looks at single values. */
export function drawChart(element: SlideChartElement): string {
  const { data } = element;
  const last = drawn.get(data);
  if (last && looksSame(last.element, element)) return last.svg;
  const plain = unscaled(element);
  const { width, height } = plain;
  const chart = echarts.init(null, null, { renderer: "svg", ssr: true, width, height });
  chart.setOption(chartElementToOption(plain));
  const svg = chart.renderToSVGString();
  chart.dispose();
  drawn.set(data, { element, svg });
  return svg;
}

/** Draws a chart that tells its values under the pointer, until the answer is called. */
export function mountChart(holder: HTMLElement, element: SlideChartElement): () => void {
  const plain = unscaled(element);
  const { width, height } = plain;
  const chart = echarts.init(holder, null, { renderer: "svg", width, height });
  chart.setOption(chartElementToOption(plain), { notMerge: true, lazyUpdate: false });
  // while somebody resizes its frame, the picture is stretched with it
  const svg = holder.querySelector("svg");
  svg?.setAttribute("viewBox", `0 0 ${width} ${height}`);
  svg?.setAttribute("preserveAspectRatio", "none");
  return () => chart.dispose();
}
