import { getLineCanvasBounds } from "./lines.ts";
import type { SlideElement } from "./model.ts";

/** A point of the page, in its pixels. */
export interface Point {
  x: number;
  y: number;
}

export interface Box extends Point {
  width: number;
  height: number;
}

/** A box that is turned about its middle: degrees clockwise, as one sees it. */
export interface TurnedBox extends Box {
  turn: number;
}

export const boxOf = ({ x, y, width, height }: Box): Box => ({ x, y, width, height });

/** Where an element's frame lies. */
export const frameOf = (element: SlideElement): TurnedBox => ({
  ...boxOf(element),
  turn: turnOf(element, element.rotate),
});

/** What is mirrored once turns the other way. It works both ways. */
export const turnOf = ({ flipH, flipV }: Pick<SlideElement, "flipH" | "flipV">, degrees: number): number =>
  Boolean(flipH) === Boolean(flipV) ? degrees : -degrees;

export const middleOf = ({ x, y, width, height }: Box): Point => ({ x: x + width / 2, y: y + height / 2 });

export const add = (a: Point, b: Point): Point => ({ x: a.x + b.x, y: a.y + b.y });
export const subtract = (a: Point, b: Point): Point => ({ x: a.x - b.x, y: a.y - b.y });

export function turned({ x, y }: Point, degrees: number, about: Point = { x: 0, y: 0 }): Point {
  const angle = (degrees * Math.PI) / 180;
  const [sin, cos] = [Math.sin(angle), Math.cos(angle)];
  const [dx, dy] = [x - about.x, y - about.y];
  return { x: about.x + dx * cos - dy * sin, y: about.y + dx * sin + dy * cos };
}

/** Clockwise from the upper left one. */
function cornersOf(box: TurnedBox): Point[] {
  const { x, y, width, height, turn } = box;
  const corners = [
    { x, y },
    { x: x + width, y },
    { x: x + width, y: y + height },
    { x, y: y + height },
  ];
  return turn ? corners.map((corner) => turned(corner, turn, middleOf(box))) : corners;
}

const boundsOf = (box: TurnedBox): Box => (box.turn ? around(cornersOf(box)) : boxOf(box));

/** The smallest box that holds all points. */
function around(points: readonly Point[]): Box {
  const [xs, ys] = [points.map(({ x }) => x), points.map(({ y }) => y)];
  const [x, y] = [Math.min(...xs), Math.min(...ys)];
  return { x, y, width: Math.max(...xs) - x, height: Math.max(...ys) - y };
}

/** The smallest box that holds all boxes. */
export const union = (boxes: readonly Box[]): Box =>
  around(
    boxes.flatMap(({ x, y, width, height }) => [
      { x, y },
      { x: x + width, y: y + height },
    ]),
  );

/** What an element covers of its page, however it is turned. */
export function getElementBounds(element: SlideElement): Box {
  if (element.type === "line" && !element.rotate) return boxOf(getLineCanvasBounds(element));
  return boundsOf(frameOf(element));
}
