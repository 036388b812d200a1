import type { CanvasTheme } from "../engine/types.ts";
import { CHOICE_COLOR_HEX_MAP, hexToRgb, normalizeHexColor, type Rgb, rgbToHex } from "#src/ui/colors.ts";

/** A name of the palette, "#" with three or six digits, or rgb(…); any alpha is dropped. */
export function resolveColour(color: string): Rgb | undefined {
  const text = color.trim();
  if (Object.hasOwn(CHOICE_COLOR_HEX_MAP, text)) return hexToRgb(CHOICE_COLOR_HEX_MAP[text]!);
  if (/^#(.{3}|.{6})$/.test(text) && normalizeHexColor(text)) return hexToRgb(text);
  const channels = /^rgba?\(([^)]*)\)$/i.exec(text)?.[1]?.split(",").slice(0, 3).map(Number.parseFloat);
  if (channels?.length !== 3 || channels.some(Number.isNaN)) return undefined;
  const [r, g, b] = channels.map((channel) => Math.min(255, Math.max(0, Math.round(channel)))) as [
    number,
    number,
    number,
  ];
  return { r, g, b };
}

/** Darker on a light page, lighter on a dark one; a colour that isn't understood stays. */
export function tintForTheme(color: string, themeKey: CanvasTheme["themeKey"]): string {
  const rgb = resolveColour(color);
  if (!rgb) return color;
  const [goal, share] = themeKey === "light" ? [0, 0.45] : [255, 0.35];
  const tint = (channel: number) => channel + (goal - channel) * share;
  return rgbToHex({ r: tint(rgb.r), g: tint(rgb.g), b: tint(rgb.b) });
}

/** A person has the colour of their avatar, on which white is legible; names of the palette are made so. */
export const collaboratorColour = (color: string, themeKey: CanvasTheme["themeKey"]): string =>
  Object.hasOwn(CHOICE_COLOR_HEX_MAP, color) ? tintForTheme(color, themeKey) : color;
