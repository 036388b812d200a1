import type { SlideTextElement } from "#protocol/slides/model.ts";

/** How high the box would be for its words, or how wide where they are written from top to bottom. */
export function naturalLength(box: HTMLElement, isVertical: boolean): number {
  const side = isVertical ? "width" : "height";
  const before = box.style[side];
  box.style[side] = "auto";
  const length = isVertical ? box.scrollWidth : box.scrollHeight;
  box.style[side] = before;
  return length;
}

/** A box that gets as long as its words. Lines that run downwards begin at its right side, which stays in its place. */
export const boxWithLength = (
  { x, width, vertical }: Pick<SlideTextElement, "x" | "width" | "vertical">,
  length: number,
): Partial<Pick<SlideTextElement, "x" | "width" | "height">> =>
  vertical ? { x: x + width - length, width: length } : { height: length };
