/**
 * The colours that people give to words. A document keeps the plain one, which every program reads; on the screen it
 * shows as light or dark as the theme needs.
 */
export const WORD_COLORS = [
  { id: "default", text: null, background: null },
  { id: "gray", text: "#6b6b6b", background: "#ebebeb" },
  { id: "brown", text: "#7a4b2a", background: "#f2e6dc" },
  { id: "orange", text: "#a14a00", background: "#fde5d2" },
  { id: "yellow", text: "#7a5b00", background: "#f8eec2" },
  { id: "green", text: "#1f6b43", background: "#d9f0e1" },
  { id: "blue", text: "#1f5fa8", background: "#dbe9fb" },
  { id: "purple", text: "#6a3fa0", background: "#ebe2f9" },
  { id: "pink", text: "#a32b6b", background: "#fbe0ee" },
  { id: "red", text: "#b0281f", background: "#fcdfdc" },
] as const;

export type WordColor = (typeof WORD_COLORS)[number];
export type ColorSide = "text" | "background";

/**
 * The one of ours that comes nearest to a colour from elsewhere, which might not be read in the other theme. Black, white
 * and grey are what other pages have without anybody's choice.
 */
export function nearestColor(side: ColorSide, color: string): string | null {
  const given = color.trim().toLowerCase();
  const known = WORD_COLORS.find((entry) => entry.id === given || entry[side] === given);
  if (known) return known[side];
  const hue = hueOf(channelsOf(given));
  if (hue === null) return null;
  const distance = (other: number) => Math.min(Math.abs(other - hue), 360 - Math.abs(other - hue));
  const [nearest] = Object.entries(HUES).toSorted(([, a], [, b]) => distance(a) - distance(b));
  return WORD_COLORS.find(({ id }) => id === nearest![0])?.[side] ?? null;
}

const HUES = { red: 2, orange: 28, yellow: 52, green: 130, blue: 212, purple: 270, pink: 325 };
const LEAST_SATURATION = 0.2;
const LEAST_BRIGHTNESS = 0.2 * 255;

/** The colours that pages and agents write most, beside our own. */
const NAMES: Record<string, string> = {
  navy: "#000080",
  darkblue: "#00008b",
  royalblue: "#4169e1",
  steelblue: "#4682b4",
  skyblue: "#87ceeb",
  lightblue: "#add8e6",
  cyan: "#00ffff",
  aqua: "#00ffff",
  teal: "#008080",
  darkgreen: "#006400",
  lightgreen: "#90ee90",
  lime: "#00ff00",
  olive: "#808000",
  gold: "#ffd700",
  darkorange: "#ff8c00",
  tomato: "#ff6347",
  crimson: "#dc143c",
  darkred: "#8b0000",
  maroon: "#800000",
  magenta: "#ff00ff",
  fuchsia: "#ff00ff",
  violet: "#ee82ee",
  indigo: "#4b0082",
};

/** A colour's red, green and blue from 0 to 255; nothing for forms that aren't known. */
function channelsOf(color: string): number[] {
  const [, digits] = /^#([\da-f]{3,8})$/.exec(NAMES[color] ?? color) ?? [];
  if (!digits) return /^rgba?\(\s*(\d+)[\s,]+(\d+)[\s,]+(\d+)/.exec(color)?.slice(1).map(Number) ?? [];
  const pairs = digits.match(digits.length < 6 ? /./g : /../g)!;
  return pairs.slice(0, 3).map((pair) => parseInt(pair.padStart(2, pair), 16));
}

/** The hue of a colour in degrees; null for what has hardly any. */
function hueOf([red, green, blue]: readonly number[]): number | null {
  if (red === undefined || green === undefined || blue === undefined) return null;
  const brightest = Math.max(red, green, blue);
  const span = brightest - Math.min(red, green, blue);
  if (brightest < LEAST_BRIGHTNESS || span / brightest < LEAST_SATURATION) return null;
  const [from, turn] =
    brightest === red ? [0, green - blue] : brightest === green ? [120, blue - red] : [240, red - green];
  return (from + (turn / span) * 60 + 360) % 360;
}
