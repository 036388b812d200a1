const NAMED = /^[a-z]{3,30}$/i;
const FUNCTION = /^(?:rgb|hsl|hwb|lab|lch|oklab|oklch)a?\([\d\s.,%/+\-a-z]*\)$/i;

/**
 * A colour from a deck, for a style. Whatever else somebody has written there, which could load something or end the
 * style, is none.
 */
export function cssColor(value: unknown): string | undefined {
  if (typeof value !== "string") return undefined;
  const color = value.trim();
  const isColor =
    /^#(?:[\da-f]{3,4}|[\da-f]{6}|[\da-f]{8})$/i.test(color) || NAMED.test(color) || FUNCTION.test(color);
  return isColor ? color : undefined;
}
