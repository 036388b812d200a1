/*
 * Finds out which fonts a scene's texts need and fetches those that aren't loaded yet. scanFonts
 * gathers families, weights, styles and text; preloadFromScanResult then sees to the Chinese font
 * and the default one, drops what is loaded or blocked, and loads the rest in parallel. Turning
 * bytes into usable faces is left to the one FontLoader given to setFontLoader, which has to be
 * called first. The usage list and the failure memory are shared by all calls: one decides which
 * families are unloaded, the other which are left alone for a while.
 */
import { createLogger } from "#src/services/log.ts";
import { containsCjk, NOTO_SANS_SC_URL, resolveFontFamily } from "./registry.ts";

/** Elements by their ids. Only those of the type "text" count. */
export type FontScene = ReadonlyMap<string, FontSceneElement>;

export interface FontSceneElement extends FontChoice {
  type: string;
  /**
   * Serves as the element's text: scanFonts adds it to allText, while content counts only as a
   * tree of nodes, not as a string.
   */
  name?: string;
  content?: string | FontTextNode;
}
interface FontChoice {
  /** The address of the font's own file; without one the family is looked up. */
  fontUrl?: string;
  fontFamily?: string;
  fontWeight?: "bold" | number;
  fontStyle?: string;
}
type FontTextNode = (FontChoice & { text: string }) | { children: readonly FontTextNode[] };

interface ScannedFont {
  url: string;
  family: string;
  /**
   * Each weight is paired with each style, so {400, 700} and {normal, italic} mean four faces,
   * even if the scene uses just two of them.
   */
  weights: Set<number>;
  styles: Set<string>;
  cjk: boolean;
}

export interface FontScanResult {
  /** The fonts by the address of their files. */
  fonts: Map<string, ScannedFont>;
  allText: string;
  hasCjk: boolean;
}

/** Puts fonts to where they are used. */
export interface FontLoader {
  loadDefaultFont(): Promise<boolean>;
  isFontLoaded(family: string, weight: number, style: string): boolean;
  loadFontFromData(family: string, bytes: ArrayBuffer, weight: number, style: string): Promise<void>;
  unloadFontFamily(family: string): void;
}

export interface PreloadOptions {
  skipCjk?: boolean;
  skipDefault?: boolean;
  signal?: AbortSignal;
  /** The font's file in place of a download. */
  cjkFontData?: ArrayBuffer;
  extraFontUrls?: readonly string[];
}

export interface PreloadResult {
  /**
   * Includes the Chinese font even if it was there before; scanned fonts count only when this call
   * loaded them.
   */
  loadedCount: number;
  failedFamilies: string[];
  cjkLoaded: boolean;
  allText: string;
}

const CJK_FAMILY = "Noto Sans SC";
const ALWAYS_THERE = ["Inter", "sans-serif"];
const NEVER_EVICTED = ["Inter", CJK_FAMILY];
const MOST_FAMILIES = 50;
const MOST_FAILURES = 3;
const FIRST_WAIT_MS = 60_000;

const log = createLogger("FontPreloader");

let installed: FontLoader | null = null;
/** The one used last comes last. */
const fontUsageLru = new Set<string>();
const fontFailureMemory = new Map<string, { count: number; lastAttempt: number }>();

export const setFontLoader = (loader: FontLoader | null): void => void (installed = loader);

/**
 * Its callers are async, so a missing loader reaches whoever preloads as a rejected promise.
 */
function neededLoader(): FontLoader {
  if (!installed)
    throw new Error(
      "[FontPreloader] No FontLoader registered. Call setFontLoader() before using the preloader.",
    );
  return installed;
}

// ---- What a scene needs

export function scanFonts(scene: FontScene): FontScanResult {
  const fonts: FontScanResult["fonts"] = new Map();
  const texts: string[] = [];
  for (const element of textElements(scene)) {
    addChoice(fonts, element);
    const { content } = element;
    for (const leaf of typeof content === "object" ? leavesOf(content) : []) {
      addChoice(fonts, leaf);
      texts.push(leaf.text);
    }
    texts.push(element.name ?? "");
  }
  const allText = texts.join("");
  return { fonts, allText, hasCjk: containsCjk(allText) };
}

const textElements = (scene: FontScene) => [...scene.values()].filter(({ type }) => type === "text");

