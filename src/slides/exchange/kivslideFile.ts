/*
 * Writes a deck as JSON in an envelope with format, version and time of saving, and reads such
 * text back with or without that envelope. Reading runs from JSON.parse through
 * normalizeImportedPresentation, which fills gaps in a copy of the deck. The steps on the way push
 * their warnings into one shared array, which the answer carries if it isn't empty. Whatever
 * throws in between becomes an answer with success false.
 */
import type { Presentation, SlidePreset, SlideTheme } from "#protocol/slides/model.ts";
import { isRecord } from "#protocol/values.ts";
import { messageOf } from "#src/bridge/values.ts";
import { defaultThemeColors } from "#protocol/slides/themeColors.ts";
import i18n from "#src/services/i18n.ts";
import { downloadBlob } from "#src/services/saveBlob.ts";
import { deckName } from "./deckName.ts";
import { unreadableText } from "./warnings.ts";

/** A whole deck in one file of our own, which loses nothing. Whoever writes one puts the pictures in as data. */
interface KivslideFile {
  format: typeof FORMAT;
  version: number;
  savedAt: string;
  presentation: Presentation;
}

const FORMAT = "kivslide";
/**
 * Goes into each file that is written. Files with a higher number are still opened, with a
 * warning.
 */
const VERSION = 1;
export const KIVSLIDE_ENDING = ".kivslide.json";

export type KivslideParseResult =
  | { success: true; presentation: Presentation; warnings?: string[] }
  | { success: false; error: string };

export function serializeKivslideFile(presentation: Presentation, pretty = false): string {
  const file: KivslideFile = {
    format: FORMAT,
    version: VERSION,
    savedAt: new Date().toISOString(),
    presentation,
  };
  return serializePresentationJson(file, pretty);
}

const serializePresentationJson = (value: unknown, pretty = false): string =>
  JSON.stringify(value, null, pretty ? 2 : undefined);

export function downloadKivslideFile(presentation: Presentation, fileName?: string): void {
  const text = serializeKivslideFile(presentation, true);
  // A given name is used as it stands and must bring its own ending; an empty one counts as not
  // given.
  const name = fileName || deckName(presentation.name) + KIVSLIDE_ENDING;
  downloadBlob(new Blob([text], { type: "application/json" }), name);
}

/** Reads a deck's file. Never fails: what is wrong stands in the answer. */
export function parseKivslideFile(text: string): KivslideParseResult {
  const warnings: string[] = [];
  try {
    // The cast checks nothing. It allows for both shapes, envelope and bare deck, and if the text
    // is "null", the next line throws into the catch below.
    const read = JSON.parse(text) as Partial<KivslideFile> & Partial<Presentation>;
    if (read.format === FORMAT) {
      // A file that states no version counts as the current one.
      const { version = VERSION } = read;
      if (version > VERSION)
        warnings.push(
          i18n.t(
            "kivslide:import.newerVersion",
            "文件版本 ({{version}}) 高于当前支持版本 ({{supported}})，部分数据可能丢失",
            { version, supported: VERSION },
          ),
        );
      // Arguments are evaluated from left to right, so normalizing has added its warnings before
      // succeeded looks at the array.
      return succeeded(normalizeImportedPresentation(read.presentation!, warnings), warnings);
    }
    // written without its envelope
    if (read.pages && read.canvasWidth)
      return succeeded(normalizeImportedPresentation(read as Presentation, warnings), warnings);
    const error = i18n.t(
      "kivslide:import.unknownFormat",
      "无法识别的文件格式，请确认是有效的 .kivslide.json 文件",
    );
    return { success: false, error };
  } catch (error) {
    return { success: false, error: unreadableText("JSON", messageOf(error)) };
  }
}

const succeeded = (presentation: Presentation, warnings: string[]): KivslideParseResult => ({
  success: true,
  presentation,
  ...(warnings.length > 0 && { warnings }),
});

/** A copy in which nothing is missing that a deck can't do without. */
function normalizeImportedPresentation(given: Presentation, warnings: string[]): Presentation {
  // An envelope without a deck ends here, and parseKivslideFile turns the throw into its answer.
  if (!isRecord(given)) throw new Error("presentation");
  // The copy must be deep, because pages and elements are changed in place below.
  const deck = structuredClone(given);
  if (!deck.id) {
    deck.id = newId("pres");
    warnings.push(i18n.t("kivslide:import.newId", "已自动生成 id"));
  }
  deck.name = deckName(deck.name);
  // A size of 0 counts as missing, too, since ||= replaces whatever is falsy.
  deck.canvasWidth ||= 1280;
  deck.canvasHeight ||= 720;
  deck.pages ||= [];
  // Has to follow the two sizes, which it divides by each other.
  deck.preset ||= presetFor(deck.canvasWidth, deck.canvasHeight);
  deck.theme = themeOf(deck.theme, warnings);
  for (const page of deck.pages) {
    page.id ||= newId("page");
    page.elements ||= [];
    for (const element of page.elements) {
      element.id ||= newId("el");
      // Here ??= lets 0 and false stand, so an invisible element stays invisible.
      element.opacity ??= 1;
      element.locked ??= false;
    }
  }
  return deck;
}

function newId(kind: "pres" | "page" | "el"): string {
  // Browsers offer randomUUID in secure contexts only. Without it, pages and elements get a random
  // part, as many are made within one millisecond; a deck makes do with the time.
  if (crypto.randomUUID) return crypto.randomUUID();
  return kind === "pres" ? `pres-${Date.now()}` : `${kind}-${Date.now()}-${Math.random()}`;
}

/**
 * The bounds themselves are excluded: 1200 × 1000 is exactly 1.2, so it isn't 4:3 and falls
 * through to 16:9, while exactly 1.5 is still 4:3.
 */
function presetFor(width: number, height: number): SlidePreset {
  const ratio = width / height;
  if (ratio > 1.5) return "16:9";
  if (ratio > 1.2) return "4:3";
  if (ratio < 0.8) return "poster";
  return height > width ? "xiaohongshu" : "16:9";
}

function themeOf(given: Partial<SlideTheme> | undefined, warnings: string[]): SlideTheme {
  const theme = { ...given };
  const hasPalette = Array.isArray(theme.themeColors) && theme.themeColors.length > 0;
  // A deck without any theme gets the default palette silently; the warning is for a theme that
  // lacks one.
  if (given && !hasPalette)
    warnings.push(i18n.t("kivslide:import.defaultColors", "主题调色板缺失，已使用默认调色板"));
  // The spread comes first, so further fields of the theme are kept while these four always end up
  // filled. The default palette is copied, so that a change to one deck doesn't reach the shared
  // array.
  return {
    ...theme,
    backgroundColor: theme.backgroundColor || "#ffffff",
    themeColors: hasPalette ? theme.themeColors! : [...defaultThemeColors],
    fontColor: theme.fontColor || "#333333",
    fontName: theme.fontName || "Microsoft YaHei",
  };
}
