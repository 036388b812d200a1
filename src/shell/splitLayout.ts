import type { CSSProperties } from "react";
import { isSplitGroup, type SplitNode, type SplitSide } from "./splits.ts";

/** A part of the room, each measure as a share of its width or height. */
export interface Box {
  left: number;
  top: number;
  width: number;
  height: number;
}

export interface Pane extends Box {
  key: string;
}

/** The line between two neighbours of a row or column. */
export interface Divider extends Box {
  /** The way to the divider's row or column, as `resize` takes it. */
  path: readonly number[];
  /** The index of the neighbour before the divider. */
  index: number;
  direction: "horizontal" | "vertical";
  /** The sizes of all parts of the row or column. */
  sizes: readonly number[];
  /** How much of all room the row or column takes in its direction. */
  room: number;
}

export interface PaneLayout {
  panes: readonly Pane[];
  dividers: readonly Divider[];
}

export const WHOLE: Box = { left: 0, top: 0, width: 1, height: 1 };

/**
 * Where everything stands that shows side by side. The panes lie flat beside each other in the document and only
 * change their places, so that nothing in them loads anew when a split comes, grows or goes.
 */
export function layOutPanes(node: SplitNode, box: Box = WHOLE, path: readonly number[] = []): PaneLayout {
  if (!isSplitGroup(node)) return { panes: [{ ...box, key: node.key }], dividers: [] };
  const { direction, children, sizes } = node;
  const isRow = direction === "horizontal";
  const room = isRow ? box.width : box.height;
  const panes: Pane[] = [];
  const dividers: Divider[] = [];
  let at = isRow ? box.left : box.top;
  children.forEach((child, index) => {
    const size = sizes[index]! * room;
    const part = isRow ? { ...box, left: at, width: size } : { ...box, top: at, height: size };
    const inner = layOutPanes(child, part, [...path, index]);
    panes.push(...inner.panes);
    dividers.push(...inner.dividers);
    at += size;
    if (index === children.length - 1) return;
    const line = isRow ? { ...box, left: at, width: 0 } : { ...box, top: at, height: 0 };
    dividers.push({ ...line, path, index, direction, sizes, room });
  });
  return { panes, dividers };
}

/** The side of a box that is next to a place in it, and how far that is as a share of the box. */
export function nearestSide(box: Box, x: number, y: number): { side: SplitSide; distance: number } {
  const [across, down] = [(x - box.left) / box.width, (y - box.top) / box.height];
  const distances: Record<SplitSide, number> = {
    left: across,
    right: 1 - across,
    top: down,
    bottom: 1 - down,
  };
  const sides = Object.keys(distances) as SplitSide[];
  const side = sides.reduce((least, other) => (distances[other] < distances[least] ? other : least));
  return { side, distance: distances[side] };
}

/** The room that something takes which comes to stand on a side of the box. */
export function halfOf({ left, top, width, height }: Box, side: SplitSide): Box {
  if (side === "left" || side === "right")
    return { left: side === "left" ? left : left + width / 2, top, width: width / 2, height };
  return { left, top: side === "top" ? top : top + height / 2, width, height: height / 2 };
}

/** How small a pane gets: nobody could read in a smaller one. */
const SMALLEST_PX = 160;
/** How small a pane gets where there is little room, of what two neighbours have together. */
const SMALLEST_SHARE = 0.25;

/** The sizes of a row or column whose divider was moved by a share of its room, `roomPx` long. */
export function moveDivider({ sizes, index }: Divider, distance: number, roomPx: number): number[] {
  const [before, after] = [sizes[index]!, sizes[index + 1]!];
  const least = Math.min(SMALLEST_PX / roomPx, (before + after) * SMALLEST_SHARE, before, after);
  const moved = Math.min(Math.max(before + distance, least), before + after - least);
  return sizes.with(index, moved).with(index + 1, before + after - moved);
}

/** The place of a part of the window. What is out of sight keeps the whole room, so that its text doesn't wrap anew. */
export function placeOf({ left = 0, top = 0, width = 1, height = 1 }: Partial<Box>): CSSProperties {
  return { left: share(left), top: share(top), width: share(width), height: share(height) };
}

const share = (part: number) => `${part * 100}%`;
