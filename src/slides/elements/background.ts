/*
 * Turns a page's stored background into one CSS `background` value. A colour that yields nothing
 * falls back to the theme's background colour, a gradient stop to white. A picture's address comes
 * from the caller, and where it has none the page keeps the plain colour.
 */
import type { CSSProperties } from "react";
import { cssColor } from "#protocol/slides/cssColor.ts";
import type { SlideBackground, SlideGradient, SlideTheme } from "#protocol/slides/model.ts";
import { resolveThemeColor } from "#protocol/slides/themeColors.ts";

const PAPER = "#ffffff";

/** `address` tells where a picture can be loaded. */
export function pageBackgroundStyle(
  background: SlideBackground | undefined,
  theme: SlideTheme,
  address: (src: string) => string | undefined,
): CSSProperties {
  const base = cssColor(theme.backgroundColor) ?? PAPER;
  if (background?.type === "solid") return { background: cssColor(background.color) ?? base };
  if (background?.type === "theme") {
    const color = resolveThemeColor(background.theme.key, theme) ?? cssColor(background.color);
    return { background: color ?? base };
  }
  if (background?.type === "gradient") return { background: gradientToCss(background.gradient) };
  const src = background && address(background.image.src);
  if (!src) return { background: base };
  const { size } = background.image;
  const isRepeated = size === "repeat";
  // The colour lies beneath the picture, for its clear parts and while it loads. Quoting keeps
  // brackets or spaces in the address from ending `url()`.
  return {
    background: `${base} url(${JSON.stringify(src)}) center / ${isRepeated ? "auto repeat" : `${size} no-repeat`}`,
  };
}

function gradientToCss({ type, rotate, colors, center }: SlideGradient): string {
  const stops = colors
    .map(({ pos, color }) => `${cssColor(color) ?? PAPER} ${Math.round(pos * 100)}%`)
    .join(", ");
  // CSS angles start upwards, so 90 is added: a `rotate` of 0 runs left to right, and 300 becomes
  // 30deg.
  if (type === "linear") return `linear-gradient(${(rotate + 90) % 360}deg, ${stops})`;
  const [x, y] = center ? [Math.round(center.x * 100), Math.round(center.y * 100)] : [50, 50];
  return `radial-gradient(circle at ${x}% ${y}%, ${stops})`;
}
