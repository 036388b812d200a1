import type { SlideLineElement, SlidePoint } from "./model.ts";
import { ptToPx, roundTo } from "./units.ts";

/** A line's points lie in its box, whose corner is (0, 0). */
export type LineGeometry = Pick<SlideLineElement, "x" | "y"> &
  Partial<Pick<SlideLineElement, "lineWidth" | PointField>>;
type PointField = "start" | "end" | "broken" | "broken2" | "curve" | "cubic";
export type LinePoints = Pick<SlideLineElement, "start" | "end"> &
  Partial<Pick<SlideLineElement, "broken" | "broken2" | "curve" | "cubic">>;

interface Box {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface LineBounds extends Box {
  minX: number;
  minY: number;
  maxX: number;
  maxY: number;
}

interface Fitting {
  decimals?: number;
  minWidth?: number;
  minHeight?: number;
}

const ORIGIN: SlidePoint = [0, 0];
const DEFAULT_WIDTH = 2;
const NOTHING = 1e-9;

/** A line as the `d` of an SVG path. */
export function buildLinePath(line: LineGeometry): string {
  const { start = ORIGIN, end = ORIGIN, broken, broken2, curve, cubic } = line;
  const begin = `M ${at(start)}`;
  if (cubic) return `${begin} C ${at(cubic[0])}, ${at(cubic[1])}, ${at(end)}`;
  if (curve) return `${begin} Q ${at(curve)}, ${at(end)}`;
  if (broken2) return `${begin} L ${at(broken2)} L ${at(secondBend(line, broken2))} L ${at(end)}`;
  if (broken) return `${begin} L ${at(broken)} L ${at(end)}`;
  return `${begin} L ${at(end)}`;
}

const at = ([x, y]: SlidePoint) => `${x} ${y}`;

/** A line with two bends stores the first one. */
const secondBend = ({ start = ORIGIN, end = ORIGIN }: LineGeometry, bend: SlidePoint): SlidePoint => [
  (start[0] + end[0]) / 2,
  (bend[1] + end[1]) / 2,
];

/** The box around a line in its own measure; for a curve, with the points that pull at it. */
export function getLineLocalBounds(line: LineGeometry): LineBounds {
  const { start = ORIGIN, end = ORIGIN, broken, broken2, curve, cubic } = line;
  const points = [
    start,
    end,
    ...(broken ? [broken] : []),
    ...(broken2 ? [broken2, secondBend(line, broken2)] : []),
    ...(curve ? [curve] : []),
    ...(cubic ?? []),
  ];
  const [xs, ys] = [points.map(([x]) => x), points.map(([, y]) => y)];
  const [minX, minY, maxX, maxY] = [Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)];
  return { minX, minY, maxX, maxY, x: minX, y: minY, width: maxX - minX, height: maxY - minY };
}

/** The box around a line on the page. */
export function getLineCanvasBounds(line: LineGeometry): LineBounds {
  const bounds = getLineLocalBounds(line);
  return { ...bounds, x: line.x + bounds.minX, y: line.y + bounds.minY };
}

export function getLineStrokePx({ lineWidth }: Pick<LineGeometry, "lineWidth">): number {
  const points = Number.isFinite(lineWidth) ? lineWidth! : DEFAULT_WIDTH;
  return Math.max(0, ptToPx(points));
}

/** The line stays where it was drawn; its box becomes that of its points, with half a stroke around them. */
export function normalizeLineBox<Line extends LineGeometry>(
  line: Line,
  { decimals = 3, minWidth = 1, minHeight = 1 }: Fitting = {},
): Line & Box & LinePoints {
  const bounds = getLineLocalBounds(line);
  const stroke = getLineStrokePx(line);
  const [dx, dy] = [bounds.minX - stroke / 2, bounds.minY - stroke / 2];
  const round = (value: number) => roundTo(value, decimals);
  return {
    ...line,
    x: round(line.x + dx),
    y: round(line.y + dy),
    width: Math.max(minWidth, round(bounds.width + stroke)),
    height: Math.max(minHeight, round(bounds.height + stroke)),
    ...mapPoints(line, ([x, y]) => [round(x - dx), round(y - dy)]),
  };
}

/** What changes in a line that is moved and resized by its box. */
export function fitLineToBox(
  line: LineGeometry,
  x: number,
  y: number,
  width: number,
  height: number,
  { decimals = 2, minWidth = 1, minHeight = 1 }: Fitting = {},
): Box & LinePoints {
  const bounds = getLineLocalBounds(line);
  const stroke = getLineStrokePx(line);
  const [boxWidth, boxHeight] = [Math.max(width, minWidth), Math.max(height, minHeight)];
  const fit = (value: number, from: number, size: number, available: number) =>
    Math.abs(size) < NOTHING
      ? stroke / 2
      : roundTo(stroke / 2 + ((value - from) * Math.max(0, available - stroke)) / size, decimals);
  return {
    x,
    y,
    width: boxWidth,
    height: boxHeight,
    ...mapPoints(line, ([px, py]) => [
      fit(px, bounds.minX, bounds.width, boxWidth),
      fit(py, bounds.minY, bounds.height, boxHeight),
    ]),
  };
}

/** All points that the line has, each at its new place. */
export function mapPoints(line: Partial<LinePoints>, move: (point: SlidePoint) => SlidePoint): LinePoints {
  const { start = ORIGIN, end = ORIGIN, broken, broken2, curve, cubic } = line;
  return {
    start: move(start),
    end: move(end),
    ...(broken && { broken: move(broken) }),
    ...(broken2 && { broken2: move(broken2) }),
    ...(curve && { curve: move(curve) }),
    ...(cubic && { cubic: [move(cubic[0]), move(cubic[1])] }),
  };
}
