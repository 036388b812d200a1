import { type CSSProperties, useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { cssColor } from "#protocol/slides/cssColor.ts";
import type { SlideChartElement } from "#protocol/slides/model.ts";
import { loadAgain } from "#src/services/loadAgain.ts";
import type { ElementMode } from "../frame.ts";
import { keepPending } from "../pending.ts";
import { outlineBorder } from "../strokes.ts";
import { useSettled } from "../useSettled.ts";
import { chartHasData, chartScale, looksSame } from "./chartOption.ts";
import { ChartThumbnail } from "./chartThumbnail.tsx";

export interface ChartElementViewProps {
  element: SlideChartElement;
  mode: ElementMode;
}

export function ChartElementView({ element, mode }: ChartElementViewProps) {
  const [shown, setShown] = useState(element);
  // Keeps the former object while the looks are the same, as after a move, because `LiveChart`
  // mounts anew for each new `element`. Setting state while rendering makes React start over
  // before the children are drawn.
  if (shown !== element && !looksSame(shown, element)) setShown(element);
  const hasData = chartHasData(element);
  const isSettled = useSettled(mode);
  const charts = useCharts(isSettled && hasData);
  if (!hasData) return <EmptyChart element={element} />;
  if (!charts)
    return mode !== "small" ? null : BARS.has(element.chartType) ? (
      <ChartThumbnail element={element} />
    ) : (
      <div className="size-full bg-black/5" />
    );
  return (
    <div className="kivslide-chart" style={boxStyle(element)}>
      {mode === "edit" || mode === "show" ? (
        <LiveChart element={shown} charts={charts} />
      ) : (
        <div
          // oxlint-disable-next-line react/no-danger -- the library has written it from the numbers
          dangerouslySetInnerHTML={{ __html: charts.drawChart(shown) }}
        />
      )}
    </div>
  );
}

/** Which the bars of a thumbnail resemble. */
const BARS: ReadonlySet<string> = new Set(["bar", "column"]);

const boxStyle = (element: SlideChartElement) =>
  ({
    "--chart-scale": chartScale(element),
    boxSizing: "border-box",
    width: "100%",
    height: "100%",
    background: cssColor(element.fill) ?? "transparent",
    border: element.outline && outlineBorder(element.outline),
  }) as CSSProperties;

type Charts = typeof import("./draw.ts");

function LiveChart({ element, charts }: { element: SlideChartElement; charts: Charts }) {
  const holder = useRef<HTMLDivElement>(null);
  // What `mountChart` returns serves as the cleanup, run before the next mount and on removal.
  useEffect(() => charts.mountChart(holder.current!, element), [charts, element]);
  return <div ref={holder} />;
}

let loaded: Charts | undefined;

/** The charting library, from the first chart on. */
function useCharts(isWanted: boolean): Charts | undefined {
  // The value is unused: setting it makes the component render again, which a change of `loaded`
  // alone wouldn't.
  const [, setReady] = useState(loaded !== undefined);
  useEffect(() => {
    if (!isWanted || loaded) return undefined;
    let isHere = true;
    void keepPending(loadAgain(() => import("./draw.ts"))).then((charts) => {
      // Kept even if this chart has gone meanwhile, for others to use; only the state is left
      // alone then.
      loaded = charts;
      if (isHere) setReady(true);
    });
    return () => void (isHere = false);
  }, [isWanted]);
  return isWanted ? loaded : undefined;
}

/**
 * Its class makes `findFaults` report a chart without numbers as `missingPicture`.
 */
function EmptyChart({ element }: { element: SlideChartElement }) {
  const { t } = useTranslation("kivslide");
  return (
    <div className="kivslide-missing" style={{ background: cssColor(element.fill), borderRadius: 4 }}>
      <span aria-hidden style={{ fontSize: 20 }}>
        📊
      </span>
      <span>{element.name || `${t("insert.chart.title")} (${element.chartType})`}</span>
      <span style={{ fontSize: 11, opacity: 0.6 }}>{t("chart.noData")}</span>
    </div>
  );
}
