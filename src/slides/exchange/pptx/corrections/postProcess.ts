/*
 * Opens the written package, corrects its parts and packs it again. postProcessPptx sets the
 * theme, then sends the layouts and the slides through correct, one after another, and embeds the
 * used fonts last. Within correct, the patches find their shapes through names that are still
 * element ids, so the readable names may be set only after the last patch. The parts share one
 * package and one keeper of pattern pictures, so a pattern that is used on several pages is stored
 * once.
 */
import type { EmbeddedFont } from "#protocol/api/slide.ts";
import { LAYER_NAMES } from "#protocol/slides/layerNames.ts";
import type { Presentation, SlideElement } from "#protocol/slides/model.ts";
import { collectPresentationFonts, normalizeFontName } from "../../../fonts/deckFonts.ts";
import type { PptxExportOptions } from "../context.ts";
import { masterLayouts } from "../masters.ts";
import { officePicture } from "../officePictures.ts";
import { emptyRelationships, ensureContentTypeDefault, OfficePackage, relationshipsOf } from "../package.ts";
import { descendantsOf } from "../xml.ts";
import { applySlideAnimations } from "./animations.ts";
import { applyChartPatches } from "./charts.ts";
import {
  applyBackground,
  applyGradientFills,
  applyPatternFills,
  applyThemeColorFills,
  type KeptPicture,
} from "./fills.ts";
import { embedFonts } from "./fonts.ts";
import { applyGroups, applyTableRotations } from "./groups.ts";
import { applyArrowSizes, applyLineConnectors } from "./lines.ts";
import { applyMediaMetadata } from "./media.ts";
import { applyBulletStyles, applyTextIndents } from "./paragraphs.ts";
import { collectPagePatches, collectPptxPatches, type PptxPatchSet } from "./patches.ts";
import { applyThemeToPackage } from "./theme.ts";
import { applySlideTransition } from "./transitions.ts";

/**
 * Says in a written file what its writer doesn't know: gradients, groups, animations, the deck's own colours and fonts.
 * Should any of it fail, the file stays as it was written.
 */
export async function postProcessPptx(
  file: Blob,
  presentation: Presentation,
  embeddedFonts: readonly EmbeddedFont[],
  options: PptxExportOptions = {},
): Promise<Blob> {
  const slides = collectPptxPatches(presentation);
  const layouts = masterLayouts(presentation.pages);
  try {
    const opened = await OfficePackage.open(file);
    applyThemeToPackage(opened, presentation.theme);
    const keepPicture = patternKeeper(opened, options);
    for (const [at, { elements }] of layouts.entries()) {
      // The deck's layouts begin at the second file: index 0 is slideLayout2.xml, and
      // slideLayout1.xml is left alone here.
      const part = `ppt/slideLayouts/slideLayout${at + 2}.xml`;
      // Only elements are handed over, so a layout gets no background, transition or animation
      // from here.
      await correct(opened, part, elements, collectPagePatches({ elements: [...elements] }), keepPicture);
    }
    // Pages without a patch go through as well, because their shapes still need readable names.
    for (const [at, { elements }] of presentation.pages.entries())
      await correct(opened, `ppt/slides/slide${at + 1}.xml`, elements, slides.get(at), keepPicture);
    await embedFonts(opened, usedFonts(presentation, embeddedFonts));
    return opened.pack(6);
  } catch (error) {
    console.warn("[PPTX PostProcess] 后处理失败，返回原始文件:", error);
    // The corrections were made in the opened package, so this blob is still what the writer
    // produced.
    return file;
  }
}

type KeepPicture = (pattern: string) => Promise<KeptPicture | undefined>;

