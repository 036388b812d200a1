import { languageFrom, SIGN_FONTS } from "#protocol/language.ts";

/**
 * The fonts for letters that the chosen font lacks, and for all where it isn't there. The first and the last of them are
 * part of the build.
 */
export function fallbackFonts(): string {
  const own = SIGN_FONTS[languageFrom(globalThis.document?.documentElement.lang)];
  return ['"Inter Variable"', own, '"Noto Sans SC"', "sans-serif"].filter(Boolean).join(", ");
}

/**
 * The name of a deck's own face for a font. Under its plain name the face of a stranger's deck would redraw the whole
 * window.
 */
export const deckFaceName = (family: string): string => `deck-${family}`;

const quoted = (family: string) => `"${family.replace(/["\\;{}<>]/g, "")}"`;

/** First the deck's own face, then the font of this machine, then one that looks like it. */
export const fontStack = (family: string | undefined): string | undefined =>
  family ? `${ownFirst(family)}, ${substituteOf(family)}` : undefined;

/** Our own font as narrow as those that most presentations of office programs have: slides.css draws it so. */
const NARROWER: readonly [like: RegExp, face: string][] = [
  [/calibri|candara|corbel/i, "deck-like-calibri"],
  [/arial|helvetica|liberation sans|segoe ui|aptos/i, "deck-like-arial"],
];

const substituteOf = (family: string): string =>
  [NARROWER.find(([like]) => like.test(family))?.[1] ?? kindOfFont(family), fallbackFonts()]
    .filter(Boolean)
    .join(", ");

const MONOSPACE = /mono(?!type)|courier|consolas|menlo|monaco|code|terminal|typewriter|fixed|lucida console/i;
const SERIF =
  /(?<!sans.?)serif|times|georgia|garamond|palatino|baskerville|cambria|constantia|didot|bodoni|century schoolbook|book antiqua|bookman|caslon|roman|minion|playfair|merriweather|simsun|宋|mincho|明朝/i;

/** The kind of a font, by its name alone, since fonts don't tell; nothing for all others. */
export function kindOfFont(family: string): "monospace" | "serif" | undefined {
  if (MONOSPACE.test(family)) return "monospace";
  return SERIF.test(family) ? "serif" : undefined;
}

const ownFirst = (family: string) => `${quoted(deckFaceName(family))}, ${quoted(family)}`;

const GENERIC = /^(?:serif|sans-serif|monospace|cursive|fantasy|system-ui|ui-\w+(?:-\w+)?|inherit)$/i;

/**
 * Stands for the fonts behind the chosen one. No font has this name; what stands behind it is drawn, but not part of
 * the text.
 */
const ELSE = "deck-else";

/** A list of fonts from a text, as it is drawn. */
export function drawnFontFamily(families: string): string {
  const names = families
    .split(",")
    .map((name) => name.trim().replace(/^["']|["']$/g, ""))
    .filter(Boolean);
  const drawn = names.map((name) => (GENERIC.test(name) ? name : ownFirst(name)));
  const hasLast = names.length === 0 || names.some((name) => GENERIC.test(name));
  return [...drawn, ...(hasLast ? [] : [ELSE, substituteOf(names[0]!)])].join(", ");
}

/** The same way back: what the text itself says. */
export const storedFontFamily = (drawn: string): string =>
  drawn
    .replace(new RegExp(`\\s*,\\s*["']?${ELSE}\\b.*$`, "s"), "")
    .replace(/(["']?)deck-[^,"']*\1\s*,\s*/g, "")
    .trim();
