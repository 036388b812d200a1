/*
 * Overwrites colour and font slots in the package's theme part, in a tree that is read once,
 * changed in place and written back, touching a slot only where the part has it and the deck gives
 * a value.
 */
import type { SlideTheme } from "#protocol/slides/model.ts";
import { toHexColor } from "../colors.ts";
import type { OfficePackage } from "../package.ts";
import { childOf, firstIn, xml } from "../xml.ts";

const PART = "ppt/theme/theme1.xml";

/** What the deck says of its colours and fonts; the others stay as they are. */
export function applyThemeToPackage(file: OfficePackage, theme: SlideTheme): void {
  const part = file.read(PART);
  if (!part) return;
  // There are six accent slots at most: a deck with one theme colour changes accent1 alone, and a
  // seventh colour is dropped.
  const colors = {
    dk1: theme.fontColor,
    lt1: theme.backgroundColor,
    dk2: theme.tx2Color,
    lt2: theme.bg2Color,
    ...Object.fromEntries(theme.themeColors.slice(0, 6).map((color, at) => [`accent${at + 1}`, color])),
    hlink: theme.hlinkColor,
    folHlink: theme.folHlinkColor,
  };
  const scheme = firstIn(part, "a:clrScheme");
  for (const [name, color] of Object.entries(colors)) {
    const place = childOf(scheme, `a:${name}`);
    if (place && color) place.children = [xml("a:srgbClr", { val: toHexColor(color) })];
  }
  const fonts = { "a:majorFont": theme.headingFontName, "a:minorFont": theme.fontName };
  for (const [name, font] of Object.entries(fonts))
    for (const script of ["a:latin", "a:ea"]) {
      const place = childOf(firstIn(part, name), script);
      if (place && font) place.attributes["typeface"] = font;
    }
  file.write(PART, part);
}
