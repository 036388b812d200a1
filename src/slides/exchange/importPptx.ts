/*
 * Turns the bytes of a PowerPoint file into a presentation, through a registered adapter if there
 * is one and otherwise with a small reader that runs right here. The small reader unpacks the
 * entries below ppt/, takes page size, theme and media from them, and then hands the markup of
 * each slide to parseSlidePart in showing order. One set of warning kinds passes through these
 * steps and becomes texts at the end, so a kind shows up once however many slides raise it.
 * Whatever the small reader throws comes back as a result with success false.
 */
import type { PptxWarningKind } from "#protocol/api/slide.ts";
import type { SlideFonts } from "#protocol/slides/model.ts";
import { createPresentationId } from "#protocol/slides/ids.ts";
import type { Presentation, SlidePage } from "#protocol/slides/model.ts";
import { emuToPx, pxToPt } from "#protocol/slides/units.ts";
import { messageOf } from "#src/bridge/values.ts";
import { listArchive, unpackWhole } from "#src/files/archive.ts";
import { toBase64 } from "#src/services/base64.ts";
import i18n from "#src/services/i18n.ts";
import { deckName } from "./deckName.ts";
import { attributeOf, elementIn, elementsIn, relationshipsIn, wholeNumber } from "./localPptx/markup.ts";
import { fileExtensionOf, mimeTypeForExtension } from "./localPptx/mediaNames.ts";
import { parseSlidePart } from "./localPptx/page.ts";
import { DEFAULT_SCHEME, DEFAULT_THEME, parseThemePart, themeToSlideTheme } from "./localPptx/theme.ts";
import { unreadableText, warningTexts } from "./warnings.ts";

interface PptxImportStats {
  /**
   * Slides that were read; one whose entry is missing from the archive isn't counted.
   */
  totalSlides: number;
  /** The number of all elements, also of those that couldn't be read. */
  totalElements: number;
  /**
   * Includes shapes that were read in part, which are on their page all the same.
   */
  unsupportedElements: number;
  /**
   * Files turned into data, whether or not a slide refers to them; SVG files are left out.
   */
  mediaFiles: number;
}

export interface PptxImportResult {
  success: boolean;
  presentation?: Presentation;
  warnings?: string[];
  stats?: PptxImportStats;
  error?: string;
  /** The fonts that the file brings along; only of what the server has read. */
  fontMeta?: SlideFonts;
}

export interface PptxImportAdapter {
  importFromFile(file: File): Promise<PptxImportResult>;
}

/**
 * Shared by the whole module and empty until it is set; a later call replaces the earlier adapter.
 */
let adapter: PptxImportAdapter | undefined;
export const setPptxImportAdapter = (next: PptxImportAdapter): void => void (adapter = next);

/** Has the server read a PowerPoint file, where somebody has registered that. */
export async function importPPTXFromFile(file: File): Promise<PptxImportResult> {
  // The adapter's answer is final: if it fails, the small reader doesn't step in.
  if (adapter) return adapter.importFromFile(file);
  return importPPTXFromBuffer(new Uint8Array(await file.arrayBuffer()), file.name);
}

/** The small reader, for a window that can't reach the server: texts, shapes and pictures of each page. Never fails. */
export async function importPPTXFromBuffer(
  bytes: Uint8Array<ArrayBuffer>,
  fileName?: string,
): Promise<PptxImportResult> {
  try {
    return readPackage(await unpack(bytes), fileName);
  } catch (error) {
    return { success: false, error: unreadableText("PPTX", messageOf(error)) };
  }
}

/** The small reader counts all letters in pixels, as shapes do; text boxes count theirs in points. */
export const inPoints = (deck: Presentation): Presentation => ({
  ...deck,
  pages: deck.pages.map((page) => ({
    ...page,
    elements: page.elements.map((element) =>
      element.type === "text" && element.defaultFontSize
        ? { ...element, defaultFontSize: pxToPt(element.defaultFontSize) }
        : element,
    ),
  })),
});

type Entries = ReadonlyMap<string, Uint8Array>;

/** What is in a file may be far larger than the file. */
const MOST_BYTES = 300 * 1024 * 1024;

async function unpack(bytes: Uint8Array<ArrayBuffer>): Promise<Entries> {
  // One object goes along to each entry in turn, so that the limit can hold for their sum and not
  // for each alone.
  const budget = { bytes: MOST_BYTES };
  const entries = new Map<string, Uint8Array>();
  // Entries outside ppt/ aren't unpacked. If a name comes twice, the later bytes replace the
  // earlier ones.
  for (const file of listArchive(bytes))
    if (file.name.startsWith("ppt/")) entries.set(file.name, await unpackWhole(file, budget));
  return entries;
}

const SLIDES = "ppt/slides/";
const MEDIA = "ppt/media/";