async function correct(
  file: OfficePackage,
  part: string,
  elements: readonly SlideElement[],
  patch: PptxPatchSet | undefined,
  keepPicture: KeepPicture,
): Promise<void> {
  const slide = file.read(part);
  // A part that the package lacks is passed over.
  if (!slide) return;
  if (patch) {
    // Pattern fills and charts work on this same object, which is written back once they are done;
    // a part without relationships starts with an empty set.
    const relationships = file.read(relationshipsOf(part)) ?? emptyRelationships();
    if (patch.background) applyBackground(slide, patch.background);
    applyTableRotations(slide, patch.tableRotations);
    applyGroups(slide, patch.groups);
    applyGradientFills(slide, patch.gradientFills);
    await applyPatternFills(slide, relationships, patch.patternFills, keepPicture);
    // This changes p:sp into p:cxnSp. Steps behind it that look for lines have to accept the new
    // kind, as applyArrowSizes does.
    applyLineConnectors(slide, patch.lineConnectors);
    applyChartPatches(file, slide, relationships, patch.chartPatches);
    applyMediaMetadata(slide, patch.mediaMetadata);
    applyTextIndents(slide, patch.textIndents);
    applyBulletStyles(slide, patch.bulletStyles);
    applyArrowSizes(slide, patch.lineArrowPatches);
    applyThemeColorFills(slide, patch.themeColorFills);
    if (patch.slideTransition) applySlideTransition(slide, patch.slideTransition);
    applySlideAnimations(slide, patch.slideAnimations);
    file.write(relationshipsOf(part), relationships);
  }
  // from here on nobody looks for them: people read these names
  const names = new Map(elements.map((element) => [element.id, element.name ?? LAYER_NAMES[element.type]]));
  for (const { attributes } of descendantsOf(slide, "p:cNvPr")) {
    // The whole name is tried first, since an id may itself contain a dash; then "abc-1" is read
    // as a part of "abc" and gets that element's name. A name that matches neither stays.
    const name = names.get(attributes["name"] ?? "") ?? names.get(attributes["name"]?.split("-")[0] ?? "");
    if (name) attributes["name"] = name;
  }
  file.write(part, slide);
}

/** Keeps the pictures of patterns, each once. */
function patternKeeper(file: OfficePackage, options: PptxExportOptions): KeepPicture {
  // Holds promises rather than results, so a second request made while the first is still running
  // shares it.
  const kept = new Map<string, Promise<KeptPicture | undefined>>();
  const keep = async (pattern: string): Promise<KeptPicture> => {
    const { data, ratio } = await officePicture(pattern, options);
    const { bytes, extension } = data;
    let number = 1;
    const name = () => `media/kivslide-shape-pattern-${number}.${extension}`;
    // From this search to the set below nothing is awaited, so two patterns that load at the same
    // time can't take the same number.
    while (file.files.has(`ppt/${name()}`)) number++;
    file.files.set(`ppt/${name()}`, bytes);
    const types = file.read("[Content_Types].xml");
    // The ending jpg has the media type image/jpeg; other endings serve as they are.
    const type = `image/${extension === "jpg" ? "jpeg" : extension}`;
    if (types && ensureContentTypeDefault(types, extension, type)) file.write("[Content_Types].xml", types);
    // The target is relative to the folder of the slide or layout, both of which lie one level
    // below ppt.
    return { target: `../${name()}`, ratio };
  };
  return (pattern) => {
    // A picture that fails gives undefined instead of an error, so one bad pattern doesn't cost
    // the other corrections. The failure is remembered too and not tried again.
    const known = kept.get(pattern) ?? keep(pattern).catch(() => undefined);
    kept.set(pattern, known);
    return known;
  };
}

/** The fonts that texts use: files may only bring along those. */
function usedFonts(presentation: Presentation, fonts: readonly EmbeddedFont[]): EmbeddedFont[] {
  const { fontName, headingFontName } = presentation.theme;
  // Both sides are normalized and put in lower case, so spelling that differs just in case still
  // matches. The theme's fonts count as used even if no text names them.
  const used = new Set(
    [...collectPresentationFonts(presentation), fontName, headingFontName].map((name) =>
      normalizeFontName(name).toLowerCase(),
    ),
  );
  return fonts.filter(({ name }) => used.has(normalizeFontName(name).toLowerCase()));
}
