/**
 * Texts say how far they stand in by "margin-top" and "padding-left", as office files mean it: before the next line,
 * and where lines begin. In lines that run from top to bottom these are other sides.
 */
const FLOWING: readonly [stored: string, drawn: string][] = [
  ["margin-top", "margin-block-start"],
  ["margin-bottom", "margin-block-end"],
  ["padding-left", "padding-inline-start"],
];

/** A style's declarations, or a single name, as they are drawn. */
export const flowing = (style: string): string =>
  FLOWING.reduce((text, [stored, drawn]) => text.replaceAll(stored, drawn), style);

export const storedFlow = (style: string): string =>
  FLOWING.reduce((text, [stored, drawn]) => text.replaceAll(drawn, stored), style);
