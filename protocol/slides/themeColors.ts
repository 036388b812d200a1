import { isRecord } from "../values.ts";
import type { SlideTheme, ThemeColorRef } from "./model.ts";

const THEME_COLOR_KEYS = [
  "tx1",
  "bg1",
  "tx2",
  "bg2",
  "accent1",
  "accent2",
  "accent3",
  "accent4",
  "accent5",
  "accent6",
  "hlink",
  "folhlink",
] as const;
/** A place in the theme: what names one changes its colour with the theme. */
export type ThemeColorKey = (typeof THEME_COLOR_KEYS)[number];

/** The accents of a deck that has none of its own. */
export const defaultThemeColors: readonly string[] = [
  "#5b9bd5",
  "#ed7d31",
  "#a5a5a5",
  "#ffc000",
  "#4472c4",
  "#70ad47",
];

/** What a place of the theme looks like where nothing says it. */
export const DEFAULT_KEY_COLORS: Readonly<Record<ThemeColorKey, string>> = {
  tx1: "#333333",
  bg1: "#ffffff",
  tx2: "#44546a",
  bg2: "#e7e6e6",
  accent1: "#5b9bd5",
  accent2: "#ed7d31",
  accent3: "#a5a5a5",
  accent4: "#ffc000",
  accent5: "#4472c4",
  accent6: "#70ad47",
  hlink: "#0563c1",
  folhlink: "#954f72",
};

/** Other names of the same places, from office files and from what agents write. */
const ALIASES: Readonly<Partial<Record<ThemeColorKey, string>>> = {
  tx1: "1 13 dk1 dark1 dark_1 text1 text_1",
  bg1: "2 14 lt1 light1 light_1 background1 background_1",
  tx2: "3 15 dk2 dark2 dark_2 text2 text_2",
  bg2: "4 16 lt2 light2 light_2 background2 background_2",
  accent1: "accent_1",
  accent2: "accent_2",
  accent3: "accent_3",
  accent4: "accent_4",
  accent5: "accent_5",
  accent6: "accent_6",
  hlink: "hyperlink",
  folhlink: "followed_hyperlink",
};
const KEY_OF = new Map(
  THEME_COLOR_KEYS.flatMap((key) => [key, ...(ALIASES[key]?.split(" ") ?? [])].map((name) => [name, key])),
);

export function normalizeThemeColorKey(value: unknown): ThemeColorKey | undefined {
  return typeof value === "string" ? KEY_OF.get(value.trim().toLowerCase()) : undefined;
}

/** A reference may also name a colour that only its own program knows. */
export function normalizeThemeColorRef(
  reference: unknown,
  fallbackColor?: string,
): ThemeColorRef<string> | undefined {
  if (!isRecord(reference)) return undefined;
  const { key, themeKey, token, color, resolvedColor, value, transforms } = reference;
  const named = key ?? themeKey ?? token;
  const known = normalizeThemeColorKey(named);
  const name = known ?? (typeof named === "string" ? named.trim() : "");
  if (!name) return undefined;
  const given = color ?? resolvedColor ?? value ?? fallbackColor;
  return {
    key: name,
    color: typeof given === "string" ? given : known ? DEFAULT_KEY_COLORS[known] : "",
    ...(isRecord(transforms) && { transforms }),
  };
}

/** The colour of a place in the theme; nothing where that doesn't say it in a form that can be read. */
export function resolveThemeColor(key: unknown, theme: SlideTheme | undefined): string | undefined {
  const known = normalizeThemeColorKey(key);
  return known && theme && normalizeHexColor(themeColorOf(known, theme));
}

function themeColorOf(key: ThemeColorKey, theme: SlideTheme): string | undefined {
  switch (key) {
    case "bg1":
      return theme.backgroundColor;
    case "tx1":
      return theme.fontColor;
    case "bg2":
      return theme.bg2Color;
    case "tx2":
      return theme.tx2Color;
    case "hlink":
      return theme.hlinkColor;
    case "folhlink":
      return theme.folHlinkColor;
    default:
      return theme.themeColors[Number(key.slice("accent".length)) - 1];
  }
}

/** "#" and six digits, of what is written in digits or as rgb(); how much shows through it is lost. */
export function normalizeHexColor(value: unknown): string | undefined {
  if (typeof value !== "string") return undefined;
  const text = value.trim().toLowerCase();
  if (/^#(?:[\da-f]{3}|[\da-f]{6}|[\da-f]{8})$/.test(text))
    return text.length === 4 ? text.replace(/[\da-f]/g, "$&$&") : text.slice(0, 7);
  const parts = /^rgba?\(([^)]*)\)$/.exec(text)?.[1]?.split(",");
  if (!parts || parts.length < 3) return undefined;
  const channels = parts.slice(0, 3).map((part) => {
    const trimmed = part.trim();
    const isShare = trimmed.endsWith("%");
    const number = trimmed ? Number(isShare ? trimmed.slice(0, -1) : trimmed) : NaN;
    return isShare ? (number / 100) * 255 : number;
  });
  if (!channels.every(Number.isFinite)) return undefined;
  return hexOf(channels);
}

/** A colour from its parts, from 0 to 255 each; what lies beyond is the nearest. */
export const hexOf = (channels: readonly number[]): string =>
  `#${channels
    .map((each) =>
      Math.min(255, Math.max(0, Math.round(each)))
        .toString(16)
        .padStart(2, "0"),
    )
    .join("")}`;
