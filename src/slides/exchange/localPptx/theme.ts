/*
 * Reads the colours and fonts of a theme's markup and offers them in two forms. parseThemePart
 * gives a map from scheme names to colours, which shapes and texts look up by resolveSchemeColor,
 * together with the font names. themeToSlideTheme turns that result into the deck's own theme and
 * fills gaps from the defaults. Whatever can't be read is left out of the first form, since the
 * fallbacks of both rely on a missing key.
 */
import type { SlideTheme } from "#protocol/slides/model.ts";
import { DEFAULT_KEY_COLORS, defaultThemeColors } from "#protocol/slides/themeColors.ts";
import { attributeOf, elementIn } from "./markup.ts";

/** "accent1" and so on, as "#" with six digits. */
export type ColorMap = Readonly<Record<string, string>>;

export interface ThemeFontNames {
  /** The font of all text but headings. */
  fontName?: string;
  eastAsianFontName?: string;
  majorLatin?: string;
  majorEastAsian?: string;
}

export interface ParsedTheme extends ThemeFontNames {
  colors: ColorMap;
}

/**
 * The names of the elements within a:clrScheme, which also become the keys of the map.
 */
const SLOTS = "dk1 lt1 dk2 lt2 accent1 accent2 accent3 accent4 accent5 accent6 hlink folHlink".split(" ");
/**
 * Shapes may name a colour by its role, while the scheme stores it under its slot. The pairing is
 * fixed here.
 */
const ALIASES = { bg1: "lt1", bg2: "lt2", tx1: "dk1", tx2: "dk2" };

const withAliases = (colors: Record<string, string>): ColorMap => {
  // An alias is added only where its slot has a colour: with dk1 missing there is no tx1 either,
  // and resolveSchemeColor goes on to black.
  const aliases = Object.entries(ALIASES).filter(([, slot]) => colors[slot]);
  return { ...colors, ...Object.fromEntries(aliases.map(([name, slot]) => [name, colors[slot]!])) };
};

/** Where a file has no theme. */
export const DEFAULT_SCHEME: ColorMap = withAliases({
  dk1: "#000000",
  lt1: "#ffffff",
  dk2: DEFAULT_KEY_COLORS.tx2,
  lt2: DEFAULT_KEY_COLORS.bg2,
  ...Object.fromEntries(defaultThemeColors.map((color, at) => [`accent${at + 1}`, color])),
  hlink: DEFAULT_KEY_COLORS.hlink,
  folHlink: DEFAULT_KEY_COLORS.folhlink,
});

/** A colour's value by its name in the scheme, also of one that no scheme knows. */
export const resolveSchemeColor = (name: string, colors: ColorMap): string =>
  colors[name] ?? colors["tx1"] ?? "#000000";

export function parseThemePart(markup: string): ParsedTheme {
  // A theme without a scheme gives an empty map instead of failing.
  const scheme = elementIn(markup, "a:clrScheme") ?? "";
  const colors: Record<string, string> = {};
  for (const slot of SLOTS) {
    const said = elementIn(scheme, `a:${slot}`) ?? "";
    // A system colour has a name for its value, so the digits last seen for it are taken from
    // lastClr: "000000" gives "#000000".
    const color =
      sixDigits(attributeOf(elementIn(said, "a:srgbClr"), "val")) ??
      sixDigits(attributeOf(elementIn(said, "a:sysClr"), "lastClr"));
    if (color) colors[slot] = color;
  }
  // An empty typeface, or one of spaces only, counts as not given.
  const face = (fonts: string, name: string) =>
    attributeOf(elementIn(elementIn(markup, fonts) ?? "", name), "typeface")?.trim() || undefined;
  const fonts = {
    fontName: face("a:minorFont", "a:latin"),
    eastAsianFontName: face("a:minorFont", "a:ea"),
    majorLatin: face("a:majorFont", "a:latin"),
    majorEastAsian: face("a:majorFont", "a:ea"),
  };
  // Keys without a name are dropped rather than kept as undefined.
  const named = Object.entries(fonts).filter(([, name]) => name !== undefined);
  return { colors: withAliases(colors), ...(Object.fromEntries(named) as ThemeFontNames) };
}

/**
 * Takes exactly six hex digits and keeps their case; "FFF" or a colour's name gives undefined.
 */
const sixDigits = (value: string | undefined) =>
  value && /^[\da-f]{6}$/i.test(value) ? `#${value}` : undefined;

export const DEFAULT_THEME: SlideTheme = {
  backgroundColor: "#ffffff",
  themeColors: [...defaultThemeColors],
  fontColor: "#333333",
  fontName: "Microsoft YaHei",
};

export function themeToSlideTheme({ colors, fontName }: ParsedTheme): SlideTheme {
  // These four have no default here, so a colour that is missing is left out of the theme.
  const others = {
    bg2Color: colors["lt2"],
    tx2Color: colors["dk2"],
    hlinkColor: colors["hlink"],
    folHlinkColor: colors["folHlink"],
  };
  // The accents go by position: the first theme colour is accent1, and each one missing keeps the
  // default of its place. The map makes a new array, so DEFAULT_THEME isn't changed.
  return {
    backgroundColor: colors["lt1"] ?? DEFAULT_THEME.backgroundColor,
    themeColors: DEFAULT_THEME.themeColors.map((color, at) => colors[`accent${at + 1}`] ?? color),
    fontColor: colors["dk1"] ?? DEFAULT_THEME.fontColor,
    fontName: fontName ?? DEFAULT_THEME.fontName,
    ...Object.fromEntries(Object.entries(others).filter(([, color]) => color)),
  };
}
