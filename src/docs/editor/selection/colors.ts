/*
 * Connects the ids of the shared colours with the names shown for them, and finds the id for a
 * stored value, ignoring the value's case.
 */
import { type ColorSide, WORD_COLORS, type WordColor } from "#protocol/docs/colors.ts";
import type { TextKey } from "#src/locales/textKey.ts";

/**
 * ColorSelector looks up each id of WORD_COLORS here, so a colour added there needs a name here.
 */
export const COLOR_NAMES: Record<WordColor["id"], TextKey> = {
  default: "kivdoc:color.default",
  gray: "kivdoc:color.gray",
  brown: "kivdoc:color.brown",
  orange: "kivdoc:color.orange",
  yellow: "kivdoc:color.yellow",
  green: "kivdoc:color.green",
  blue: "kivdoc:color.blue",
  purple: "kivdoc:color.purple",
  pink: "kivdoc:color.pink",
  red: "kivdoc:color.red",
};

/** The name of a colour, by which the stylesheet knows it. */
export const colorId = (side: ColorSide, value: unknown) =>
  value ? WORD_COLORS.find((entry) => entry[side] === String(value).toLowerCase())?.id : undefined;
