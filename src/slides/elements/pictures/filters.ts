/*
 * Turns a picture's stored filter values into one CSS `filter` string, by way of a table of
 * function names, neutral values and units.
 */
import type { ImageFilter } from "#protocol/slides/model.ts";

const FUNCTIONS: Readonly<Record<ImageFilter, [name: string, neutral: number, unit: string]>> = {
  brightness: ["brightness", 1, ""],
  contrast: ["contrast", 1, ""],
  saturate: ["saturate", 1, ""],
  blur: ["blur", 0, "px"],
  grayscale: ["grayscale", 0, ""],
  invert: ["invert", 0, ""],
  sepia: ["sepia", 0, ""],
  hueRotate: ["hue-rotate", 0, "deg"],
};
const NOTHING = 0.001;

/** The picture's filters as CSS; "" when none of them changes anything. */
export function imageFilterCss(filters: Partial<Record<ImageFilter, number>> | undefined): string {
  // The table's order is the order in the CSS, where each function works on the result of the one
  // before, so moving a row can change the look.
  return Object.entries(FUNCTIONS)
    .flatMap(([filter, [name, neutral, unit]]) => {
      const value = filters?.[filter as ImageFilter];
      const isSeen = value !== undefined && Number.isFinite(value) && Math.abs(value - neutral) > NOTHING;
      return isSeen ? [`${name}(${value}${unit})`] : [];
    })
    .join(" ");
}
