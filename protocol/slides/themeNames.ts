import { colorWithOpacity, opacityOf } from "./appearance.ts";
import type { SlideTheme } from "./model.ts";
import {
  DEFAULT_KEY_COLORS,
  normalizeHexColor,
  normalizeThemeColorKey,
  resolveThemeColor,
} from "./themeColors.ts";
import { isRecord } from "../values.ts";

/**
 * Beside many a colour stands the place in the theme from which it comes. What is drawn is the colour; files and a change of
 * theme go by the name.
 */

/** Which colour each name is about. */
const COLOR_OF: Readonly<Record<string, string>> = {
  defaultColorThemeKey: "defaultColor",
  colorThemeKey: "color",
  fillThemeKey: "fill",
  bgColorThemeKey: "bgColor",
  themeKey: "color",
};

interface Named {
  color: string | undefined;
  /** The place in the theme; missing for a colour of its own. */
  key?: string | undefined;
}

/** Takes away names whose colour is another one by now: the theme's own would come in its place. */
export const withTrueNames = <Thing>(thing: Thing, theme: SlideTheme): Thing =>
  changeNamed(thing, (named, isShade) => (isShade || isTrue(named, theme) ? named : { color: named.color }));

/** Part of a deck as it looks in one with another theme. */
export const inTheme = <Thing>(thing: Thing, before: SlideTheme, theme: SlideTheme): Thing =>
  changeNamed(thing, ({ color, key }, isShade) => {
    const own = resolveThemeColor(key, theme);
    if (!own || isShade || !isTrue({ color, key }, before)) return { color };
    return { color: color && colorWithOpacity(own, opacityOf(color)), key };
  });

function isTrue({ color, key }: Named, theme: SlideTheme): boolean {
  const known = normalizeThemeColorKey(key);
  const own = known && (resolveThemeColor(known, theme) ?? DEFAULT_KEY_COLORS[known]);
  return !own || !color || normalizeHexColor(color) === own;
}

/** `isShade` says that the colour is a lighter or darker one than the theme's. */
type Change = (named: Named, isShade: boolean) => Named;

function changeNamed<Thing>(thing: Thing, change: Change): Thing;
function changeNamed(thing: unknown, change: Change): unknown {
  if (typeof thing === "string") return thing.includes(KEY_IN_HTML) ? wordsNamed(thing, change) : thing;
  if (Array.isArray(thing)) return thing.map((each) => changeNamed(each, change));
  if (!isRecord(thing)) return thing;
  const changed = Object.fromEntries(
    Object.entries(thing).map(([name, value]) => [name, changeNamed(value, change)]),
  );
  for (const [name, field] of Object.entries(COLOR_OF)) {
    const [key, color] = [thing[name], thing[field]];
    if (typeof key !== "string" || !key) continue;
    const isShade = name === "fillThemeKey" && isRecord(thing["fillThemeTransforms"]);
    const next = change({ key, color: typeof color === "string" ? color : undefined }, isShade);
    if (next.color !== undefined) changed[field] = next.color;
    if (next.key) continue;
    delete changed[name];
    if (isShade) delete changed["fillThemeTransforms"];
  }
  const { themeColors: colors, themeColorKeys: keys } = thing;
  if (Array.isArray(colors) && Array.isArray(keys)) {
    const next = colors.map((color: string, at) =>
      keys[at] ? change({ color, key: String(keys[at]) }, false) : { color },
    );
    changed["themeColors"] = next.map(({ color }) => color);
    changed["themeColorKeys"] = next.map(({ key }) => key ?? "");
  }
  return changed;
}

const KEY_IN_HTML = "data-theme-color-key";
const NAMED_TAG = /<[^<>]*\sdata-theme-color-key="([^"]*)"[^<>]*>/g;
const COLOR_IN_STYLE = /(?<=[\s"';])color:\s*([^;"']+)/i;

const wordsNamed = (html: string, change: Change): string =>
  html.replace(NAMED_TAG, (tag, key: string) => {
    const { color, key: kept } = change({ key, color: COLOR_IN_STYLE.exec(tag)?.[1] }, false);
    const colored = color ? tag.replace(COLOR_IN_STYLE, () => `color: ${color}`) : tag;
    return kept ? colored : colored.replace(/\sdata-theme-color-key="[^"]*"/, "");
  });