const leavesOf = (node: FontTextNode): (FontChoice & { text: string })[] =>
  "children" in node ? node.children.flatMap(leavesOf) : [node];

function addChoice(fonts: FontScanResult["fonts"], { fontUrl, fontFamily, ...look }: FontChoice): void {
  // Number(undefined) is NaN, so a missing weight becomes 400, and so does 0.
  const weight = look.fontWeight === "bold" ? 700 : Number(look.fontWeight) || 400;
  const style = look.fontStyle === "italic" ? "italic" : "normal";
  if (fontUrl)
    return addFont(fonts, { url: fontUrl, family: fontFamily || nameOfFile(fontUrl), weight, style });
  // A family that the registry doesn't resolve is left out without being reported as failed.
  const known = fontFamily && !ALWAYS_THERE.includes(fontFamily) ? resolveFontFamily(fontFamily) : undefined;
  if (known) addFont(fonts, { ...known, family: known.resolvedFamily, weight, style });
}

function addFont(
  fonts: FontScanResult["fonts"],
  { url, family, cjk = false, weight = 400, style = "normal" }: AddedFont,
): void {
  // The address is the key: a second use of a file adds its weight and style but keeps the first
  // family name.
  const font = fonts.get(url) ?? { url, family, weights: new Set(), styles: new Set(), cjk };
  font.weights.add(weight);
  font.styles.add(style);
  fonts.set(url, font);
}
interface AddedFont {
  url: string;
  family: string;
  cjk?: boolean;
  weight?: number;
  style?: string;
}

/**
 * Gives "own" for /fonts/own.woff2; only the last dot and what follows it go.
 */
const nameOfFile = (url: string) => (url.split("/").at(-1) ?? url).replace(/\.[^.]*$/, "");

// ---- Loading it

export const preloadFontsForScene = (scene: FontScene, options?: PreloadOptions): Promise<PreloadResult> =>
  preloadFromScanResult(scanFonts(scene), options);

async function preloadFromScanResult(
  { fonts: scanned, allText, hasCjk }: FontScanResult,
  { skipCjk = false, skipDefault = false, signal, cjkFontData, extraFontUrls = [] }: PreloadOptions = {},
): Promise<PreloadResult> {
  const loader = neededLoader();
  // Without Chinese characters in allText, or with skipCjk, nothing is fetched here. It is awaited
  // before the check for missing fonts, so that a scanned entry for the same face can already be
  // found loaded.
  const cjkLoaded = !skipCjk && hasCjk && (await loadCjkFont(cjkFontData, signal));
  const isDefaultLoaded = !skipDefault && (await loader.loadDefaultFont());

  // A copy, so that the extra fonts don't end up in the caller's scan result.
  const fonts = new Map(scanned);
  for (const url of extraFontUrls) {
    if (signal?.aborted) break;
    if (!fonts.has(url)) addFont(fonts, { url, family: nameOfFile(url) });
  }
  // A blocked font is passed over silently: it is neither in loadedCount nor in failedFamilies.
  // One missing face makes the whole entry load again.
  const missing = [...fonts.values()].filter((font) => {
    if (isBlocked(font.family)) return false;
    const isLoaded = facesOf(font).every(([weight, style]) =>
      loader.isFontLoaded(font.family, weight, style),
    );
    if (isLoaded) markUsed(font.family);
    return !isLoaded;
  });
  // A failed download gives false instead of a rejection, so one bad font doesn't stop the others.
  // The results keep the order of missing, by which the next line matches them.
  const results = await Promise.all(missing.map((font) => loadFontEntry(font, signal)));
  const failedFamilies = missing.filter((_, at) => !results[at]).map(({ family }) => family);
  // With the Chinese and the default font there, three missing and one of them failed, this is 1 +
  // 1 + 3 - 1 = 4.
  const loadedCount = Number(cjkLoaded) + Number(isDefaultLoaded) + missing.length - failedFamilies.length;
  const failures =
    failedFamilies.length > 0 ? `, ${failedFamilies.length} failed: ${failedFamilies.join(", ")}` : "";
  log.info(`Loaded ${loadedCount} font(s)${failures}`);
  return { loadedCount, failedFamilies, cjkLoaded, allText };
}

const facesOf = ({ weights, styles }: ScannedFont) =>
  [...weights].flatMap((weight) => [...styles].map((style) => [weight, style] as const));

