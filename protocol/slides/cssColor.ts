import { hexOf, normalizeHexColor } from "./themeColors.ts";

/** "#" and six digits; nothing for names and whatever else isn't written in numbers. */
export function parseCssColorToHex(text: string): string | undefined {
  const hex = normalizeHexColor(text);
  if (hex) return hex;
  const parts = /^hsla?\(([^)]*)\)$/i
    .exec(text.trim())?.[1]
    ?.split(/[\s,/]+/)
    .filter(Boolean);
  if (!parts || parts.length < 3) {
    // rgb() with spaces in place of commas
    const spaced = /^rgba?\(([^),]*)\)$/i
      .exec(text.trim())?.[1]
      ?.trim()
      .split(/[\s/]+/);
    return spaced && spaced.length >= 3
      ? normalizeHexColor(`rgb(${spaced.slice(0, 3).join(",")})`)
      : undefined;
  }
  const [hue = NaN, saturation = NaN, lightness = NaN] = parts.map(parseFloat);
  if (![hue, saturation, lightness].every(Number.isFinite)) return undefined;
  return hexOf(channelsOf(hue, bounded(saturation), bounded(lightness)));
}

const bounded = (percent: number) => Math.min(100, Math.max(0, percent)) / 100;

function channelsOf(hue: number, saturation: number, lightness: number): number[] {
  const reach = saturation * Math.min(lightness, 1 - lightness);
  return [0, 8, 4].map((offset) => {
    const at = (((offset + hue / 30) % 12) + 12) % 12;
    return 255 * (lightness - reach * Math.max(-1, Math.min(at - 3, 9 - at, 1)));
  });
}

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
