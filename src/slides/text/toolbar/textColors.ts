/*
 * Fixed lists of colours for the pickers of the text toolbar. The theme's list holds keys of
 * places, so what a choice looks like depends on the theme, while the other two hold concrete hex
 * values. Names are translation keys, and the order of each list is plain data.
 */
import type { ThemeColorKey } from "#protocol/slides/themeColors.ts";
import type { TextKey } from "#src/locales/textKey.ts";

export interface NamedColor {
  name: TextKey;
  /** The colour's value; "" takes the colour away. */
  color: string;
}

/** The places of the theme that people choose from, in their order. */
export const THEME_SLOTS = [
  { slot: "bg1", name: "kivslide:color.background1" },
  { slot: "tx1", name: "kivslide:color.text1" },
  { slot: "bg2", name: "kivslide:color.background2" },
  { slot: "tx2", name: "kivslide:color.text2" },
  { slot: "accent1", name: "kivslide:color.accent1" },
  { slot: "accent2", name: "kivslide:color.accent2" },
  { slot: "accent3", name: "kivslide:color.accent3" },
  { slot: "accent4", name: "kivslide:color.accent4" },
  { slot: "accent5", name: "kivslide:color.accent5" },
  { slot: "accent6", name: "kivslide:color.accent6" },
] as const satisfies { slot: ThemeColorKey; name: TextKey }[];

/**
 * Strong colours for the letters themselves. The entry with the empty value stands first and takes
 * the letters' own colour away instead of setting one.
 */
export const TEXT_COLORS: readonly NamedColor[] = [
  { name: "kivslide:color.default", color: "" },
  { name: "kivslide:color.black", color: "#000000" },
  { name: "kivslide:color.gray", color: "#6b7280" },
  { name: "kivslide:color.white", color: "#ffffff" },
  { name: "kivslide:color.red", color: "#c0392b" },
  { name: "kivslide:color.orange", color: "#c8642b" },
  { name: "kivslide:color.yellow", color: "#b58a14" },
  { name: "kivslide:color.green", color: "#2f7d4f" },
  { name: "kivslide:color.blue", color: "#2563a8" },
  { name: "kivslide:color.purple", color: "#7a4fa3" },
  { name: "kivslide:color.pink", color: "#b8437c" },
];

/**
 * Pale tints for behind the letters, under names that the text colours use too: red is #fad4cf
 * here and #c0392b there, so a name tells a colour only together with its list. Black and white
 * aren't among them.
 */
export const HIGHLIGHT_COLORS: readonly NamedColor[] = [
  { name: "kivslide:color.none", color: "" },
  { name: "kivslide:color.gray", color: "#e5e7eb" },
  { name: "kivslide:color.red", color: "#fad4cf" },
  { name: "kivslide:color.orange", color: "#fbdcc4" },
  { name: "kivslide:color.yellow", color: "#fdeeb0" },
  { name: "kivslide:color.green", color: "#cdebd5" },
  { name: "kivslide:color.blue", color: "#cfe2f7" },
  { name: "kivslide:color.purple", color: "#e3d6f2" },
  { name: "kivslide:color.pink", color: "#f8d3e4" },
];
