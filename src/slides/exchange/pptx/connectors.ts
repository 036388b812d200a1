import { middleOf, type Point } from "#protocol/slides/boxes.ts";
import { lineEnds, pointOnPage } from "#protocol/slides/connections.ts";
import type { SlideLineElement, SlidePoint } from "#protocol/slides/model.ts";
import { pxToInch } from "#protocol/slides/units.ts";
import type { Geometry, Place } from "./writer/settings.ts";

/** Whether two places lie less apart than one can see. */
const isNear = (one: number, other: number) => Math.abs(one - other) < 0.5;
/** Along the other axis: what office programs turn by 270 degrees and mirror. */
const across = ({ x, y }: Point): Point => ({ x: y, y: x });

/**
 * A line with a bend as a connector of office programs, which stays at its shapes when these are moved. They know right
 * angles and the curves that come in their place; nothing for any other line.
 */
export function officeConnector(line: SlideLineElement): (Place & { geometry: Geometry }) | undefined {
  const ends = lineEnds(line);
  const bends = line.cubic ?? (line.broken && !line.broken2 && !line.curve ? [line.broken] : []);
  if (bends.length === 0) return undefined;
  const points = [ends.start, ...bends.map((bend: SlidePoint) => pointOnPage(line, bend)), ends.end];
  const isLevel = isNear(points[0]!.y, points[1]!.y);
  const geometry = connectorAlong(isLevel ? points : points.map(across));
  if (!geometry) return undefined;
  const [dx, dy] = [ends.end.x - ends.start.x, ends.end.y - ends.start.y];
  const [width, height] = [Math.abs(dx), Math.abs(dy)];
  const [w, h] = isLevel ? [width, height] : [height, width];
  const middle = middleOf({ x: ends.start.x, y: ends.start.y, width: dx, height: dy });
  return {
    geometry,
    x: pxToInch(middle.x - w / 2),
    y: pxToInch(middle.y - h / 2),
    w: pxToInch(w),
    h: pxToInch(h),
    ...(isLevel ? { flipH: dx < 0, flipV: dy < 0 } : { rotate: 270, flipH: dy > 0, flipV: dx < 0 }),
  };
}

/** The shape of a line that leaves its start sideways. */
function connectorAlong([start, first, second, third]: readonly Point[]): Geometry | undefined {
  const end = third ?? second;
  if (!start || !first || !second || !end || !isNear(first.y, start.y)) return undefined;
  if (!third) return isNear(first.x, end.x) ? { preset: "bentConnector2" } : undefined;
  if (isNear(first.x, second.x) && isNear(second.y, end.y) && !isNear(start.x, end.x)) {
    const share = (first.x - start.x) / (end.x - start.x);
    return { preset: "curvedConnector3", adjustments: { adj1: Math.round(share * 100_000) } };
  }
  const isCorner =
    isNear(second.x, end.x) &&
    isNear(first.x, (start.x + end.x) / 2) &&
    isNear(second.y, (start.y + end.y) / 2);
  return isCorner ? { preset: "curvedConnector2" } : undefined;
}
