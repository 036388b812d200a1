import type { TextKey } from "#src/locales/textKey.ts";
import { kindOfFont } from "../elements/fonts.ts";
import { containsCjk, type FontCategory, type FontRegistryEntry } from "./registry.ts";

/** A row in a list of fonts. */
export interface FontOption {
  label: string;
  /** The font as elements name it; "" for none of their own. */
  value: string;
  /** The name of the group, in words. */
  group?: string;
}

type GroupKey = `kivslide:font.${"document" | FontCategory}`;
export type Translate = (key: TextKey) => string;

/** The groups of fonts in the order in which they are offered. */
const GROUPS: readonly GroupKey[] = [
  "kivslide:font.document",
  "kivslide:font.chinese",
  "kivslide:font.sansSerif",
  "kivslide:font.serif",
  "kivslide:font.monospace",
];

/** The fonts that are offered where nobody can tell which there are. */
const USUAL_FONTS = `
  Microsoft YaHei, PingFang SC, SimSun, KaiTi, Arial, Calibri, Verdana, Times New Roman, Georgia,
  Courier New, Consolas`
  .trim()
  .split(/,\s+/);

const CHINESE =
  /^(?:pingfang|stkaiti|stheiti|stsong|stfangsong|hiragino|noto sans (?:sc|tc|jp|kr)|wenquanyi|microsoft yahei|simhei|simsun|kaiti|fangsong|dengxian|fzlantinghei|fzsongti|source han)/i;

/** The group in which a font is offered, by its name. */
export function classifyFontFamily(family: string): GroupKey {
  if (containsCjk(family) || CHINESE.test(family)) return "kivslide:font.chinese";
  return `kivslide:font.${kindOfFont(family) ?? "sansSerif"}`;
}

/** Fonts of this machine and those that the deck names besides; first of all the way back to none. */
export function buildFontOptions(
  localFamilies: readonly string[],
  documentFonts: readonly string[],
  translate: Translate,
  shared: readonly FontRegistryEntry[] = [],
): FontOption[] {
  const options = new Map<string, FontOption>();
  const add = (family: string, label: string, group: GroupKey) => {
    if (family && !options.has(family.toLowerCase()))
      options.set(family.toLowerCase(), { label, value: family, group: translate(group) });
  };
  for (const family of localFamilies.length > 0 ? localFamilies : USUAL_FONTS)
    add(family, family, classifyFontFamily(family));
  const ofDocument = translate("kivslide:font.document");
  for (const name of documentFonts)
    add(name.trim(), `${name.trim()} (${ofDocument})`, "kivslide:font.document");
  for (const { family, category } of shared) add(family, family, `kivslide:font.${category}`);

  const ranks = GROUPS.map(translate);
  const rankOf = ({ group = "" }: FontOption) => ranks.indexOf(group);
  const sorted = [...options.values()].sort(
    (one, other) => rankOf(one) - rankOf(other) || collator.compare(one.label, other.label),
  );
  return [{ label: translate("kivslide:font.default"), value: "" }, ...sorted];
}

const collator = new Intl.Collator("zh-Hans");