async function loadFontEntry(font: ScannedFont, signal: AbortSignal | undefined): Promise<boolean> {
  const { url, family, weights, styles } = font;
  const loader = neededLoader();
  try {
    // Kept by address: a pattern without {weight} gives a single one, so its file is fetched once
    // and handed over for each face.
    const files = new Map<string, ArrayBuffer>();
    for (const [weight, style] of facesOf(font)) {
      const address = url.replace("{weight}", String(weight));
      if (!files.has(address)) {
        const response = await fetch(address, { signal: signal ?? null });
        if (!response.ok) {
          log.warn(`Failed to download "${family}": ${response.status}`);
          noteFailure(family);
          return false;
        }
        files.set(address, await response.arrayBuffer());
      }
      await loader.loadFontFromData(family, files.get(address)!, weight, style);
    }
    markUsed(family);
    const size = sizeOf([...files.values()]);
    log.info(`Loaded "${family}" w=[${[...weights].join(",")}] s=[${[...styles].join(",")}] (${size} KB)`);
    return true;
  } catch (error) {
    // An aborted download says nothing about the font, so it doesn't count towards blocking,
    // though the family is still listed as failed.
    if (signal?.aborted) return false;
    noteFailure(family);
    log.warn(`Failed to load "${family}":`, error);
    return false;
  }
}

/** True when Chinese text has a font, whatever this machine lacks. */
async function loadCjkFont(data?: ArrayBuffer, signal?: AbortSignal): Promise<boolean> {
  const loader = neededLoader();
  // Failures below aren't noted in fontFailureMemory, so the next scene with Chinese text tries
  // again at once.
  if (loader.isFontLoaded(CJK_FAMILY, 400, "normal")) return true;
  try {
    let bytes = data;
    if (!bytes) {
      log.info(`Downloading CJK font (${CJK_FAMILY})...`);
      const response = await fetch(NOTO_SANS_SC_URL, { signal: signal ?? null });
      if (!response.ok) {
        log.warn(`CJK font download failed: ${response.status}`);
        return false;
      }
      bytes = await response.arrayBuffer();
    }
    await loader.loadFontFromData(CJK_FAMILY, bytes, 400, "normal");
    log.info(`CJK font loaded (${sizeOf([bytes])} KB)`);
    return true;
  } catch (error) {
    if (!signal?.aborted) log.warn("CJK font load failed:", error);
    return false;
  }
}

/**
 * In KB, rounded: 1536 bytes give 2.
 */
const sizeOf = (files: readonly ArrayBuffer[]) =>
  Math.round(files.reduce((sum, { byteLength }) => sum + byteLength, 0) / 1024);

// ---- What is remembered

function markUsed(family: string): void {
  // Adding a value that a Set already has leaves it in its place; only deleting it first moves the
  // family to the end.
  fontUsageLru.delete(family);
  fontUsageLru.add(family);
  const evictable = [...fontUsageLru].filter((each) => !NEVER_EVICTED.includes(each));
  // At 51 families this takes the one oldest evictable entry. Those in NEVER_EVICTED count towards
  // the size but can't be picked.
  for (const oldest of evictable.slice(0, Math.max(0, fontUsageLru.size - MOST_FAMILIES))) {
    fontUsageLru.delete(oldest);
    try {
      installed?.unloadFontFamily(oldest);
    } catch {
      // one that can't be taken away only takes some memory
    }
    log.info(`Evicted font family "${oldest}" (LRU limit ${MOST_FAMILIES})`);
  }
}

function noteFailure(family: string): void {
  const count = (fontFailureMemory.get(family)?.count ?? 0) + 1;
  // The wait runs from the failure, not from the start of the download.
  fontFailureMemory.set(family, { count, lastAttempt: Date.now() });
}

/** Whether a font that failed waits. After each failure it does so twice as long, and after the third for good. */
function isBlocked(family: string): boolean {
  const failure = fontFailureMemory.get(family);
  if (!failure) return false;
  const { count, lastAttempt } = failure;
  // The first failure blocks for 60,000 ms and the second for 120,000; a third meets the first
  // condition, so its time no longer matters.
  return count >= MOST_FAILURES || Date.now() - lastAttempt < FIRST_WAIT_MS * 2 ** (count - 1);
}
