import { hexToRgb, normalizeHexColor, rgbToHsv } from "#src/ui/colors.ts";
import type { TextKey } from "#src/locales/textKey.ts";

/**
 * The colours that people give to words. A document keeps the plain one, which every program reads; on the screen it
 * shows as light or dark as the theme needs (document.css).
 */
export interface DocumentColor {
  id: string;
  nameKey: TextKey;
  /** Null takes the colour away. */
  text: string | null;
  background: string | null;
}

export const DOCUMENT_COLORS = [
  { id: "default", nameKey: "kivdoc:color.default", text: null, background: null },
  { id: "gray", nameKey: "kivdoc:color.gray", text: "#6b6b6b", background: "#ebebeb" },
  { id: "brown", nameKey: "kivdoc:color.brown", text: "#7a4b2a", background: "#f2e6dc" },
  { id: "orange", nameKey: "kivdoc:color.orange", text: "#a14a00", background: "#fde5d2" },
  { id: "yellow", nameKey: "kivdoc:color.yellow", text: "#7a5b00", background: "#f8eec2" },
  { id: "green", nameKey: "kivdoc:color.green", text: "#1f6b43", background: "#d9f0e1" },
  { id: "blue", nameKey: "kivdoc:color.blue", text: "#1f5fa8", background: "#dbe9fb" },
  { id: "purple", nameKey: "kivdoc:color.purple", text: "#6a3fa0", background: "#ebe2f9" },
  { id: "pink", nameKey: "kivdoc:color.pink", text: "#a32b6b", background: "#fbe0ee" },
  { id: "red", nameKey: "kivdoc:color.red", text: "#b0281f", background: "#fcdfdc" },
] as const satisfies readonly DocumentColor[];

type Side = "text" | "background";

/** Its name, by which the stylesheet knows it. */
export const colorId = (side: Side, value: unknown) =>
  value ? DOCUMENT_COLORS.find((entry) => entry[side] === String(value).toLowerCase())?.id : undefined;

/**
 * The one of ours that comes nearest to a colour from elsewhere, which might not be read in the other theme. Black, white
 * and grey are what other pages have without anybody's choice.
 */
export function nearestColor(side: Side, color: string): string | null {
  const named = DOCUMENT_COLORS.find(({ id }) => id === color.trim().toLowerCase());
  if (named) return named[side];
  const hue = hueOf(color);
  if (hue === null) return null;
  const distance = (other: number) => Math.min(Math.abs(other - hue), 360 - Math.abs(other - hue));
  const [nearest] = Object.entries(HUES).toSorted(([, a], [, b]) => distance(a) - distance(b));
  return DOCUMENT_COLORS.find(({ id }) => id === nearest![0])?.[side] ?? null;
}

const HUES = { red: 2, orange: 28, yellow: 52, green: 130, blue: 212, purple: 270, pink: 325 };
const LEAST_SATURATION = 0.2;

/** In degrees; null for what has hardly any colour. */
function hueOf(color: string): number | null {
  const hex = normalizeHexColor(color);
  const [, ...channels] = /^rgba?\(\s*(\d+)[\s,]+(\d+)[\s,]+(\d+)/.exec(color) ?? [];
  if (!hex && channels.length < 3) return null;
  const [r, g, b] = channels.map(Number);
  const { h, s, v } = rgbToHsv(hex ? hexToRgb(hex) : { r: r!, g: g!, b: b! });
  return s < LEAST_SATURATION * 100 || v < 20 ? null : h;
}
