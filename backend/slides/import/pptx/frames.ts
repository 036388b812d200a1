import { type Box, middleOf, type Point, turned, turnOf } from "#protocol/slides/boxes.ts";
import { emuToPx } from "#protocol/slides/units.ts";
import { child, isOn, numberOf, textOf, type XmlNode } from "./xml.ts";

/** Where a shape lies: mirrored first, then turned, as office files have it. Pixels of the page. */
export interface Frame extends Box {
  /** The frame's turn in degrees clockwise, as one sees it. */
  turn: number;
  flipH: boolean;
  flipV: boolean;
}

/** Takes a frame from the measure of a group to that of the page. */
export type Placing = (frame: Frame) => Frame;

/** The frame of a shape; undefined for one that doesn't say it: a placeholder has that of its layout. */
export function readFrame(transform: XmlNode | undefined): Frame | undefined {
  const [offset, extent] = [child(transform, "off"), child(transform, "ext")];
  if (!offset || !extent) return undefined;
  const pixels = (node: XmlNode, name: string) => emuToPx(numberOf(node, name) ?? 0);
  return {
    x: pixels(offset, "x"),
    y: pixels(offset, "y"),
    width: Math.max(0, pixels(extent, "cx")),
    height: Math.max(0, pixels(extent, "cy")),
    turn: (numberOf(transform, "rot") ?? 0) / 60_000,
    flipH: isOn(textOf(transform, "flipH")),
    flipV: isOn(textOf(transform, "flipV")),
  };
}

/**
 * Takes over the measure of a group for what lies in it, which also goes along when the group is mirrored or turned.
 */
export function placeWithin(group: XmlNode, place: Placing): Placing {
  const transform = child(group, "grpSpPr/xfrm");
  const outer = readFrame(transform);
  const [start, extent] = [child(transform, "chOff"), child(transform, "chExt")];
  if (!outer || !extent) return place;
  const pixels = (node: XmlNode | undefined, name: string) => emuToPx(numberOf(node, name) ?? 0);
  // a group without a size of its own leaves its shapes where they are
  const scale = (size: number, inner: number) => (size > 0 && inner > 0 ? size / inner : 1);
  const across = scale(outer.width, pixels(extent, "cx"));
  const down = scale(outer.height, pixels(extent, "cy"));
  const middle = middleOf(outer);
  return (frame) => {
    const inner = middleOf(frame);
    let at: Point = {
      x: outer.x + (inner.x - pixels(start, "x")) * across,
      y: outer.y + (inner.y - pixels(start, "y")) * down,
    };
    if (outer.flipH) at = { ...at, x: 2 * middle.x - at.x };
    if (outer.flipV) at = { ...at, y: 2 * middle.y - at.y };
    if (outer.turn) at = turned(at, outer.turn, middle);
    // one that lies on its side grows along the other axis
    const isLying = Math.abs((((frame.turn % 180) + 180) % 180) - 90) < 45;
    const width = frame.width * (isLying ? down : across);
    const height = frame.height * (isLying ? across : down);
    const isMirroredOnce = outer.flipH !== outer.flipV;
    return place({
      x: at.x - width / 2,
      y: at.y - height / 2,
      width,
      height,
      turn: outer.turn + (isMirroredOnce ? -frame.turn : frame.turn),
      flipH: frame.flipH !== outer.flipH,
      flipV: frame.flipV !== outer.flipV,
    });
  };
}

/** A frame as an element of a deck says it. */
export const boxFields = ({ x, y, width, height, turn, flipH, flipV }: Frame) => ({
  x,
  y,
  width,
  height,
  rotate: turnOf({ flipH, flipV }, turn),
  ...(flipH && { flipH }),
  ...(flipV && { flipV }),
});

/**
 * Words are never mirrored: those of a shape that was turned upside down stand on their heads, and from left to right all
 * the same. Answers a frame that is mirrored sideways at most.
 */
export const uprightFrame = (frame: Frame): Frame =>
  frame.flipV ? { ...frame, turn: frame.turn + 180, flipH: !frame.flipH, flipV: false } : frame;

/** Where a point of the shape's own box lies on the page. */
export function pointOnPage(frame: Frame, { x, y }: Point): [number, number] {
  const at = {
    x: frame.x + (frame.flipH ? frame.width - x : x),
    y: frame.y + (frame.flipV ? frame.height - y : y),
  };
  const point = turned(at, frame.turn, middleOf(frame));
  return [point.x, point.y];
}
