/** Of letters that the chosen font lacks, and where it isn't there at all. Both are part of the build. */
export const FALLBACK_FONTS = `"Inter Variable", "Noto Sans SC", sans-serif`;

/**
 * The name of a deck's own face for a font. Under its plain name the face of a stranger's deck would redraw the whole
 * window.
 */
export const deckFaceName = (family: string): string => `deck-${family}`;

const quoted = (family: string) => `"${family.replace(/["\\;{}<>]/g, "")}"`;

/** First the deck's own face, then the font of this machine. */
export const fontStack = (family: string | undefined): string | undefined =>
  family ? `${ownFirst(family)}, ${FALLBACK_FONTS}` : undefined;

const ownFirst = (family: string) => `${quoted(deckFaceName(family))}, ${quoted(family)}`;

const GENERIC = /^(?:serif|sans-serif|monospace|cursive|fantasy|system-ui|ui-\w+(?:-\w+)?|inherit)$/i;

/** A list of fonts from a text, as it is drawn. */
export function drawnFontFamily(families: string): string {
  const names = families
    .split(",")
    .map((name) => name.trim().replace(/^["']|["']$/g, ""))
    .filter(Boolean);
  return names.map((name) => (GENERIC.test(name) ? name : ownFirst(name))).join(", ");
}

/** The same way back: what the text itself says. */
export const storedFontFamily = (drawn: string): string =>
  drawn.replace(/(["']?)deck-[^,"']*\1\s*,\s*/g, "").trim();
