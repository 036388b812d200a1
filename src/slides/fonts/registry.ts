import INTER_URL from "@fontsource-variable/inter/files/inter-latin-wght-normal.woff2?url";
import NOTO_SANS_SC_URL from "@fontsource/noto-sans-sc/files/noto-sans-sc-chinese-simplified-400-normal.woff2?url";

export { INTER_URL, NOTO_SANS_SC_URL };

/** A font that decks may use whether or not it is installed. */
export interface FontRegistryEntry {
  /** The font's name, by which it is found, too, in letters of any size. */
  family: string;
  category: FontCategory;
  /** The weights that the font has, at least one. */
  weights: readonly number[];
  /** The address of the font's file; "{weight}" in it stands for the weight. */
  urlPattern: string;
  /** Whether the font is made for Chinese, Japanese or Korean text. */
  cjk?: boolean;
}
export type FontCategory = "chinese" | "sansSerif" | "serif" | "monospace";

/** The fonts of the build: a deck of strangers makes no window ask another site for anything. */
const BUILT_IN: readonly FontRegistryEntry[] = [
  {
    family: "Inter",
    category: "sansSerif",
    weights: [100, 200, 300, 400, 500, 600, 700, 800, 900],
    urlPattern: INTER_URL,
  },
  { family: "Noto Sans SC", category: "chinese", weights: [400], urlPattern: NOTO_SANS_SC_URL, cjk: true },
];

const entries = new Map<string, FontRegistryEntry>();
resetRegistry();

export function resetRegistry(): void {
  entries.clear();
  registerFonts(BUILT_IN);
}

/** Adds a font. A known family stays as it is, unless `override` is set. */
export function registerFont(entry: FontRegistryEntry, override = false): void {
  const key = entry.family.toLowerCase();
  if (override || !entries.has(key)) entries.set(key, entry);
}

export function registerFonts(fonts: readonly FontRegistryEntry[], override = false): void {
  for (const entry of fonts) registerFont(entry, override);
}

export const getAvailableFonts = (): FontRegistryEntry[] => [...entries.values()];
export const findFont = (family: string): FontRegistryEntry | undefined => entries.get(family.toLowerCase());
export const getFontUrl = (family: string): string | undefined => findFont(family)?.urlPattern;
export const getCjkFonts = (): FontRegistryEntry[] => getAvailableFonts().filter(({ cjk }) => cjk);

/** The weight of a font that is nearest to this one; of two that are equally near, the one listed first. */
export function getClosestWeight(family: string, weight: number): number | undefined {
  const distance = (each: number) => Math.abs(each - weight);
  return findFont(family)?.weights.reduce((best, each) => (distance(each) < distance(best) ? each : best));
}

export function resolveFontFamily(
  family: string,
): { url: string; resolvedFamily: string; weights: readonly number[]; cjk: boolean } | undefined {
  const entry = findFont(family);
  if (!entry) return undefined;
  const { urlPattern, weights, cjk = false } = entry;
  return { url: urlPattern, resolvedFamily: entry.family, weights, cjk };
}

const CJK =
  /[\u4E00-\u9FFF\u3400-\u4DBF\u{20000}-\u{2A6DF}\u{2A700}-\u{2B73F}\u{2B740}-\u{2B81F}\u{2B820}-\u{2CEAF}\u{2CEB0}-\u{2EBEF}\u{30000}-\u{3134F}\u3000-\u303F\u3040-\u309F\u30A0-\u30FF\uFF00-\uFFEF]/u;

/** Whether a text has signs of Chinese, Japanese or Korean. */
export const containsCjk = (text: string): boolean => CJK.test(text);
