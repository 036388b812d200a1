/*
 * Turns a deck into a PPTX blob in one pass. The deck is first prepared for office programs; then
 * the writer gets the layouts, made from the master elements, and after them the slides, each with
 * its background, elements and notes. Elements are sent by type to their own exporters, which
 * share one context for options and warnings. What the writer can't say itself is put in by a last
 * step over the finished package.
 */
import type { Presentation, SlideCanvasElement, SlideElement, SlidePage } from "#protocol/slides/model.ts";
import { resolveThemeColor } from "#protocol/slides/themeColors.ts";
import { pxToInch } from "#protocol/slides/units.ts";
import { exportChartElement } from "./charts.ts";
import { toPptxColor } from "./colors.ts";
import { addElementPlaceholder } from "./common.ts";
import { createExportContext, type PptxExportContext, type PptxExportOptions } from "./context.ts";
import { postProcessPptx } from "./corrections/postProcess.ts";
import { exportLatexElement } from "./formulas.ts";
import { exportImageElement } from "./images.ts";
import { exportLineElement } from "./lines.ts";
import { layoutKey, masterLayouts } from "./masters.ts";
import { exportAudioElement, exportVideoElement } from "./media.ts";
import { pictureOnPaper } from "./officePictures.ts";
import { forOfficePrograms } from "./preparedDeck.ts";
import { exportShapeElement } from "./shapes.ts";
import { exportTableElement } from "./tables.ts";
import { exportTextElement } from "./text.ts";
import { PresentationWriter } from "./writer/presentation.ts";
import type { SlidePart } from "./writer/slidePart.ts";

/**
 * A deck as a PPTX file. An element that can't be written leaves the others as they are; whatever looks otherwise there is
 * told by `onWarning`.
 */
export async function exportPresentationToPptx(
  deck: Presentation,
  options: PptxExportOptions = {},
  onProgress?: (done: number, total: number) => void,
): Promise<Blob> {
  // From here on the prepared deck is used throughout, also by the last step, so that pages and
  // elements agree with what was written.
  const presentation = forOfficePrograms(deck);
  const { pages, name, canvasWidth, canvasHeight } = presentation;
  const context = createExportContext(presentation, options);
  const writer = new PresentationWriter({
    author: options.author ?? "Norvane Slides",
    company: options.company ?? "",
    title: (options.title ?? name) || "演示文稿",
    subject: options.subject ?? "",
    width: pxToInch(canvasWidth),
    height: pxToInch(canvasHeight),
  });
  const layouts = new Map<string, number>();
  // Layouts come before slides, since a slide looks up the number of its layout by the key of its
  // page. Pages with the same key share one layout; a page whose key has none takes number 0.
  for (const { key, elements } of masterLayouts(pages)) {
    const [layout, place] = writer.addLayout();
    layouts.set(key, place);
    await exportElements(layout, elements, context);
  }
  for (const [at, page] of pages.entries()) {
    onProgress?.(at, pages.length);
    const slide = writer.addSlide();
    slide.layout = layouts.get(layoutKey(page)) ?? 0;
    slide.isHidden = page.slideType === "hidden";
    await applySlideBackground(slide, page, presentation, context);
    const paper = paperOf(page, presentation);
    // Each page gets a shallow copy of the context with its own paper colour, so the colour
    // doesn't leak into the next page while the list of warnings stays the same array.
    await exportElements(slide, page.elements, { ...context, paper });
    slide.notes = page.remark ?? "";
  }
  // Within the loop the count is that of the pages already done, from 0 on; the full count comes
  // here, before the package is corrected.
  onProgress?.(pages.length, pages.length);
  const file = await postProcessPptx(writer.write(), presentation, options.embeddedFonts ?? [], options);
  // Warnings are handed over in one call at the end, as a copy, and not at all if there are none.
  if (context.warnings.length > 0) options.onWarnings?.([...context.warnings]);
  return file;
}

async function exportElements(
  slide: SlidePart,
  elements: readonly SlideElement[],
  context: PptxExportContext,
): Promise<void> {
  // Elements are written one after another, because their order in the list is the order in which
  // they cover each other. An error is caught for each element, so the loop goes on with the next.
  for (const element of elements)
    try {
      await exportSlideElement(slide, element, context);
    } catch (error) {
      console.warn(`[PPTX Export] 元素 ${element.id} (${element.type}) 导出失败:`, error);
    }
}

async function exportSlideElement(
  slide: SlidePart,
  element: SlideElement,
  context: PptxExportContext,
): Promise<void> {
  switch (element.type) {
    case "text":
      return exportTextElement(slide, element, context);
    case "image":
      return exportImageElement(slide, element, context);
    case "shape":
      return exportShapeElement(slide, element, context);
    case "line":
      return exportLineElement(slide, element, context);
    case "table":
      return exportTableElement(slide, element, context);
    case "chart":
      return exportChartElement(slide, element, context);
    case "latex":
      return exportLatexElement(slide, element, context);
    case "video":
      return exportVideoElement(slide, element, context);
    case "audio":
      return exportAudioElement(slide, element, context);
    case "canvas":
      return exportWhiteboard(slide, element, context);
    default:
      return addElementPlaceholder(slide, element);
  }
}

/** Exports a drawing by its stored picture, as on the page. */
async function exportWhiteboard(
  slide: SlidePart,
  { thumbnail, canvasTitle, ...board }: SlideCanvasElement,
  context: PptxExportContext,
): Promise<void> {
  // A drawing without a stored picture gets a placeholder. Otherwise it becomes an image element
  // shown whole within its box, and so shares the fallbacks of images.
  if (!thumbnail) return addElementPlaceholder(slide, { ...board });
  const picture = { fixedRatio: true, objectFit: "contain", altText: canvasTitle ?? "" } as const;
  return exportImageElement(slide, { ...board, ...picture, type: "image", src: thumbnail }, context);
}

/** The colour of the page's background; nothing where a picture lies there. */
function paperOf({ background }: SlidePage, { theme }: Presentation): string | undefined {
  switch (background?.type) {
    case "theme":
      // An empty string counts as no colour here: the theme's own copy comes first, then the
      // background's, then the key is resolved against the theme.
      return background.theme.color || background.color || resolveThemeColor(background.theme.key, theme);
    case "solid":
      return background.color;
    case "gradient":
      // the corrections of the file put the others in
      return background.gradient.colors[0]?.color;
    case "image":
      return undefined;
    default:
      return theme.backgroundColor;
  }
}

async function applySlideBackground(
  slide: SlidePart,
  page: SlidePage,
  presentation: Presentation,
  { options }: PptxExportContext,
): Promise<void> {
  const { background } = page;
  if (background?.type !== "image") {
    // A page without a background gets no colour of its own, although paperOf still names the
    // theme's background to its elements.
    const color = background && paperOf(page, presentation);
    if (color) slide.setBackgroundColor({ color: toPptxColor(color) });
    return;
  }
  const { src, size } = background.image;
  // A tiled picture is passed without paper, so it isn't fitted to the ratio of the page.
  const isTiled = size === "repeat";
  const paper = {
    ratio: presentation.canvasWidth / presentation.canvasHeight,
    color: presentation.theme.backgroundColor,
    isWhole: size === "contain",
  };
  // A picture that can't be loaded leaves the page without it, and the elements are still written.
  const picture = await pictureOnPaper(src, isTiled ? undefined : paper, options).catch(() => undefined);
  if (picture) await slide.setBackgroundPicture(picture, isTiled);
}
