import type { EmbeddedFont, ThemeFonts } from "#protocol/api/slide.ts";
import type { Presentation, SlideElement, SlideFont, SlideFonts, SlidePage } from "#protocol/slides/model.ts";
import { isRecord } from "#protocol/values.ts";
import { createLogger } from "#src/services/log.ts";
import { STORED_ASSET } from "../elements/assets.ts";
import { deckFaceName, fontStack } from "../elements/fonts.ts";

const log = createLogger("Norvane Slides");

// ---- Fonts that a deck brings along

export const NO_FONTS: SlideFonts = { embeddedFonts: [], themeFonts: {} };

/** The fonts that are needed here, of those that a deck brings along. */
export function fontsFor(
  { elements }: Pick<SlidePage, "elements">,
  { embeddedFonts } = NO_FONTS,
): SlideFont[] {
  const names = new Set(namesIn(elements).map((name) => name.toLowerCase()));
  return embeddedFonts.filter(({ name }) => names.has(normalizeFontName(name).toLowerCase()));
}

/** A deck's fonts with those of `more` that it lacks; the same object where there are none. */
export function withFonts(fonts: SlideFonts, more: readonly SlideFont[]): SlideFonts {
  const known = new Set(fonts.embeddedFonts.map(keyOf));
  const missing = more.filter((font) => !known.has(keyOf(font)));
  return missing.length > 0 ? { ...fonts, embeddedFonts: [...fonts.embeddedFonts, ...missing] } : fonts;
}

/** The fonts that somebody else says to be stored. */
export const projectFonts = (list: unknown): SlideFont[] =>
  normalizeEmbeddedFonts(
    Array.isArray(list) ? list.map((font) => isRecord(font) && { ...font, oss_url: font["src"] }) : [],
  ).flatMap(({ name, style, format, oss_url: src = "" }) =>
    src.startsWith(STORED_ASSET) ? [{ name, style, format, src }] : [],
  );

type FontStyle = EmbeddedFont["style"];

/** The formats of fonts that `@font-face` knows. */
const FORMATS: Readonly<Record<string, { format: string; type: string }>> = {
  truetype: { format: "truetype", type: "font/ttf" },
  opentype: { format: "opentype", type: "font/otf" },
  woff: { format: "woff", type: "font/woff" },
  woff2: { format: "woff2", type: "font/woff2" },
};
const OTHER_NAMES: Readonly<Record<string, string>> = { ttf: "truetype", otf: "opentype" };

