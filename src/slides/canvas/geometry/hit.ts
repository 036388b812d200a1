/*
 * Finds which element lies under a point of the page. Boxes are tested by turning the point back
 * into their unturned frame, while lines are broken into straight pieces and the distance to each
 * piece is measured. Hidden elements are passed over, but locked ones are still found.
 */
import { getElementBounds, type Box, frameOf, middleOf, type Point, turned } from "#protocol/slides/boxes.ts";
import { pointOnPage } from "#protocol/slides/connections.ts";
import { getLineStrokePx } from "#protocol/slides/lines.ts";
import type {
  SlideElement,
  SlideLineElement,
  SlidePoint,
  SlideTableElement,
} from "#protocol/slides/model.ts";
import { withRoomForWords } from "#protocol/slides/tables.ts";

/** The topmost element at a point. A line counts only near its stroke, not in all of its box. */
export function elementAt(
  elements: readonly SlideElement[],
  point: Point,
  reach: number,
): SlideElement | undefined {
  // Later elements lie on top, so the search runs from the end.
  return elements.findLast((element) => {
    if (element.visible === false) return false;
    if (element.type === "line") return isOnLine(element, point, reach);
    const frame = frameOf(element);
    const place = turned(point, -frame.turn, middleOf(frame));
    return isWithin(place, frame) || (element.type === "table" && isOnRows(element, place, frame));
  });
}

/** Words that have no room in their frame make the table higher. */
const isOnRows = (table: SlideTableElement, place: Point, frame: Box): boolean =>
  isWithin(place, { ...frame, height: Infinity }) &&
  isWithin(place, { ...frame, height: withRoomForWords(table).height });

const isWithin = ({ x, y }: Point, box: Box, reach = 0): boolean =>
  x >= box.x - reach &&
  y >= box.y - reach &&
  x <= box.x + box.width + reach &&
  y <= box.y + box.height + reach;

function isOnLine(line: SlideLineElement, point: Point, reach: number): boolean {
  // The reach counts from the edge of the stroke, not from its middle.
  const near = reach + getLineStrokePx(line) / 2;
  // Spares far lines the work on their path. The margin is needed here too, since a level line's
  // box may have no height.
  if (!isWithin(point, getElementBounds(line), near)) return false;
  const path = pathOf(line).map((each) => pointOnPage(line, each));
  return path.some((end, at) => at > 0 && distanceTo(path[at - 1]!, end, point) <= near);
}

const PIECES = 16;

/** Curves as short straight pieces. */
function pathOf({ start, end, broken, broken2, curve, cubic }: SlideLineElement): SlidePoint[] {
  const pulls = cubic ?? (curve && [curve]);
  // Sixteen pieces need 17 points, with shares from 0 to 1 so that both ends are included.
  if (pulls)
    return Array.from({ length: PIECES + 1 }, (_, at) => alongCurve([start, ...pulls, end], at / PIECES));
  // The third point is derived: with start 0, 0, broken2 20, 40 and end 100, 100 it is 50, 70.
  if (broken2) return [start, broken2, [(start[0] + end[0]) / 2, (broken2[1] + end[1]) / 2], end];
  return broken ? [start, broken, end] : [start, end];
}

/**
 * Replaces neighbouring points by the point at the share between them until one is left, so it
 * serves one pull or two alike.
 */
function alongCurve(points: readonly SlidePoint[], share: number): SlidePoint {
  if (points.length === 1) return points[0]!;
  const between = points
    .slice(1)
    .map(([x, y], at): SlidePoint => [
      points[at]![0] + (x - points[at]![0]) * share,
      points[at]![1] + (y - points[at]![1]) * share,
    ]);
  return alongCurve(between, share);
}

function distanceTo(from: Point, to: Point, { x, y }: Point): number {
  const [dx, dy] = [to.x - from.x, to.y - from.y];
  const length = dx * dx + dy * dy;
  const along = length > 0 ? ((x - from.x) * dx + (y - from.y) * dy) / length : 0;
  // Beyond either end of the piece, the distance to that end counts. A piece without length has
  // share 0 and is measured as a point.
  const share = Math.min(1, Math.max(0, along));
  return Math.hypot(x - from.x - share * dx, y - from.y - share * dy);
}
