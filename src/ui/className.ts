import { extendTailwindMerge } from "tailwind-merge";

/**
 * Joins class names. Of two classes for the same thing the last one wins, so that a caller's `className` can
 * change any control: `cx("px-3 text-sm", wide && "px-6", className)`.
 */
export const cx = extendTailwindMerge({
  extend: {
    theme: {
      text: ["2xs"],
      radius: ["control", "card", "sheet", "dialog"],
      shadow: ["raised", "floating"],
    },
  },
});
