import type { CSSProperties } from "react";
import type { SlideTurningMode } from "#protocol/slides/model.ts";
import type { TurnDirection } from "./flow.ts";
import { PAGE_CHANGE_EASING, PAGE_CHANGE_MS } from "./values.ts";

const TIMING = `${PAGE_CHANGE_MS}ms ${PAGE_CHANGE_EASING}`;

/** The motions in `show.css` by which a page comes in, and the one before it leaves. */
const KEYFRAMES: Readonly<Record<SlideTurningMode, readonly [enter: string, leave: string]>> = {
  fade: ["fadeIn", "fadeOut"],
  slideX: ["slideIn", "slideOut"],
  slideY: ["slideInY", "slideOutY"],
  slideX3D: ["flipInX", "flipOutX"],
  slideY3D: ["flipInY", "flipOutY"],
  rotate: ["rotateIn", "rotateOut"],
  scaleY: ["scaleYIn", "scaleYOut"],
  scaleX: ["scaleXIn", "scaleXOut"],
  scale: ["zoomIn", "zoomOut"],
  scaleReverse: ["shrinkIn", "shrinkOut"],
};

/** The style of one of the two pages that are there during a change. */
export function getPageTransitionStyle(
  mode: SlideTurningMode | undefined,
  direction: TurnDirection,
  phase: "enter" | "leave",
): CSSProperties {
  const isEntering = phase === "enter";
  const base: CSSProperties = {
    position: "absolute",
    transition: `all ${TIMING}`,
    ...(!isEntering && { pointerEvents: "none" }),
  };
  const keyframes = mode && KEYFRAMES[mode];
  if (!keyframes) return base;
  const style = {
    ...base,
    animation: `kivslide-${keyframes[isEntering ? 0 : 1]} ${TIMING} forwards`,
  };
  const isForward = direction === "next";
  switch (mode) {
    case "fade":
      // half of each makes a whole, and nothing gets darker on the way
      return { ...style, opacity: isEntering ? 1 : 0, mixBlendMode: "plus-lighter" };
    case "slideX":
    case "slideY": {
      const [from, to] = isEntering
        ? [isForward ? "100%" : "-100%", "0%"]
        : ["0%", isForward ? "-100%" : "100%"];
      return { ...style, "--slide-from": from, "--slide-to": to } as CSSProperties;
    }
    case "slideX3D":
    case "slideY3D":
      return { ...style, backfaceVisibility: "hidden" };
    case "rotate":
      return { ...style, transformOrigin: "center center" };
    case "scaleX":
      return { ...style, transformOrigin: isForward ? "left center" : "right center" };
    case "scaleY":
      return { ...style, transformOrigin: isForward ? "center top" : "center bottom" };
    default:
      return style;
  }
}
