import type { CSSProperties } from "react";
import { flipTransform } from "#protocol/slides/appearance.ts";
import type { SlideElement, SlideLineElement } from "#protocol/slides/model.ts";

/** Where an element is drawn: on the canvas, in small copies, in the show, or for files. */
export type ElementMode = "edit" | "small" | "show" | "print";

/** The frame of an element on its page. */
export const frameStyle = (element: SlideElement, zIndex?: number): CSSProperties => ({
  position: "absolute",
  left: element.x,
  top: element.y,
  width: element.width,
  height: element.type === "line" ? lineFrameHeight(element) : element.height,
  zIndex,
  opacity: element.opacity,
  transform:
    [flipTransform(element), element.rotate && `rotate(${element.rotate}deg)`].filter(Boolean).join(" ") ||
    undefined,
  // not paint: it would cut off shadows, outlines and the heads of arrows
  contain: "layout style",
});

/** How high the frame of a line is; a level line may have no height of its own. */
function lineFrameHeight({ height, start, end }: SlideLineElement): number {
  return Number.isFinite(height) && height > 0 ? height : Math.max(1, Math.abs(end[1] - start[1]));
}
