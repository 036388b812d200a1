/*
 * Adjusts the chart parts that a slide refers to, for looks that are set by a single value in the
 * chart's XML. An entry's index leads to a chart on the slide, that chart's relationship id to a
 * part of the package, and the part is changed through say and written back.
 */
import type { OfficePackage } from "../package.ts";
import { descendantsOf, firstIn, insertBefore, xml, type XmlElement } from "../xml.ts";
import type { PptxPatchSet } from "./patches.ts";

/** What makes charts stacked, smooth or filled. */
export function applyChartPatches(
  file: OfficePackage,
  slide: XmlElement,
  relationships: XmlElement,
  entries: PptxPatchSet["chartPatches"],
): void {
  // The index of an entry counts the charts in document order, so this list must keep charts
  // without an id too.
  const charts = [...descendantsOf(slide, "c:chart")].map((chart) => chart.attributes["r:id"]);
  const parts = readSlideChartParts(relationships);
  for (const entry of entries) {
    const part = parts.get(charts[entry.chartIndex] ?? "");
    const chart = part && file.read(part);
    if (!chart) continue;
    // All requested changes are made before the result is looked at; the part is written only if
    // one of them was new.
    const changed = [
      entry.forceLineStacked && setLineChartStacked(chart),
      entry.forceAreaStacked && setAreaChartStacked(chart),
      entry.forceScatterSmooth && setScatterSmooth(chart),
      entry.forceRadarFilled && setRadarFilled(chart),
    ];
    if (changed.includes(true)) file.write(part, chart);
  }
}

function readSlideChartParts(relationships: XmlElement): Map<string, string> {
  return new Map(
    [...descendantsOf(relationships, "Relationship")].flatMap(({ attributes }) => {
      const { Id: id, Type: type = "", Target: target = "" } = attributes;
      // A target of "../charts/chart1.xml" becomes "ppt/charts/chart1.xml", the path by which the
      // package knows the part.
      return id && type.includes("/chart") ? [[id, target.replace(/^\.\.\//, "ppt/")] as const] : [];
    }),
  );
}

/** Answers whether that is new. */
function say(chart: XmlElement, kind: string, name: string, value: string): boolean {
  const drawn = firstIn(chart, kind);
  if (!drawn) return false;
  let said = firstIn(drawn, name);
  // The schema wants grouping and style ahead of the colours and series.
  if (!said) insertBefore(drawn, (said = xml(name)), "c:varyColors", "c:ser");
  const isNew = said.attributes["val"] !== value;
  said.attributes["val"] = value;
  return isNew;
}

const setLineChartStacked = (chart: XmlElement) => say(chart, "c:lineChart", "c:grouping", "stacked");
const setAreaChartStacked = (chart: XmlElement) => say(chart, "c:areaChart", "c:grouping", "stacked");
const setScatterSmooth = (chart: XmlElement) =>
  say(chart, "c:scatterChart", "c:scatterStyle", "smoothMarker");
const setRadarFilled = (chart: XmlElement) => say(chart, "c:radarChart", "c:radarStyle", "filled");
