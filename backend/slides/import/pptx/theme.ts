import type { ThemeFonts } from "#protocol/api/slide.ts";
import type { SlideTheme } from "#protocol/slides/model.ts";
import { DEFAULT_KEY_COLORS } from "#protocol/slides/themeColors.ts";
import { colorIn, type Palette } from "./colors.ts";
import { child, textOf, type XmlNode } from "./xml.ts";

/** What a master says for all pages that follow it. */
export interface Theme {
  palette: Palette;
  fonts: ThemeFonts;
  /** Lists of fills, lines and backgrounds, which shapes name by their places. */
  formats: XmlNode | undefined;
}

const SLOTS = ["dk1", "lt1", "dk2", "lt2", "accent1", "accent2", "accent3", "accent4", "accent5", "accent6"];
const LINKS = ["hlink", "folHlink"];
const STANDARD: Readonly<Record<string, string>> = {
  dk1: "#000000",
  lt1: "#ffffff",
  dk2: DEFAULT_KEY_COLORS.tx2,
  lt2: DEFAULT_KEY_COLORS.bg2,
  folHlink: DEFAULT_KEY_COLORS.folhlink,
};
/** The theme's colours for a page's, where no map says them. */
const PLACES = { bg1: "lt1", tx1: "dk1", bg2: "lt2", tx2: "dk2" };

/** `map` is the master's: which colour of the theme its text and background have. */
export function readTheme(xml: XmlNode | undefined, map: XmlNode | undefined): Theme {
  const scheme = child(xml, "themeElements/clrScheme");
  const palette = new Map<string, string>();
  for (const slot of [...SLOTS, ...LINKS]) {
    const standard = STANDARD[slot] ?? DEFAULT_KEY_COLORS[slot as keyof typeof DEFAULT_KEY_COLORS];
    palette.set(slot, colorIn(child(scheme, slot), palette)?.color ?? standard);
  }
  const fonts = child(xml, "themeElements/fontScheme");
  const face = (path: string) => textOf(child(fonts, path), "typeface")?.trim() || undefined;
  const found = {
    major_latin: face("majorFont/latin"),
    major_ea: face("majorFont/ea") ?? scriptFace(child(fonts, "majorFont")),
    minor_latin: face("minorFont/latin"),
    minor_ea: face("minorFont/ea") ?? scriptFace(child(fonts, "minorFont")),
  };
  return {
    palette: mapped(palette, map),
    fonts: Object.fromEntries(Object.entries(found).filter(([, name]) => name)),
    formats: child(xml, "themeElements/fmtScheme"),
  };
}

/** Themes also list fonts by script; those for Chinese stand where the theme's own eastern font is empty. */
const scriptFace = (fonts: XmlNode | undefined) =>
  textOf(
    fonts?.children.find((each) => each.name === "font" && textOf(each, "script") === "Hans"),
    "typeface",
  );

/** A palette with the names that pages use; a page may have a map of its own. */
export function mapped(palette: Palette, map: XmlNode | undefined, deck?: Palette): Palette {
  const all = new Map(palette);
  for (const [name, slot] of Object.entries({ ...PLACES, ...map?.attributes })) {
    const color = palette.get(slot);
    if (color) all.set(name, color);
  }
  return deck ? Object.assign(all, { deck }) : all;
}

/** A theme as a deck keeps it. */
export function slideTheme({ palette, fonts }: Theme): SlideTheme {
  const color = (name: string) => palette.get(name)!;
  return {
    backgroundColor: color("bg1"),
    fontColor: color("tx1"),
    fontName: fonts.minor_latin ?? fonts.minor_ea ?? "Microsoft YaHei",
    themeColors: SLOTS.slice(4).map(color),
    bg2Color: color("bg2"),
    tx2Color: color("tx2"),
    hlinkColor: color("hlink"),
    folHlinkColor: color("folHlink"),
    ...(fonts.major_latin && { headingFontName: fonts.major_latin }),
  };
}
