/*
 * Puts a line of a slide into the exported file as a shape. Colour, ends, link and shadow are
 * worked out once and shared by three ways to place it, tried in order: a connector for a line
 * tied to other elements, a free path for a bent or curved one, and the preset straight line for
 * the rest. Pixels become inches on the way. For a free path, box and points must come from the
 * same bounds, since the points count from the corner of that box.
 */
import type { LineMarker, SlideLineElement, SlidePoint } from "#protocol/slides/model.ts";
import { getLineLocalBounds } from "#protocol/slides/lines.ts";
import { pxToInch } from "#protocol/slides/units.ts";
import { colorAlpha, toPptxColor, toTransparency } from "./colors.ts";
import { capOf, mapOutlineDash, objectSettings, shadowOf } from "./common.ts";
import { officeConnector } from "./connectors.ts";
import type { PptxExportContext } from "./context.ts";
import type { GeometryPoint, Line } from "./writer/settings.ts";
import type { SlidePart } from "./writer/slidePart.ts";

const ENDS: Readonly<Record<LineMarker, string | undefined>> = {
  "": undefined,
  arrow: "arrow",
  triangle: "triangle",
  stealth: "stealth",
  diamond: "diamond",
  dot: "oval",
};
/**
 * A missing marker counts as the empty one, and both give undefined: no mark at that end.
 */
const lineEndType = (marker: LineMarker | undefined): string | undefined => ENDS[marker ?? ""];

const ORIGIN: SlidePoint = [0, 0];
const LEAST_INCHES = 0.01;

export function exportLineElement(
  slide: SlidePart,
  element: SlideLineElement,
  context: PptxExportContext,
): void {
  // A line without an end runs level to its element's width: 100 where the width is 0 or missing,
  // and at least 1, so that it never ends on the default start.
  const { start = ORIGIN, end = [Math.max(element.width || 100, 1), 0], points, color, style } = element;
  // The colour's own alpha and the element's opacity multiply: 0.5 and 0.5 leave 0.25. The clamp
  // holds for opacities outside 0 to 1.
  const alpha = Math.min(1, Math.max(0, colorAlpha(color) * (element.opacity ?? 1)));
  const line: Line = {
    color: toPptxColor(color),
    transparency: toTransparency(alpha),
    width: Math.max(0.1, element.lineWidth ?? 2),
    dash: mapOutlineDash(style),
    begin: lineEndType(points?.[0]),
    end: lineEndType(points?.[1]),
    cap: capOf(element.lineCap),
    join: element.lineJoin,
  };
  const { hyperlink, rotate, name, isHidden } = objectSettings(element, context);
  const common = { name, isHidden, hyperlink, line, shadow: shadowOf(element.shadow) };
  // One tied end is enough to try. Where officeConnector gives nothing, the line goes on to the
  // shapes below and is still drawn.
  const connector = (element.fromId ?? element.toId) ? officeConnector(element) : undefined;
  if (connector) return slide.addShape({ ...common, ...connector });
  const { x, y, flipH = false, flipV = false, broken, broken2, curve, cubic } = element;
  if (broken || broken2 || curve || cubic) {
    const bounds = exportLineBounds(element);
    slide.addShape({
      ...common,
      rotate,
      x: pxToInch(x + bounds.minX),
      y: pxToInch(y + bounds.minY),
      w: pxToInch(Math.max(bounds.width, 1)),
      h: pxToInch(Math.max(bounds.height, 1)),
      flipH,
      flipV,
      geometry: { points: lineGeometryPoints(bounds, element) },
    });
    return;
  }
  const [x1, y1, x2, y2] = [x + start[0], y + start[1], x + end[0], y + end[1]].map(pxToInch) as [
    number,
    number,
    number,
    number,
  ];
  slide.addShape({
    ...common,
    rotate,
    x: Math.min(x1, x2),
    y: Math.min(y1, y2),
    w: Math.abs(x2 - x1) || LEAST_INCHES,
    h: Math.abs(y2 - y1) || LEAST_INCHES,
    flipH: x1 > x2 !== flipH,
    flipV: y1 > y2 !== flipV,
    geometry: { preset: "line" },
  });
}

export interface ExportLineBounds {
  minX: number;
  minY: number;
  width: number;
  height: number;
}

/** The box around a line's points, in the line's own box. */
export function exportLineBounds(line: SlideLineElement): ExportLineBounds {
  const { minX, minY, width, height } = getLineLocalBounds(line);
  return { minX, minY, width, height };
}

/**
 * Where several bends are set, cubic wins over curve, curve over broken2 and broken2 over broken.
 */
function lineGeometryPoints(
  { minX, minY }: ExportLineBounds,
  { start = ORIGIN, end = ORIGIN, broken, broken2, curve, cubic }: SlideLineElement,
): GeometryPoint[] {
  // Moves a point into the box: with minX = -20, a point at x = -20 lands on 0.
  const place = ([x, y]: SlidePoint) => ({ x: pxToInch(x - minX), y: pxToInch(y - minY) });
  const to = (point: SlidePoint): GeometryPoint => ({ type: "line", ...place(point) });
  const begin: GeometryPoint = { type: "move", ...place(start) };
  if (cubic) {
    const [first, second] = cubic.map(place) as [ReturnType<typeof place>, ReturnType<typeof place>];
    const pull = { x1: first.x, y1: first.y, x2: second.x, y2: second.y };
    return [begin, { type: "cubic", ...place(end), ...pull }];
  }
  if (curve) {
    const { x: x1, y: y1 } = place(curve);
    return [begin, { type: "quadratic", ...place(end), x1, y1 }];
  }
  if (broken2) {
    const elbow: SlidePoint = [(start[0] + end[0]) / 2, (broken2[1] + end[1]) / 2];
    return [begin, to(broken2), to(elbow), to(end)];
  }
  return broken ? [begin, to(broken), to(end)] : [begin, to(end)];
}
