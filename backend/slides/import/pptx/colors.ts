import type { ThemeColorKey } from "#protocol/slides/themeColors.ts";
import { hexOf, normalizeThemeColorKey } from "#protocol/slides/themeColors.ts";
import { numberOf, textOf, type XmlNode } from "./xml.ts";

/** What a page calls its colours, such as "accent1" or "tx1", with six digits. */
export interface Palette extends ReadonlyMap<string, string> {
  /** The deck's own, where a page may have another: masters have a theme each, and a deck has one. */
  readonly deck?: ReadonlyMap<string, string>;
}

/** The place in the deck's theme that has this colour of the page. */
export function themeKeyOf(name: string, palette: Palette): ThemeColorKey | undefined {
  const key = normalizeThemeColorKey(name);
  const { deck = palette } = palette;
  return key && deck.get(key === "folhlink" ? "folHlink" : key) === palette.get(name) ? key : undefined;
}

export interface ReadColor {
  /** Six digits behind "#", or rgba() for one that lets something through. */
  color: string;
  /** How much the colour covers, from 0 to 1. */
  alpha: number;
  /** The colour's place in the theme; missing unless it goes along with that. */
  themeKey?: ThemeColorKey;
  /** Lighter, darker and so on, as shares: the colour is that of the theme only with them. */
  transforms?: Record<string, number>;
}

/** The colour within a fill, a line or a run. `own` is what a style calls the colour of its shape. */
export function colorIn(node: XmlNode | undefined, palette: Palette, own?: ReadColor): ReadColor | undefined {
  const said = node?.children.find(({ name }) => name.endsWith("Clr"));
  if (!said) return undefined;
  const name = textOf(said, "val") ?? "";
  const isOwn = said.name === "schemeClr" && name === "phClr";
  const base = isOwn ? own?.color : baseOf(said, name, palette);
  const channels = base && channelsOf(base);
  if (!channels) return undefined;
  const { rgb, alpha } = changed(channels, isOwn ? (own?.alpha ?? 1) : 1, said.children);
  const themeKey = isOwn ? own?.themeKey : said.name === "schemeClr" ? themeKeyOf(name, palette) : undefined;
  const changes = said.children.filter((change) => change.name !== "alpha");
  const transforms = { ...(isOwn && own?.transforms), ...sharesOf(changes) };
  return {
    color: written(rgb, alpha),
    alpha,
    ...(themeKey && { themeKey }),
    ...(themeKey && Object.keys(transforms).length > 0 && { transforms }),
  };
}

/** The theme's colour behind a colour, for places where a deck can't say how it was changed. */
export const plainKey = (color: ReadColor | undefined): ThemeColorKey | undefined =>
  color && !color.transforms ? color.themeKey : undefined;

const sharesOf = (changes: readonly XmlNode[]) =>
  Object.fromEntries(changes.map((each) => [each.name, (numberOf(each, "val") ?? 0) / 100_000]));

function baseOf(said: XmlNode, name: string, palette: Palette): string | undefined {
  switch (said.name) {
    case "srgbClr":
      return `#${name}`;
    case "sysClr":
      return `#${textOf(said, "lastClr") ?? (name === "window" ? "ffffff" : "000000")}`;
    case "schemeClr":
      return palette.get(name);
    case "prstClr":
      return NAMED[
        name.replace(/^dk/, "dark").replace(/^lt/, "light").replace(/^med/, "medium").toLowerCase()
      ];
    case "scrgbClr": {
      // as light mixes
      const parts = ["r", "g", "b"].map((part) => (numberOf(said, part) ?? 0) / 100_000);
      return hexOf(parts.map((part) => 255 * Math.max(0, part) ** (1 / GAMMA)));
    }
    case "hslClr": {
      const [hue, saturation, lightness] = ["hue", "sat", "lum"].map((part) => numberOf(said, part) ?? 0);
      return hexOf(toRgb([hue! / 60_000, saturation! / 100_000, lightness! / 100_000]));
    }
    default:
      return undefined;
  }
}

