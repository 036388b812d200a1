import { luminanceOf } from "../luminance.ts";
import { getElementBounds, middleOf } from "./boxes.ts";
import type { SlideElement, SlideGradient, SlidePage, SlideTheme } from "./model.ts";
import { hexOf, normalizeHexColor, resolveThemeColor, type ThemeColorKey } from "./themeColors.ts";

/** A colour for words and lines, and its place in the theme if it comes from there. */
export interface Ink {
  color: string;
  key?: ThemeColorKey;
}

/** The colour of charts, tables and formulas that say nothing of theirs. */
export const PLAIN_INK = "#333333";

/** The deck's colour for words. Where it can't be read: that of the deck's paper, or else white or black. */
export function inkOn(ground: string | undefined, theme: SlideTheme): Ink {
  const own: Ink = { color: theme.fontColor, key: "tx1" };
  const others: Ink[] = [
    { color: theme.backgroundColor, key: "bg1" },
    { color: "#ffffff" },
    { color: "#000000" },
  ];
  return (ground && [own, ...others].find(({ color }) => isReadable(color, ground))) || own;
}

/** The contrast from which on small words are easy to read, too. */
const READABLE = 4.5;
/** The contrast below which nobody sees words who doesn't look for them. */
const VISIBLE = 2;

export const isReadable = (color: string, ground: string): boolean => contrastOf(color, ground) >= READABLE;
export const isVisible = (color: string, ground: string): boolean => !(contrastOf(color, ground) < VISIBLE);

/** The contrast of two colours from 1 to 21; nothing where one of them can't be read. */
function contrastOf(color: string, ground: string): number {
  const [ink, paper] = [paintOf(color), paintOf(ground)];
  if (!ink || !paper) return NaN;
  const [one, other] = [luminanceOf(ink.channels) + 0.05, luminanceOf(paper.channels) + 0.05];
  return Math.max(one, other) / Math.min(one, other);
}

type Page = Pick<SlidePage, "background">;

/** What a page is painted with; nothing where a picture lies. */
export function groundOfPage({ background }: Page, theme: SlideTheme): string | undefined {
  const paper = normalizeHexColor(theme.backgroundColor) ?? "#ffffff";
  switch (background?.type) {
    case "solid":
      return paintedWith(background.color, paper);
    case "theme":
      return paintedWith(resolveThemeColor(background.theme.key, theme) ?? background.color, paper);
    case "gradient":
      return paintedWith(meanOf(background.gradient), paper);
    case "image":
      return undefined;
    default:
      return paper;
  }
}

/** What the middle of an element is painted with, by itself and by what lies beneath it. */
export function groundOfElement(
  element: SlideElement,
  beneath: readonly SlideElement[],
  page: Page,
  theme: SlideTheme,
): string | undefined {
  const { x, y } = middleOf(getElementBounds(element));
  const covers = (other: SlideElement) => {
    const box = getElementBounds(other);
    return box.x <= x && x <= box.x + box.width && box.y <= y && y <= box.y + box.height;
  };
  return [...beneath.filter(covers), element].reduce(withElement, groundOfPage(page, theme));
}

function withElement(ground: string | undefined, element: SlideElement): string | undefined {
  if (element.visible === false) return ground;
  if (element.type === "image" || element.type === "video" || element.type === "canvas") return undefined;
  if (element.type === "shape" && element.pattern) return undefined;
  const gradient = element.type === "shape" ? element.gradient : undefined;
  const fill = gradient ? meanOf(gradient) : "fill" in element ? element.fill : undefined;
  return fill ? paintedWith(fill, ground, element.opacity) : ground;
}

/** The ground with a colour over it, through which it may shine. */
export function paintedWith(color: string, ground: string | undefined, opacity = 1): string | undefined {
  if (color === "transparent") return ground;
  const [over, under] = [paintOf(color), ground && paintOf(ground)];
  if (!over) return undefined;
  const share = over.opacity * opacity;
  if (!under) return share > 0.5 ? hexOf(over.channels) : undefined;
  return hexOf(over.channels.map((each, at) => each * share + under.channels[at]! * (1 - share)));
}

interface Paint {
  channels: readonly number[];
  opacity: number;
}

const NAMED: Readonly<Record<string, string>> = { white: "#ffffff", black: "#000000" };

function paintOf(color: string): Paint | undefined {
  const text = color.trim().toLowerCase();
  const hex = normalizeHexColor(NAMED[text] ?? text);
  if (!hex) return undefined;
  const channels = [1, 3, 5].map((at) => parseInt(hex.slice(at, at + 2), 16));
  const digits = /^#[\da-f]{6}([\da-f]{2})$/.exec(text)?.[1];
  const share = /^rgba\((?:[^,]*,){3}\s*([\d.]+)(%?)\s*\)$/.exec(text);
  const opacity = digits ? parseInt(digits, 16) / 255 : share ? Number(share[1]) / (share[2] ? 100 : 1) : 1;
  return { channels, opacity };
}

function meanOf({ colors }: SlideGradient): string {
  const paints = colors.flatMap(({ color }) => paintOf(color) ?? []);
  const mean = (values: readonly number[]) => values.reduce((sum, each) => sum + each, 0) / values.length;
  if (paints.length === 0) return "";
  const channels = [0, 1, 2].map((at) => Math.round(mean(paints.map((paint) => paint.channels[at]!))));
  return `rgba(${channels.join()},${mean(paints.map(({ opacity }) => opacity))})`;
}