function readPackage(entries: Entries, fileName = ""): PptxImportResult {
  const text = (path: string) => {
    // A missing entry gives undefined but an empty one gives "", since even an empty Uint8Array is
    // truthy.
    const bytes = entries.get(path);
    return bytes && new TextDecoder().decode(bytes);
  };
  const presentation = text("ppt/presentation.xml");
  // The one part that must be there: a missing theme or relationship list counts as empty text,
  // and a missing slide is skipped with a warning.
  if (presentation === undefined) {
    const error = i18n.t("kivslide:import.noPresentation", "无效的 PPTX 文件：缺少 presentation.xml");
    return { success: false, error };
  }
  const warnings = new Set<PptxWarningKind>();
  const size = elementIn(presentation, "p:sldSz");
  const [cx, cy] = [wholeNumber(size, "cx"), wholeNumber(size, "cy")];
  // Each side falls back on its own if it is absent or 0.
  const [width, height] = [cx ? emuToPx(cx) : 1280, cy ? emuToPx(cy) : 720];

  const theme = parseThemePart(text("ppt/theme/theme1.xml") ?? "");
  // Without colours of its own the theme counts as none, for the pages as for the deck. Otherwise
  // its colours lie over the default scheme, so that names it lacks still resolve.
  const hasColors = Object.keys(theme.colors).length > 0;
  // Has to come before the pages, which look their pictures up in this map by file name.
  const media = readMedia(entries, warnings);
  const pages: SlidePage[] = [];
  let [totalElements, unsupportedElements] = [0, 0];
  for (const path of slidesOf(presentation, text("ppt/_rels/presentation.xml.rels") ?? "")) {
    const markup = text(path);
    if (markup === undefined) {
      warnings.add("pages");
      continue;
    }
    // For ppt/slides/slide3.xml the relationships are in ppt/slides/_rels/slide3.xml.rels. Ids
    // such as rId2 hold within one slide, so each page needs a map of its own.
    const read = parseSlidePart(markup, {
      colors: hasColors ? { ...DEFAULT_SCHEME, ...theme.colors } : DEFAULT_SCHEME,
      fonts: theme,
      relationships: relationshipsIn(text(`${path.replace(SLIDES, `${SLIDES}_rels/`)}.rels`) ?? ""),
      media,
      warnings,
    });
    pages.push(read.page);
    totalElements += read.elementCount;
    unsupportedElements += read.unsupportedCount;
  }
  // 1024 × 768 gives 1.33 and so 4:3. 1280 × 720 gives 1.78 and so 16:9, which also takes in
  // square and upright pages; the canvas keeps the real size either way.
  const ratio = width / height;
  const now = new Date().toISOString();
  return {
    success: true,
    presentation: {
      id: createPresentationId(),
      name: deckName(fileName.replace(/\.pptx$/i, "")),
      preset: ratio <= 1.5 && ratio > 1.2 ? "4:3" : "16:9",
      canvasWidth: Math.round(width),
      canvasHeight: Math.round(height),
      pages,
      theme: hasColors ? themeToSlideTheme(theme) : DEFAULT_THEME,
      createdAt: now,
      updatedAt: now,
    },
    ...(warnings.size > 0 && {
      warnings: warningTexts([...warnings].map((kind) => ({ kind, pages: [] }))),
    }),
    stats: { totalSlides: pages.length, totalElements, unsupportedElements, mediaFiles: media.size },
  };
}

/** The paths of the slides in the order in which they are shown; one that the list lacks comes last. */
function slidesOf(presentation: string, relationships: string): string[] {
  const paths = new Map(
    [...relationshipsIn(relationships)].flatMap(([id, { target }]) => {
      // Targets are relative to ppt/ or start at the root of the package: slides/slide1.xml and
      // /ppt/slides/slide1.xml both become ppt/slides/slide1.xml.
      const path = target.startsWith("/") ? target.slice(1) : `ppt/${target}`;
      // The same list names masters, themes and more, which drop out here by their path.
      return path.startsWith(SLIDES) ? [[id, path] as const] : [];
    }),
  );
  // The order of these entries is the showing order, which the numbers in the file names needn't
  // follow. An id that leads to no slide drops out.
  const listed = elementsIn(presentation, "p:sldId").flatMap(
    (each) => paths.get(attributeOf(each, "r:id") ?? "") ?? [],
  );
  // A set keeps the place where a value first came in: with a, b, c related and c, a listed, the
  // result is c, a, b, and no slide is read twice.
  return [...new Set([...listed, ...paths.values()])];
}

function readMedia(entries: Entries, warnings: Set<PptxWarningKind>): Map<string, string> {
  const media = new Map<string, string>();
  for (const [path, bytes] of entries) {
    if (!path.startsWith(MEDIA) || path.endsWith("/")) continue;
    const name = path.slice(MEDIA.length);
    // A file without an ending becomes application/octet-stream, so it can still be found by name.
    const ending = fileExtensionOf(name) ?? "bin";
    // a drawing may hold scripts
    if (ending === "svg") warnings.add("pictures");
    else media.set(name, `data:${mimeTypeForExtension(ending)};base64,${toBase64(bytes)}`);
  }
  return media;
}