const channelsOf = (color: string): number[] | undefined => {
  const digits = /^#([\da-f]{6})$/i.exec(color)?.[1];
  if (digits) return [0, 2, 4].map((at) => Number.parseInt(digits.slice(at, at + 2), 16));
  return /^rgba\((\d+),(\d+),(\d+)/.exec(color)?.slice(1).map(Number);
};

const GAMMA = 2.2;

/** A colour after its changes, in the order in which the file says them. */
function changed(rgb: number[], alpha: number, changes: readonly XmlNode[]) {
  const changeLight = (part: 0 | 1 | 2, change: (value: number) => number) => {
    const parts = toHsl(rgb);
    parts[part] = part === 0 ? change(parts[0]) : Math.min(1, Math.max(0, change(parts[part])));
    return toRgb(parts);
  };
  for (const step of changes) {
    const value = numberOf(step, "val") ?? 0;
    const share = value / 100_000;
    const [, part, how] = /^(hue|sat|lum)(Mod|Off)?$/.exec(step.name) ?? [];
    if (part) {
      const at = { hue: 0, sat: 1, lum: 2 }[part as "hue"] as 0 | 1 | 2;
      const amount = at === 0 && how !== "Mod" ? value / 60_000 : share;
      rgb = changeLight(at, (old) => (how === "Mod" ? old * amount : how === "Off" ? old + amount : amount));
    } else if (step.name === "alpha") alpha = share;
    else if (step.name === "alphaMod") alpha *= share;
    else if (step.name === "alphaOff") alpha += share;
    else if (step.name === "shade") rgb = rgb.map((each) => mix(each, 0, share));
    else if (step.name === "tint") rgb = rgb.map((each) => mix(each, 255, share));
    else if (step.name === "inv") rgb = rgb.map((each) => 255 - each);
    else if (step.name === "gray") {
      const [red = 0, green = 0, blue = 0] = rgb;
      rgb = Array.from({ length: 3 }, () => 0.3 * red + 0.59 * green + 0.11 * blue);
    }
  }
  return { rgb, alpha: Math.min(1, Math.max(0, alpha)) };
}

function written(rgb: readonly number[], alpha: number): string {
  const hex = hexOf(rgb);
  return alpha < 1 ? `rgba(${channelsOf(hex)!.join(",")},${Math.round(alpha * 1000) / 1000})` : hex;
}

/** Two colours that nobody can tell apart from afar; the first one covers `share` of them. */
export function mixed(one: ReadColor, other: ReadColor, share: number): ReadColor {
  const [rgb, under] = [one, other].map(({ color }) => channelsOf(color) ?? [0, 0, 0]) as [
    number[],
    number[],
  ];
  const alpha = one.alpha * share + other.alpha * (1 - share);
  return {
    color: written(
      rgb.map((part, at) => mix(part, under[at]!, share)),
      alpha,
    ),
    alpha,
  };
}

/** Mixes a part of two colours as light does, not as numbers do. */
function mix(part: number, other: number, share: number): number {
  const [light, added] = [(part / 255) ** GAMMA, (other / 255) ** GAMMA];
  return 255 * Math.max(0, light * share + added * (1 - share)) ** (1 / GAMMA);
}

type Hsl = [hue: number, saturation: number, lightness: number];

function toHsl(rgb: readonly number[]): Hsl {
  const [red = 0, green = 0, blue = 0] = rgb.map((part) => part / 255);
  const [most, least] = [Math.max(red, green, blue), Math.min(red, green, blue)];
  const [lightness, range] = [(most + least) / 2, most - least];
  if (range === 0) return [0, 0, lightness];
  const turn =
    most === red
      ? ((green - blue) / range + 6) % 6
      : most === green
        ? (blue - red) / range + 2
        : (red - green) / range + 4;
  return [turn * 60, range / (1 - Math.abs(2 * lightness - 1)), lightness];
}

function toRgb([hue, saturation, lightness]: readonly number[]): number[] {
  const reach = saturation! * Math.min(lightness!, 1 - lightness!);
  return [0, 8, 4].map((offset) => {
    const at = (((offset + hue! / 30) % 12) + 12) % 12;
    return 255 * (lightness! - reach * Math.max(-1, Math.min(at - 3, 9 - at, 1)));
  });
}

/** The colours that programs offer by name. */
const NAMED: Readonly<Record<string, string>> = {
  black: "#000000",
  white: "#ffffff",
  red: "#ff0000",
  green: "#008000",
  blue: "#0000ff",
  yellow: "#ffff00",
  orange: "#ffa500",
  purple: "#800080",
  cyan: "#00ffff",
  magenta: "#ff00ff",
  gray: "#808080",
  grey: "#808080",
  brown: "#a52a2a",
  pink: "#ffc0cb",
  navy: "#000080",
  teal: "#008080",
  maroon: "#800000",
  olive: "#808000",
  lime: "#00ff00",
  silver: "#c0c0c0",
  gold: "#ffd700",
  darkblue: "#00008b",
  darkred: "#8b0000",
  darkgreen: "#006400",
  darkgray: "#a9a9a9",
  darkorange: "#ff8c00",
  lightgray: "#d3d3d3",
  lightblue: "#add8e6",
  lightgreen: "#90ee90",
  lightyellow: "#ffffe0",
  mediumblue: "#0000cd",
};
