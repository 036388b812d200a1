/*
 * Connects decks to the general font preloader. On import it installs a loader built on the
 * browser's FontFace and document.fonts; preloadDeckFonts then turns a presentation into a small
 * scene, from which the preloader decides what to fetch and calls that loader back. The loader
 * keeps its faces by plain family name, while the browser may know them under a deck name.
 */
import type { Presentation, SlideElement } from "#protocol/slides/model.ts";
import { deckFaceName } from "../elements/fonts.ts";
import { collectPresentationFonts } from "./deckFonts.ts";
import { probeFontByCanvas } from "./localFonts.ts";
import { type FontSceneElement, preloadFontsForScene, setFontLoader } from "./preloader.ts";
import { getCjkFonts } from "./registry.ts";

/** Loads those fonts of the build that the deck's texts need here. */
export async function preloadDeckFonts(presentation: Presentation, signal?: AbortSignal): Promise<void> {
  const families = collectPresentationFonts(presentation);
  const texts = presentation.pages.flatMap(({ elements }) => elements.map(textIn));
  // One made-up text element per family asks for weight 400 and normal style; the last one carries
  // all texts as its name, which scanFonts searches for Chinese characters.
  const scene = new Map<string, FontSceneElement>([
    ...families.map((fontFamily) => [fontFamily, { type: "text", fontFamily }] as const),
    ["", { type: "text", name: texts.join("") }],
  ]);
  await preloadFontsForScene(scene, signal && { signal });
}

function textIn(element: SlideElement): string {
  if (element.type === "text") return element.content;
  if (element.type === "shape") return element.text?.content ?? "";
  if (element.type === "table")
    return element.data
      .flat()
      .map((cell) => cell.text)
      .join("");
  return element.type === "chart" ? [element.chartTitle, ...element.data.labels].join("") : "";
}

const faces = new Map<string, FontFace[]>();

/**
 * The name of a font for decks. All texts fall back on the fonts for Chinese by their plain names; other faces are for
 * decks alone.
 */
const faceNameOf = (family: string) =>
  getCjkFonts().some((font) => font.family === family) ? family : deckFaceName(family);

setFontLoader({
  loadDefaultFont: async () => (await document.fonts.load('16px "Inter Variable"')).length > 0,
  // A font installed on this machine counts for every weight and style, as the canvas probe looks
  // at the family alone.
  isFontLoaded: (family, weight, style) =>
    (faces.get(family) ?? []).some((face) => face.weight === String(weight) && face.style === style) ||
    probeFontByCanvas(family),
  async loadFontFromData(family, bytes, weight, style) {
    const face = new FontFace(faceNameOf(family), bytes, { weight: String(weight), style, display: "swap" });
    // load() rejects for a file that the browser can't read, so such a face is neither added nor
    // remembered.
    document.fonts.add(await face.load());
    faces.set(family, [...(faces.get(family) ?? []), face]);
  },
  unloadFontFamily(family) {
    // Deleting takes the very objects that were added, which is why faces keeps them.
    for (const face of faces.get(family) ?? []) document.fonts.delete(face);
    faces.delete(family);
  },
});
