import { hexOf, normalizeThemeColorKey } from "#protocol/slides/themeColors.ts";
import type { Fill, Ink } from "./writer/settings.ts";

/**
 * Colours as office files have them: six digits in capitals. What can't be read is another colour in each place, as the
 * page draws it there.
 */

const UNREADABLE = "333333";

/** The colour of anything that an exporter writes. */
export function toPptxColor(text: string | undefined): string {
  return digitsOf(text ?? "") ?? functionalOf(text ?? "") ?? UNREADABLE;
}

function digitsOf(text: string): string | undefined {
  const trimmed = text.trim();
  const short = /^#([\da-f]{3})[\da-f]?$/i.exec(trimmed)?.[1];
  if (short) return short.replace(/./g, "$&$&").toUpperCase();
  return /^(?:#([\da-f]{6})(?:[\da-f]{2})?|([\da-f]{6}))$/i
    .exec(trimmed)
    ?.slice(1)
    .find(Boolean)
    ?.toUpperCase();
}

function functionalOf(text: string): string | undefined {
  const channels = /rgba?\(\s*(\d+)\s*,\s*(\d+)\s*,\s*(\d+)/.exec(text)?.slice(1).map(Number);
  if (channels) return hexOf(channels).slice(1).toUpperCase();
  const [hue, saturation, lightness] =
    /hsla?\(\s*([\d.]+)(?:deg)?\s*,?\s*([\d.]+)%\s*,?\s*([\d.]+)%/.exec(text)?.slice(1).map(Number) ?? [];
  if (hue === undefined || saturation === undefined || lightness === undefined) return undefined;
  const [s, l] = [saturation / 100, lightness / 100];
  const reach = s * Math.min(l, 1 - l);
  const rgb = [0, 8, 4].map((offset) => {
    const at = (offset + hue / 30) % 12;
    return (l - reach * Math.max(Math.min(at - 3, 9 - at, 1), -1)) * 255;
  });
  return hexOf(rgb).slice(1).toUpperCase();
}

/** How much of what is behind it a colour covers. */
export function colorAlpha(text: string | undefined): number {
  if (!text) return 1;
  const said = /rgba?\([^,)]*,[^,)]*,[^,)]*,\s*([\d.]+)\s*\)/i.exec(text)?.[1];
  if (said !== undefined) return Number.isFinite(Number(said)) ? Math.min(1, Math.max(0, Number(said))) : 1;
  const digits = /^#(?:[\da-f]{3}([\da-f])|[\da-f]{6}([\da-f]{2}))$/i.exec(text.trim());
  const alpha = digits?.[1]?.repeat(2) ?? digits?.[2];
  return alpha ? parseInt(alpha, 16) / 255 : 1;
}

/** The colour of a style within a text. Nothing for names, so that what is around them holds. */
export function cssColorToHex(text: string | undefined): string | undefined {
  const trimmed = text?.trim();
  if (!trimmed) return undefined;
  if (trimmed.startsWith("#")) return trimmed;
  const parts = /^rgba?\(\s*(\d+)\s*,\s*(\d+)\s*,\s*(\d+)\s*(?:[,/]\s*([\d.]+)(%?)\s*)?\)$/i.exec(trimmed);
  if (!parts) return undefined;
  const hex = hexOf(parts.slice(1, 4).map(Number));
  const alpha = parts[4] === undefined ? 1 : Number(parts[4]) / (parts[5] ? 100 : 1);
  return Number.isFinite(alpha) && alpha < 1
    ? `${hex}${Math.round(alpha * 255)
        .toString(16)
        .padStart(2, "0")}`
    : hex;
}

export const toTransparency = (alpha: number): number | undefined =>
  alpha < 1 ? Math.round((1 - Math.max(0, alpha)) * 100) : undefined;

/** A fill with its transparency; nothing for what covers nothing, or is no colour. */
export function fillWithAlpha(color: string | undefined): Fill | undefined {
  if (!color || /^(?:transparent|none)$/i.test(color.trim())) return undefined;
  if (!digitsOf(color) && !functionalOf(color)) return undefined;
  return { color: toPptxColor(color), transparency: toTransparency(colorAlpha(color)) };
}

/** The colour of letters: the theme's where a key names one. */
export function runColor(color: string | undefined, themeKey: string | undefined): Fill {
  const scheme = toSchemeColorKey(themeKey);
  const ink: Ink = scheme ? { scheme } : toPptxColor(color);
  return { color: ink, transparency: scheme ? undefined : toTransparency(colorAlpha(color)) };
}

// ---- For corrections of the file

/** The key of a place in the theme, as office files name it. */
export function toSchemeColorKey(alias: string | undefined): string | undefined {
  const name = alias?.trim().toLowerCase();
  if (name === "11") return "hlink";
  if (name === "12") return "folHlink";
  const key = normalizeThemeColorKey(name);
  return key === "folhlink" ? "folHlink" : key;
}

const BLACK = "000000";

export function toHexColor(text: string | undefined): string {
  const digits = (text ?? "").trim().replace(/^#/, "");
  if (/^[\da-f]{3}$/i.test(digits)) return digits.replace(/./g, "$&$&").toUpperCase();
  if (/^[\da-f]{6}/i.test(digits)) return digits.slice(0, 6).toUpperCase();
  const channels = /^rgba?\(\s*(\d+)\s*,\s*(\d+)\s*,\s*(\d+)/i.exec(digits)?.slice(1).map(Number);
  return channels ? hexOf(channels).slice(1).toUpperCase() : BLACK;
}

export function parseColorWithAlpha(text: string | undefined): { hex: string; alpha?: number } {
  const trimmed = (text ?? "").trim();
  const short = /^#([\da-f]{3})[\da-f]$/i.exec(trimmed)?.[1];
  const hex = toHexColor(short ? `#${short}` : trimmed);
  const isGiven = /^(?:#(?:[\da-f]{4}|[\da-f]{8})|rgba?\([^)]*\))$/i.test(trimmed);
  const alpha = isGiven ? colorAlpha(trimmed) : 1;
  const isFunctional = /^rgba?\((?:[^,]*,){3}/i.test(trimmed);
  return alpha < 1 || isFunctional ? { hex, alpha } : { hex };
}