function resolveFontFormat(format: unknown): { format: string; type: string } {
  const name = text(format)
    .toLowerCase()
    .replace(/^\.|^font\//, "");
  return FORMATS[OTHER_NAMES[name] ?? name] ?? FORMATS["truetype"]!;
}

export const normalizeFontName = (name: unknown): string =>
  text(name)
    .replace(/^["']|["']$/g, "")
    .trim();

function normalizeFontStyle(style: unknown): FontStyle {
  const name = text(style)
    .toLowerCase()
    .replace(/[\s_-]/g, "");
  if (name === "bold" || name === "italic" || name === "bolditalic") return name;
  return "regular";
}

const text = (value: unknown) => (typeof value === "string" ? value.trim() : "");

/** The fonts that a server or a file names: each once, and none without its file. */
export function normalizeEmbeddedFonts(list: unknown): EmbeddedFont[] {
  const fonts = new Map<string, EmbeddedFont>();
  for (const item of Array.isArray(list) ? (list as unknown[]) : []) {
    if (typeof item !== "object" || item === null) continue;
    const record = item as Record<string, unknown>;
    const name = normalizeFontName(record["name"]);
    const [data_base64, oss_url] = [text(record["data_base64"]), text(record["oss_url"])];
    const style = normalizeFontStyle(record["style"]);
    const key = keyOf({ name, style });
    if (!name || (!data_base64 && !oss_url) || fonts.has(key)) continue;
    const { format } = resolveFontFormat(record["format"]);
    fonts.set(key, { name, style, format, data_base64, ...(oss_url && { oss_url }) });
  }
  return [...fonts.values()];
}

const keyOf = ({ name, style }: Pick<EmbeddedFont, "name" | "style">) => `${name.toLowerCase()}__${style}`;

const openDecks = new Map<object, readonly EmbeddedFont[]>();
let writtenSignature = "";

/**
 * Makes the fonts of an open deck known to the page, under names that nothing but decks uses. `deck` is whoever has them;
 * with an empty list they go away.
 */
export function injectEmbeddedFonts(deck: object, fonts: readonly EmbeddedFont[]): void {
  if (fonts.length > 0) openDecks.set(deck, fonts);
  else openDecks.delete(deck);
  const faces = new Map<string, EmbeddedFont>();
  for (const font of [...openDecks.values()].flat()) faces.set(keyOf(font), font);
  const sorted = [...faces].sort(([one], [other]) => (one < other ? -1 : 1));
  const signature = sorted
    .map(([key, { format, oss_url, data_base64 }]) =>
      oss_url
        ? `${key}:${format}:oss:${oss_url}`
        : `${key}:${format}:${data_base64.length}:${data_base64.slice(0, 24)}`,
    )
    .join("|");
  if (signature === writtenSignature) return;
  writtenSignature = signature;
  styleElement("kivslide-embedded-fonts").textContent = sorted.map(([, font]) => faceOf(font)).join("\n");
  log.info(`Embedded fonts refreshed: ${sorted.length}`);
}

function faceOf({ name, style, format, oss_url, data_base64 }: EmbeddedFont): string {
  const { type } = resolveFontFormat(format);
  const source = oss_url ?? `data:${type};base64,${data_base64}`;
  return `@font-face {
  font-family: ${quoted(deckFaceName(name))};
  font-weight: ${style.startsWith("bold") ? "bold" : "normal"};
  font-style: ${style.endsWith("italic") ? "italic" : "normal"};
  src: url(${quoted(source)}) format("${format}");
  font-display: swap;
}`;
}

/** Names and addresses come from files of others: none gets out of its quotes. */
const quoted = (value: string) => `"${value.replace(/["\\\n\r\f<]/g, "")}"`;

function styleElement(id: string): HTMLElement {
  const known = document.getElementById(id);
  if (known) return known;
  const element = document.createElement("style");
  element.id = id;
  document.head.append(element);
  return element;
}

/**
 * The theme's fonts for the style of what a deck is drawn in. That for eastern letters counts first: it has the western
 * ones, too.
 */
export function themeFontVariables({
  major_ea,
  major_latin,
  minor_ea,
  minor_latin,
}: ThemeFonts): Record<`--${string}`, string | undefined> {
  const stackOf = (...names: (string | undefined)[]) =>
    fontStack(names.map(normalizeFontName).find((name) => name !== ""));
  return {
    "--kivslide-major-font": stackOf(major_ea, major_latin),
    "--kivslide-minor-font": stackOf(minor_ea, minor_latin),
  };
}

// ---- Fonts that a deck names

const collator = new Intl.Collator("zh-Hans");

export const collectPresentationFonts = ({ pages }: Pick<Presentation, "pages">): string[] =>
  [...new Set(pages.flatMap(fontsOnPage))].sort(collator.compare);

/** Everything that a deck names, what it brings along first. */
export function listDocumentFonts(presentation: Presentation): string[] {
  const { embeddedFonts, themeFonts } = presentation.fonts ?? NO_FONTS;
  const { fontName, headingFontName } = presentation.theme;
  const names = [
    ...embeddedFonts.map(({ name }) => name),
    ...Object.values(themeFonts),
    fontName,
    headingFontName,
    ...collectPresentationFonts(presentation),
  ];
  return [...new Set(names.map(normalizeFontName).filter(Boolean))];
}

/** A page that is the same object has the same fonts. */
const known = new WeakMap<SlidePage, readonly string[]>();

function fontsOnPage(page: SlidePage): readonly string[] {
  const before = known.get(page);
  if (before) return before;
  const fonts = namesIn(page.elements);
  known.set(page, fonts);
  return fonts;
}

const namesIn = (elements: readonly SlideElement[]) => [
  ...new Set(elements.flatMap(fontsIn).map(normalizeFontName).filter(Boolean)),
];

function fontsIn(element: SlideElement): (string | undefined)[] {
  if (element.type === "text") return [element.defaultFontName, ...fontsInHtml(element.content)];
  if (element.type === "shape" && element.text)
    return [element.text.defaultFontName, ...fontsInHtml(element.text.content)];
  if (element.type === "table")
    return element.data.flat().flatMap(({ style, richText }) => [style?.fontName, ...fontsInHtml(richText)]);
  return [];
}

/** The fonts that a text names. Only the first one of a list is the one that was meant. */
function fontsInHtml(html = ""): string[] {
  const styles = html.matchAll(/font-family:\s*((?:&quot;|[^;"<>])+)/gi);
  const faces = html.matchAll(/<font[^>]*\sface="([^"]+)"/gi);
  return [...styles, ...faces].map(([, list = ""]) => list.replaceAll("&quot;", '"').split(",")[0]!);
}
