import {
  add,
  type Box,
  boxOf,
  frameOf,
  middleOf,
  type Point,
  turned,
  type TurnedBox,
} from "#protocol/slides/boxes.ts";
import { fitLineToBox } from "#protocol/slides/lines.ts";
import type { SlideElement } from "#protocol/slides/model.ts";
import { type SnapRules, snapPoint } from "./snap.ts";

/** One of the eight handles of a box: -1 is left or top, 1 right or bottom, 0 the middle of a side. */
export interface Handle {
  x: -1 | 0 | 1;
  y: -1 | 0 | 1;
}

export interface ResizeWishes {
  keepsRatio?: boolean;
  /** Whether both sides are resized alike. */
  fromMiddle?: boolean;
}

type Size = Pick<Box, "width" | "height">;

/** The least size of an element: small enough for a bullet, large enough to be caught again. */
const LEAST = 4;

/** How large a box becomes when one of its handles is moved. */
export function sizeAfter(
  box: TurnedBox,
  handle: Handle,
  moved: Point,
  { keepsRatio = false, fromMiddle = false }: ResizeWishes = {},
): Size {
  const { width, height, turn } = box;
  const along = turned(moved, -turn);
  const share = fromMiddle ? 2 : 1;
  const [leastWidth, leastHeight] = [Math.min(LEAST, width), Math.min(LEAST, height)];
  const size = {
    width: Math.max(leastWidth, width + handle.x * along.x * share),
    height: Math.max(leastHeight, height + handle.y * along.y * share),
  };
  if (!keepsRatio || !(width > 0 && height > 0)) return size;
  const factor = Math.max(scaleOf(box, size, handle), leastWidth / width, leastHeight / height);
  return { width: width * factor, height: height * factor };
}

/** How much a box grows by a corner: the pointer is followed along the diagonal. */
function scaleOf(from: Size, to: Size, handle: Handle): number {
  if (handle.y === 0) return to.width / from.width;
  if (handle.x === 0) return to.height / from.height;
  return (to.width * from.width + to.height * from.height) / (from.width ** 2 + from.height ** 2);
}

/** The box in another size. The side opposite to the handle stays where it is, also when the box is turned. */
export function withSize(box: TurnedBox, handle: Handle, size: Size, fromMiddle = false): TurnedBox {
  const grown = {
    x: (handle.x * (size.width - box.width)) / 2,
    y: (handle.y * (size.height - box.height)) / 2,
  };
  const middle = fromMiddle ? middleOf(box) : add(middleOf(box), turned(grown, box.turn));
  return { x: middle.x - size.width / 2, y: middle.y - size.height / 2, ...size, turn: box.turn };
}

/** The size with which the moved edges are aligned, or at least on whole pixels. */
export function snapSize(
  box: TurnedBox,
  handle: Handle,
  size: Size,
  { keepsRatio = false, fromMiddle = false }: ResizeWishes,
  rules: SnapRules,
): Size {
  const { x, y } = withSize(box, handle, size, fromMiddle);
  const edge = {
    ...(handle.x !== 0 && { x: handle.x > 0 ? x + size.width : x }),
    ...(handle.y !== 0 && { y: handle.y > 0 ? y + size.height : y }),
  };
  const snap = snapPoint(edge, rules);
  const share = fromMiddle ? 2 : 1;
  const grow = (axis: "x" | "y", length: number) => {
    if (edge[axis] === undefined) return 0;
    const more = handle[axis] * (snap[axis] || Math.round(edge[axis]) - edge[axis]) * share;
    // something to align with may lie beyond the other side
    return length + more < Math.min(LEAST, length) ? 0 : more;
  };
  const [wider, taller] = [grow("x", size.width), grow("y", size.height)];
  if (!keepsRatio) return { width: size.width + wider, height: size.height + taller };
  // only one edge can be aligned then
  const isByWidth = handle.x !== 0 && (snap.x !== 0 || snap.y === 0);
  const factor = isByWidth ? 1 + wider / size.width : 1 + taller / size.height;
  return { width: size.width * factor, height: size.height * factor };
}

/** Where a member of a group lies after the group's box has become another one. */
export function scaleInto(member: TurnedBox, from: Box, to: Box): TurnedBox {
  const scaleX = from.width > 0 ? to.width / from.width : 1;
  const scaleY = from.height > 0 ? to.height / from.height : 1;
  const middle = middleOf(member);
  const width = member.width * scaleX;
  const height = member.height * scaleY;
  return {
    x: to.x + (middle.x - from.x) * scaleX - width / 2,
    y: to.y + (middle.y - from.y) * scaleY - height / 2,
    width,
    height,
    turn: member.turn,
  };
}

/** What is turned can only grow evenly with others: it would be pulled out of shape. */
export const needsRatio = (elements: readonly SlideElement[]): boolean =>
  elements.some(
    (element) =>
      ("fixedRatio" in element && element.fixedRatio) ||
      (elements.length > 1 && frameOf(element).turn % 180 !== 0),
  );

/** What changes in an element that gets another box. */
export const fitIntoBox = (element: SlideElement, box: Box) =>
  element.type === "line" ? fitLineToBox(element, box.x, box.y, box.width, box.height) : boxOf(box);
