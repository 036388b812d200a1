import type { SVGProps } from "react";
import { cssColor } from "#protocol/slides/cssColor.ts";
import type { LineStyle, SlideOutline } from "#protocol/slides/model.ts";

/** The dashes of a line of this width; nothing for one that goes through. `dot` is how long a dot is. */
export function dashArray(style: LineStyle, width: number, dot: number): string | undefined {
  const [dash, gap, long] = [Math.max(4, 3 * width), Math.max(2, 1.5 * width), Math.max(8, 6 * width)];
  const lengths: Partial<Record<LineStyle, number[]>> = {
    dashed: [dash, gap],
    dotted: [dot, Math.max(2, 2 * width)],
    dashDot: [dash, gap, dot, gap],
    longDash: [long, gap],
    longDashDot: [long, gap, dot, gap],
  };
  return lengths[style]?.join(" ");
}

/** How a line's strokes end: dots are round. */
export const lineCapOf = (style: LineStyle, lineCap: SlideOutline["lineCap"]) =>
  lineCap ?? (/dot/i.test(style) ? "round" : undefined);

/** The stroke of an SVG that may be stretched. */
export function outlineStroke(outline: SlideOutline | undefined): SVGProps<SVGPathElement> {
  if (!outline) return {};
  const { style, color, lineCap, lineJoin } = outline;
  const width = outline.width || 1;
  return {
    stroke: cssColor(color) ?? "#000000",
    strokeWidth: width,
    strokeDasharray: dashArray(style, width, width),
    strokeLinecap: lineCapOf(style, lineCap),
    strokeLinejoin: lineJoin,
    vectorEffect: "non-scaling-stroke",
  };
}

/** The border around a box; CSS knows only one kind of dashes. */
export const outlineBorder = (outline: Pick<SlideOutline, "style" | "width" | "color">): string => {
  const { width, style, color } = outline;
  const drawn = style === "solid" || style === "dotted" ? style : "dashed";
  return `${width}px ${drawn} ${cssColor(color) ?? "#000000"}`;
};
