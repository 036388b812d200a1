import { luminanceOf } from "#protocol/luminance.ts";
import { CHOICE_COLOR_HEX_MAP } from "#protocol/tables/choiceColors.ts";

/** The colours of choice chips, and the forms in which the colour picker works. */

export { CHOICE_COLOR_HEX_MAP };

/** Channels as whole numbers from 0 to 255. */
export interface Rgb {
  r: number;
  g: number;
  b: number;
}

/** A colour: its hue in degrees, the rest in percent. */
export interface Hsv {
  h: number;
  s: number;
  v: number;
}

export interface ColoredChoice {
  value?: string;
  label?: string;
  /** A name of `CHOICE_COLOR_HEX_MAP` or a hex colour. */
  color?: string | null;
}

/** Soft enough to stand in rows, far enough apart to tell neighbours by. */
const FALLBACK_CHOICE_COLORS = [
  "#cfe0fc",
  "#fbd9c0",
  "#cdebd3",
  "#e4d7f7",
  "#fbe7a8",
  "#c8e9ee",
  "#f8d2dc",
  "#dfe3b8",
  "#d9dde4",
  "#f0d3f2",
];

/** The colours of a value: one always gets the same, whether or not someone chose any. */
export function choiceChipColors(choice: ColoredChoice): { backgroundColor: string; color: string } {
  const backgroundColor = chosenColor(choice.color) ?? fallbackColor(choice.value || choice.label || "");
  return { backgroundColor, color: isLightHexColor(backgroundColor) ? "#000000" : "#FFFFFF" };
}

/** Light chips would glare on a dark page: there they keep their hue alone. */
export function chipColorsInDark({
  backgroundColor,
  color,
}: ReturnType<typeof choiceChipColors>): ReturnType<typeof choiceChipColors> {
  if (!isLightHexColor(backgroundColor)) return { backgroundColor, color };
  return {
    backgroundColor: `oklch(from ${backgroundColor} 0.335 min(c, 0.045) h)`,
    color: `oklch(from ${backgroundColor} 0.88 min(c, 0.06) h)`,
  };
}

/** Black words on soft chips would be the loudest of their row: there they have the chip's hue. */
export function chipColorsInLight({
  backgroundColor,
  color,
}: ReturnType<typeof choiceChipColors>): ReturnType<typeof choiceChipColors> {
  const { r, g, b } = hexToRgb(backgroundColor);
  if (luminanceOf([r, g, b]) < 0.5) return { backgroundColor, color };
  return { backgroundColor, color: `oklch(from ${backgroundColor} 0.37 min(c * 2, 0.085) h)` };
}

/** The style of a chip that the page draws itself, in either look. */
export function choiceChipStyle(choice: ColoredChoice): ReturnType<typeof choiceChipColors> {
  const chosen = choiceChipColors(choice);
  const light = chipColorsInLight(chosen);
  const dark = chipColorsInDark(chosen);
  return {
    backgroundColor: `light-dark(${light.backgroundColor}, ${dark.backgroundColor})`,
    color: `light-dark(${light.color}, ${dark.color})`,
  };
}

function chosenColor(color: unknown): string | undefined {
  const text = typeof color === "string" ? color.trim() : "";
  return Object.hasOwn(CHOICE_COLOR_HEX_MAP, text) ? CHOICE_COLOR_HEX_MAP[text] : normalizeHexColor(text);
}

function fallbackColor(seed: string): string {
  return FALLBACK_CHOICE_COLORS[stableHash(seed) % FALLBACK_CHOICE_COLORS.length]!;
}

/** A number for a text: the same for the same text, today and after every restart. */
export function stableHash(text: string): number {
  let hash = 0;
  for (let at = 0; at < text.length; at++) hash = (Math.imul(hash, 31) + text.charCodeAt(at)) >>> 0;
  return hash;
}

/** "#" and six lower-case digits for a hex colour of 3, 4, 6 or 8 digits (any alpha is dropped), else nothing. */
export function normalizeHexColor(color: string): string | undefined {
  const digits = /^#([\da-f]{3,4}|[\da-f]{6}|[\da-f]{8})$/i.exec(color.trim())?.[1]?.toLowerCase();
  if (!digits) return undefined;
  const six = digits.length < 6 ? digits.slice(0, 3).replace(/./g, "$&$&") : digits.slice(0, 6);
  return `#${six}`;
}

/** The same for what a person types, who may leave the "#" out. */
export function normalizeHexPanel(typed: string): string | undefined {
  return normalizeHexColor(`#${typed.trim().replace(/^#/, "")}`);
}

/** Whether black reads better on a colour than white does. */
function isLightHexColor(color: string): boolean {
  const { r, g, b } = hexToRgb(color);
  // where the contrasts to black and to white are equal
  return luminanceOf([r, g, b]) > 0.179;
}

/** A text that is no hex colour counts as black. */
export function hexToRgb(color: string): Rgb {
  const value = parseInt((normalizeHexColor(color) ?? "#000000").slice(1), 16);
  return { r: value >> 16, g: (value >> 8) & 255, b: value & 255 };
}

export function rgbToHex({ r, g, b }: Rgb): string {
  return `#${[r, g, b].map((channel) => clampChannel(channel).toString(16).padStart(2, "0")).join("")}`;
}

export function colorWithOpacity(color: string, opacity: number): string {
  const { r, g, b } = hexToRgb(color);
  return `rgba(${r}, ${g}, ${b}, ${Math.min(1, Math.max(0, opacity))})`;
}

export const hexToHsv = (color: string) => rgbToHsv(hexToRgb(color));
export const hsvToHex = (color: Hsv) => rgbToHex(hsvToRgb(color));

export function hsvToRgb({ h, s, v }: Hsv): Rgb {
  const turn = (h / 360) * 6;
  const sector = Math.floor(turn);
  const f = turn - sector;
  const [saturation, value] = [s / 100, v / 100];
  const p = value * (1 - saturation);
  const q = value * (1 - f * saturation);
  const t = value * (1 - (1 - f) * saturation);
  const channels = [
    [value, t, p],
    [q, value, p],
    [p, value, t],
    [p, q, value],
    [t, p, value],
    [value, p, q],
  ][sector % 6] as [number, number, number];
  const [r, g, b] = channels.map((part) => Math.round(part * 255)) as [number, number, number];
  return { r, g, b };
}

/** A colour as hue, saturation and value; not rounded, so that one taken apart and put together again is the same. */
function rgbToHsv({ r, g, b }: Rgb): Hsv {
  const max = Math.max(r, g, b);
  const span = max - Math.min(r, g, b);
  return { h: hueOf({ r, g, b }), s: max === 0 ? 0 : (span / max) * 100, v: (max / 255) * 100 };
}

/** The hue in degrees; grey has 0. */
function hueOf({ r, g, b }: Rgb): number {
  const max = Math.max(r, g, b);
  const span = max - Math.min(r, g, b);
  if (span === 0) return 0;
  if (max === r) return ((g - b) / span + (g < b ? 6 : 0)) * 60;
  return (max === g ? (b - r) / span + 2 : (r - g) / span + 4) * 60;
}

const clampChannel = (channel: number) => Math.min(255, Math.max(0, Math.round(channel)));
