import { ICON, SMALL_ICON } from "./sizes.ts";
import type { CanvasTheme } from "./types.ts";

/**
 * The page's look in the words of the canvas, which knows no style sheets. The font of a table stands on its pane, so
 * that two tables side by side keep their own.
 */
export function readCanvasTheme(
  themeKey: CanvasTheme["themeKey"],
  element: Element = document.documentElement,
): CanvasTheme {
  const style = getComputedStyle(element);
  const theme = canvasTheme(themeKey, (name) => style.getPropertyValue(name).trim());
  const ctx = document.createElement("canvas").getContext("2d");
  // colours that are worked out from others take long to read, and each frame sets them a thousand times
  const plain = (value: unknown) => {
    if (!ctx || typeof value !== "string" || !/^(hsl|oklch)\(/.test(value)) return value;
    ctx.fillStyle = value;
    return ctx.fillStyle;
  };
  return Object.fromEntries(
    Object.entries(theme).map(([key, value]) => [key, plain(value)]),
  ) as unknown as CanvasTheme;
}

/** `read` answers a custom property, or an empty text. */
export function canvasTheme(themeKey: CanvasTheme["themeKey"], read: (name: string) => string): CanvasTheme {
  const isDark = themeKey === "dark";
  /** Reads a colour of the page. Colours are HSL triplets; some bring an alpha of their own. */
  const color = (name: string, alpha?: number) => {
    const triplet = read(name) || FALLBACKS[name]![isDark ? 1 : 0];
    return alpha === undefined ? `hsl(${triplet})` : `hsl(${triplet} / ${alpha})`;
  };
  const accent = read("--accent-mark") || color("--accent");
  const size = Math.round(within(numberOf(read("--table-font-size"), 12), 10, 20));
  const fontWeight = Math.round(within(numberOf(read("--table-font-weight"), 400), 300, 700));
  const [surface, sunken] = [color("--surface"), color("--sunken")];
  const [foreground, muted, faint] = [
    color("--foreground"),
    color("--muted-foreground"),
    color("--faint-foreground"),
  ];

  return {
    themeKey,
    fontFamily: read("--table-font-family") || read("--font-ui") || FONT_FAMILY,
    fontWeight,
    headerFontWeight: Math.round(within(numberOf(read("--table-header-font-weight"), fontWeight), 400, 800)),
    fontSizeXXS: Math.max(10, size - 2),
    fontSizeXS: size,
    fontSizeSM: size + 1,
    fontSizeMD: size + 2,
    fontSizeLG: size + 4,
    iconSizeXS: SMALL_ICON,
    iconSizeSM: ICON,

    iconFgCommon: faint,
    iconFgSelected: "#ffffff",
    iconBgSelected: accent,
    iconFgHighlight: foreground,
    staticWhite: "#ffffff",
    cellBg: surface,
    cellBgHovered: color("--hover"),
    cellBgSelected: color("--selected"),
    cellBgLoading: color("--hover"),
    cellLineColor: color("--border", 0.7),
    cellLineColorActived: accent,
    cellTextColor: foreground,
    cellTextColorHighlight: accent,
    cellOptionBg: color("--selected"),
    cellOptionBgHighlight: color("--selected"),
    cellOptionTextColor: foreground,
    groupHeaderBgPrimary: sunken,
    groupHeaderBgSecondary: sunken,
    groupHeaderBgTertiary: sunken,
    columnHeaderBg: sunken,
    columnHeaderBgHovered: color("--hover"),
    columnHeaderBgSelected: color("--selected"),
    columnHeaderNameColor: muted,
    columnResizeHandlerBg: accent,
    columnDraggingPlaceholderBg: color("--foreground", isDark ? 0.12 : 0.08),
    columnStatisticBgHovered: color("--hover"),
    rowHeaderTextColor: faint,
    appendRowBg: surface,
    appendRowBgHovered: color("--hover"),
    avatarBg: sunken,
    avatarTextColor: "#ffffff",
    scrollBarBg: color("--border-strong"),
    interactionLineColorCommon: muted,
    interactionLineColorHighlight: accent,
    searchCursorBg: color("--foreground", isDark ? 0.3 : 0.2),
    searchTargetIndexBg: color("--selected"),
    commentCountBg: faint,
    commentCountTextColor: faint,
  };
}

const FONT_FAMILY = 'Inter, -apple-system, BlinkMacSystemFont, "Segoe UI", sans-serif';

/** Colours, light and dark, for a page without the look's own ones. */
const FALLBACKS: Readonly<Record<string, readonly [light: string, dark: string]>> = {
  "--surface": ["40 60% 99%", "24 6% 12%"],
  "--sunken": ["38 26% 96%", "26 8% 9%"],
  "--hover": ["40 50% 26% / 0.07", "36 36% 80% / 0.06"],
  "--selected": ["40 42% 24% / 0.13", "36 30% 80% / 0.12"],
  "--foreground": ["28 14% 13%", "38 16% 89%"],
  "--muted-foreground": ["30 8% 34%", "34 8% 68%"],
  "--faint-foreground": ["30 7% 42%", "32 6% 61%"],
  "--border": ["34 16% 86%", "28 7% 21%"],
  "--border-strong": ["32 10% 68%", "32 7% 37%"],
  "--accent": ["24 75% 45%", "28 75% 60%"],
};

const within = (value: number, least: number, most: number) => Math.min(most, Math.max(least, value));

function numberOf(text: string, otherwise: number): number {
  const number = Number.parseFloat(text);
  return Number.isFinite(number) ? number : otherwise;
}
