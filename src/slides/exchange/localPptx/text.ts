/*
 * Turns the words of a shape's markup into HTML, and reads the look of its first words as defaults
 * for the whole element. paragraphsToHtml walks the paragraphs, gathers list items, and leaves the
 * words to runsToHtml, which adds a styled span where a run says something of its own. Both ways
 * read colours through solidColor, so a run and the default resolve the same scheme name alike.
 * Words are decoded from XML before they are escaped for HTML, and that order has to stay.
 */
import { escapeHtml } from "#protocol/docs/escape.ts";
import { PAGE_NUMBER_MARK } from "#protocol/slides/text.ts";
import { roundTo } from "#protocol/slides/units.ts";
import { unescapeXml } from "#protocol/unescapeXml.ts";
import { attributeOf, elementIn, elementsIn, hasElement, innerOf, tagOf, wholeNumber } from "./markup.ts";
import { type ColorMap, resolveSchemeColor, type ThemeFontNames } from "./theme.ts";

/**
 * What the markup doesn't say is left out, so that callers can fill in their own defaults.
 */
export interface DefaultTextStyle {
  /** The size of letters in pixels, where none is given. */
  defaultFontSize?: number;
  defaultColor?: string;
  defaultFontName?: string;
}

/** How the first words of a shape look. */
export function parseDefaultTextStyle(
  markup: string,
  colors: ColorMap,
  fonts: ThemeFontNames,
): DefaultTextStyle {
  // Only the first a:rPr counts. Without one, size and colour stay unset, but a typeface may still
  // be found elsewhere in the markup.
  const run = elementIn(markup, "a:rPr") ?? "";
  // Hundredths of a point: "1800" is 18 pt, and 18 × 96 / 72 gives 24 pixels.
  const size = wholeNumber(tagOf(run), "sz");
  const color = solidColor(run, colors);
  const face = typefaceIn(run) ?? typefaceIn(markup);
  const font = face && themeFont(face, fonts);
  return {
    ...(size && { defaultFontSize: Math.round((size / 100) * (96 / 72)) }),
    ...(color && { defaultColor: color }),
    ...(font && { defaultFontName: font }),
  };
}

/**
 * The Latin face goes first; an empty typeface is skipped, so that the East Asian one gets its
 * turn.
 */
const typefaceIn = (markup: string) =>
  ["a:latin", "a:ea"].map((name) => attributeOf(elementIn(markup, name), "typeface")).find(Boolean);

/** "+mj-lt" stands for the theme's font of headings. */
function themeFont(face: string, fonts: ThemeFontNames): string | undefined {
  const names: Readonly<Record<string, string | undefined>> = {
    "+mn-lt": fonts.fontName,
    "+mn-ea": fonts.eastAsianFontName,
    "+mj-lt": fonts.majorLatin,
    "+mj-ea": fonts.majorEastAsian,
  };
  // A "+" name missing from the table gives undefined, so the caller's default font applies. Other
  // names pass unchanged.
  return face.startsWith("+") ? names[face] : face;
}

/** A colour that directly fills the words. */
function solidColor(run: string, colors: ColorMap): string | undefined {
  // The colour has to come first inside a:solidFill. Case is ignored here, hence the lowering
  // below.
  const [, kind, value] = /<a:solidFill>\s*<a:(srgbClr|schemeClr)\s[^>]*?val="([^"]*)"/i.exec(run) ?? [];
  if (!kind || !value) return undefined;
  return kind.toLowerCase() === "srgbclr" ? `#${value}` : resolveSchemeColor(value, colors);
}

/**
 * An alignment that isn't listed gives no text-align at all.
 */
const ALIGNS: Readonly<Record<string, string>> = {
  l: "left",
  ctr: "center",
  r: "right",
  just: "justify",
  dist: "justify",
};

/** Paragraphs as HTML; "" where there are no words. */
export function paragraphsToHtml(markup: string, colors: ColorMap): string {
  const paragraphs = elementsIn(markup, "a:p");
  // Markup may hold runs without a paragraph around them. They get a single one, and "" stays "".
  if (paragraphs.length === 0) {
    const runs = runsToHtml(markup, colors);
    return runs && `<p>${runs}</p>`;
  }
  let html = "";
  // List paragraphs in a row wait here until something else ends the list. Two bullets and then a
  // plain paragraph give one ul with two items, followed by a p.
  let items = "";
  const endList = () => {
    if (items) html += `<ul>${items}</ul>`;
    items = "";
  };
  for (const paragraph of paragraphs) {
    const about = elementIn(paragraph, "a:pPr") ?? "";
    const style = paragraphStyle(about);
    const runs = runsToHtml(innerOf(paragraph), colors);
    const attribute = style && ` style="${style}"`;
    if (hasElement(about, "a:buChar") || hasElement(about, "a:buAutoNum")) {
      items += `<li${attribute}>${runs}</li>`;
      continue;
    }
    // The waiting list has to be written before this paragraph, or the order of the text would
    // change. A paragraph without words still gives an empty p, so blank lines remain.
    endList();
    html += `<p${attribute}>${runs}</p>`;
  }
  // Without this call, a list at the end of the text would be lost.
  endList();
  return html;
}

function paragraphStyle(about: string): string {
  const align = ALIGNS[attributeOf(tagOf(about), "algn") ?? ""];
  // Points come in hundredths, so 600 becomes 6pt. Spacing given in another way than a:spcPts
  // counts as 0 and isn't written.
  const space = (name: string) =>
    (wholeNumber(elementIn(elementIn(about, name) ?? "", "a:spcPts"), "val") ?? 0) / 100;
  const [before, after] = [space("a:spcBef"), space("a:spcAft")];
  return [
    align && `text-align: ${align}`,
    before > 0 && `margin-top: ${roundTo(before, 2)}pt`,
    after > 0 && `margin-bottom: ${roundTo(after, 2)}pt`,
  ]
    .filter(Boolean)
    .join("; ");
}

function runsToHtml(markup: string, colors: ColorMap): string {
  return elementsIn(markup, "a:r|a:fld|a:br")
    .map((run) => {
      if (run.startsWith("<a:br")) return "<br>";
      // Escaping text that is still encoded would show its entities as letters.
      const words = escapeHtml(unescapeXml(innerOf(elementIn(run, "a:t") ?? "")));
      // A slide number is marked, so that it can be told from typed digits; other fields keep just
      // the words they hold.
      const isPageNumber = run.startsWith("<a:fld") && attributeOf(tagOf(run), "type") === "slidenum";
      const text = isPageNumber ? `<span ${PAGE_NUMBER_MARK}="true">${words}</span>` : words;
      // The style goes around the mark of a page number, and a run without words gets no span.
      const style = runStyleToCss(elementIn(run, "a:rPr") ?? "", colors);
      return style && text ? `<span style="${escapeHtml(style)}">${text}</span>` : text;
    })
    .join("");
}

/**
 * Writes colour, bold, italic and underline, and gives "" for a run with none of them.
 */
function runStyleToCss(run: string, colors: ColorMap): string {
  const tag = tagOf(run);
  const color = solidColor(run, colors);
  // "none" turns the line off; every other kind becomes a plain underline.
  const underline = attributeOf(tag, "u");
  return [
    color && `color: ${color}`,
    attributeOf(tag, "b") === "1" && "font-weight: bold",
    attributeOf(tag, "i") === "1" && "font-style: italic",
    underline && underline !== "none" && "text-decoration: underline",
  ]
    .filter(Boolean)
    .join("; ");
}
