import {
  add,
  type Box,
  frameOf,
  middleOf,
  type Point,
  subtract,
  turned,
  turnOf,
} from "#protocol/slides/boxes.ts";
import { followConnections, lineEnds, redrawLine, withLineEnds } from "#protocol/slides/connections.ts";
import { getLineStrokePx } from "#protocol/slides/lines.ts";
import type { SlideElement, SlideLineElement } from "#protocol/slides/model.ts";
import { fitIntoBox, scaleInto } from "./resize.ts";

/** Elements as a gesture leaves them, by their id. Until it ends nobody but this canvas sees them. */
export type Drafts = ReadonlyMap<string, SlideElement>;

/** What changes on a page when some of its elements do: these, and the lines that are connected with them. */
function draftsOf(
  elements: readonly SlideElement[],
  change: (element: SlideElement) => SlideElement,
): Drafts {
  const after = followConnections(elements, elements.map(change));
  return new Map(after.filter((element, at) => element !== elements[at]).map((each) => [each.id, each]));
}

export function movedBy(elements: readonly SlideElement[], ids: ReadonlySet<string>, by: Point): Drafts {
  const there = new Set(elements.map(({ id }) => id));
  return draftsOf(elements, (element) => {
    if (!ids.has(element.id)) return element;
    if (element.type === "line") return movedLine(element, by, there, ids);
    return { ...element, x: element.x + by.x, y: element.y + by.y };
  });
}

/** An end stays with what it is connected to. A line that is pulled away from everything lets go. */
function movedLine(
  line: SlideLineElement,
  by: Point,
  there: ReadonlySet<string>,
  ids: ReadonlySet<string>,
): SlideElement {
  const { fromId, toId, ...free } = line;
  const held = [fromId, toId].map((id) => id !== undefined && there.has(id) && !ids.has(id));
  const goesAlong = [fromId, toId].some((id) => id !== undefined && ids.has(id));
  const moved = { x: line.x + by.x, y: line.y + by.y };
  if (!held[0] && !held[1]) return { ...line, ...moved };
  if (!goesAlong) return { ...free, ...moved };
  const { start, end } = lineEnds(line);
  return withLineEnds(line, { start: held[0] ? start : add(start, by), end: held[1] ? end : add(end, by) });
}

/** Elements turned all together about one point. */
export function turnedBy(
  elements: readonly SlideElement[],
  ids: ReadonlySet<string>,
  degrees: number,
  about: Point,
): Drafts {
  return draftsOf(elements, (element) => {
    if (!ids.has(element.id)) return element;
    if (element.type === "line" && !element.broken2)
      return redrawLine(element, (point) => turned(point, degrees, about));
    const middle = middleOf(element);
    const { x, y } = add(element, subtract(turned(middle, degrees, about), middle));
    const rotate = withinCircle(element.rotate + turnOf(element, degrees));
    return { ...element, x, y, rotate };
  });
}

/** An angle from -180 to 180: people read "-15" more easily than "345". */
function withinCircle(degrees: number): number {
  const rest = ((degrees % 360) + 360) % 360;
  return rest > 180 ? rest - 360 : rest;
}

/** Elements resized all together, as the box around them becomes another one. */
export function resizedInto(
  elements: readonly SlideElement[],
  ids: ReadonlySet<string>,
  from: Box,
  to: Box,
): Drafts {
  return draftsOf(elements, (element) => {
    if (!ids.has(element.id)) return element;
    const stroke = element.type === "line" ? getLineStrokePx(element) : 0;
    const { x, y, width, height } = scaleInto(grow(frameOf(element), -stroke), from, to);
    return { ...element, ...fitIntoBox(element, grow({ x, y, width, height }, stroke)) } as SlideElement;
  });
}

/** A box that grows by its whole stroke, half to each side: that doesn't get wider with its line. */
const grow = <Grown extends Box>(box: Grown, by: number): Grown => ({
  ...box,
  x: box.x - by / 2,
  y: box.y - by / 2,
  width: box.width + by,
  height: box.height + by,
});
