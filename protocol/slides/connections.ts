import { add, type Box, frameOf, middleOf, type Point, subtract, turned, type TurnedBox } from "./boxes.ts";
import { mapPoints, normalizeLineBox } from "./lines.ts";
import type { SlideElement, SlideLineElement, SlidePoint } from "./model.ts";
import { isSame } from "./same.ts";

/** Lines that begin or end at other elements: they move, grow and turn with these. */

export interface LineEnds {
  start: Point;
  end: Point;
}

/** Where a point of an element's own box lies on the page. */
export function pointOnPage(element: SlideElement, [x, y]: SlidePoint): Point {
  const { width, height, rotate, flipH, flipV } = element;
  const from = turned({ x: x - width / 2, y: y - height / 2 }, rotate);
  return add(middleOf(element), { x: flipH ? -from.x : from.x, y: flipV ? -from.y : from.y });
}

export const lineEnds = (line: SlideLineElement): LineEnds => ({
  start: pointOnPage(line, line.start),
  end: pointOnPage(line, line.end),
});

/** The same line with each of its points somewhere else on the page. From then on it isn't turned or mirrored. */
export function redrawLine(line: SlideLineElement, move: (point: Point) => Point): SlideLineElement {
  const { flipH: _flipH, flipV: _flipV, ...plain } = line;
  const points = mapPoints(line, (point) => {
    const { x, y } = move(pointOnPage(line, point));
    return [x, y];
  });
  return normalizeLineBox({ ...plain, ...points, x: 0, y: 0, rotate: 0 });
}

/** Bends go along with the end to which they are nearer, so that right angles stay. */
export function withLineEnds(line: SlideLineElement, to: Partial<LineEnds>): SlideLineElement {
  const from = lineEnds(line);
  const { start, end } = { ...from, ...to };
  const [atStart, atEnd] = [subtract(start, from.start), subtract(end, from.end)];
  const along = (point: Point, axis: "x" | "y") => {
    const length = from.end[axis] - from.start[axis];
    const share = Math.abs(length) < 1 ? 0.5 : (point[axis] - from.start[axis]) / length;
    return point[axis] + atStart[axis] + Math.min(1, Math.max(0, share)) * (atEnd[axis] - atStart[axis]);
  };
  const moved = redrawLine(line, (point) => ({ x: along(point, "x"), y: along(point, "y") }));
  // where start and end lie on one line, each still goes its own way
  return normalizeLineBox({
    ...moved,
    start: [start.x - moved.x, start.y - moved.y],
    end: [end.x - moved.x, end.y - moved.y],
  });
}

/** Where a point of one box lies after the box has become another one. */
function carryPoint(point: Point, from: TurnedBox, to: TurnedBox): Point {
  const { x, y } = turned(point, -from.turn, middleOf(from));
  const share = (at: number, begin: number, size: number) => (size > 0 ? (at - begin) / size : 0.5);
  const carried = {
    x: to.x + share(x, from.x, from.width) * to.width,
    y: to.y + share(y, from.y, from.height) * to.height,
  };
  return turned(carried, to.turn, middleOf(to));
}

/**
 * The page's elements after some of them have changed, with the lines that are connected with these. A line that was
 * itself moved lies where it was put.
 */
export function followConnections(
  before: readonly SlideElement[],
  after: readonly SlideElement[],
): SlideElement[] {
  const old = new Map(before.map((element) => [element.id, element]));
  const moved = new Map<string, (point: Point) => Point>();
  for (const element of after) {
    const was = old.get(element.id);
    if (!was || was === element || element.type === "line") continue;
    const [from, to] = [frameOf(was), frameOf(element)];
    if (!isSameFrame(from, to)) moved.set(element.id, (point) => carryPoint(point, from, to));
  }
  if (moved.size === 0) return [...after];
  return after.map((element) => {
    const was = old.get(element.id);
    if (element.type !== "line" || was?.type !== "line") return element;
    if (was !== element && !isSame(lineEnds(was), lineEnds(element))) return element;
    const [atStart, atEnd] = [moved.get(element.fromId ?? ""), moved.get(element.toId ?? "")];
    if (!atStart && !atEnd) return element;
    const { start, end } = lineEnds(element);
    return withLineEnds(element, {
      start: atStart ? atStart(start) : start,
      end: atEnd ? atEnd(end) : end,
    });
  });
}

const isSameFrame = (a: TurnedBox, b: TurnedBox) =>
  a.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height && a.turn === b.turn;

/** The points in the middle of each side, where lines begin and end. */
export function connectionPoints(element: SlideElement): Point[] {
  const frame = frameOf(element);
  const { x, y, width, height }: Box = frame;
  const sides = [
    { x: x + width / 2, y },
    { x: x + width, y: y + height / 2 },
    { x: x + width / 2, y: y + height },
    { x, y: y + height / 2 },
  ];
  return sides.map((side) => turned(side, frame.turn, middleOf(frame)));
}
