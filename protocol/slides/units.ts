import type { SlideElement } from "./model.ts";

const EMU_PER_PIXEL = 9525;
const POINTS_PER_INCH = 72;
const PIXELS_PER_INCH = 96;

/** Office files measure in EMU. */
export const emuToPx = (emu: number): number => emu / EMU_PER_PIXEL;
export const pxToPt = (pixels: number): number => (pixels / PIXELS_PER_INCH) * POINTS_PER_INCH;
export const ptToPx = (points: number): number => (points / POINTS_PER_INCH) * PIXELS_PER_INCH;
export const pxToInch = (pixels: number): number => pixels / PIXELS_PER_INCH;

/** 0 for what is no number. Halves go up, and nothing becomes -0. */
export function roundTo(value: number, decimals = 3): number {
  if (!Number.isFinite(value)) return 0;
  const factor = 10 ** decimals;
  const scaled = value * factor;
  // beyond what can be counted there are no decimals to lose
  return Number.isFinite(scaled) ? Math.round(scaled) / factor + 0 : value;
}

/**
 * How large the letters of an element are, in points: as people see it, and as files for other programs have it. A deck
 * itself counts points in text boxes and pixels in shapes.
 */
export function pointsOf(element: SlideElement): number | undefined {
  if (element.type === "text") return element.defaultFontSize;
  return element.type === "shape" && element.text
    ? roundTo(pxToPt(element.text.defaultFontSize), 2)
    : undefined;
}

/** The same way back: what `defaultFontSize` of this element, or of its text, becomes. */
export const sizeFrom = (points: number, { type }: Pick<SlideElement, "type">): number =>
  type === "shape" ? roundTo(ptToPx(points), 2) : points;
