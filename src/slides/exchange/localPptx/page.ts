/*
 * Reads the markup of one slide into a page and counts what couldn't be read in full. Shapes and
 * pictures go one by one to their own parsers, along with the surroundings: relationships lead
 * from an id in the markup to a target, and media from a file name to its data. The background is
 * worked out separately, as a picture, else a gradient, else a plain or theme colour.
 */
import { createPageId } from "#protocol/slides/ids.ts";
import type { SlideBackground, SlideElement, SlidePage } from "#protocol/slides/model.ts";
import { normalizeThemeColorKey } from "#protocol/slides/themeColors.ts";
import { attributeOf, elementIn, elementsIn, hasElement, type Relationship, wholeNumber } from "./markup.ts";
import { parsePictureElement } from "./pictures.ts";
import { parseShapeElement, type ShapeSurroundings } from "./shapes.ts";
import { type ColorMap, resolveSchemeColor } from "./theme.ts";

export interface PageSurroundings extends ShapeSurroundings {
  relationships: ReadonlyMap<string, Relationship>;
  /** The pictures and films by file name, as data. */
  media: ReadonlyMap<string, string>;
}

export interface ParsedPage {
  page: SlidePage;
  elementCount: number;
  unsupportedCount: number;
}

/** Shapes and pictures in their order: a photo beneath its words stays there. */
export function parseSlidePart(markup: string, around: PageSurroundings): ParsedPage {
  const { relationships, media } = around;
  const elements: SlideElement[] = [];
  let unsupportedCount = 0;
  // One search for both names yields them in the order of the markup, in which later ones lie on
  // top. Members of a group are found like the rest.
  for (const each of elementsIn(markup, "p:sp|p:pic")) {
    const isPicture = /^<p:pic/i.test(each);
    const shape = isPicture ? undefined : parseShapeElement(each, around);
    const element = isPicture ? parsePictureElement(each, relationships, media) : shape?.element;
    if (element) elements.push(element);
    // A degraded shape counts here although it has just been added to the page.
    if (!element || shape?.isDegraded) unsupportedCount++;
  }
  const background = parseSlideBackground(markup, around);
  return {
    page: { id: createPageId(), elements, ...(background && { background }) },
    elementCount: elements.length + unsupportedCount,
    unsupportedCount,
  };
}

function parseSlideBackground(
  markup: string,
  { relationships, media, colors }: Pick<PageSurroundings, "relationships" | "media" | "colors">,
): SlideBackground | undefined {
  const background = elementIn(markup, "p:bg");
  if (!background) return undefined;
  const embedded = attributeOf(elementIn(background, "a:blip"), "r:embed");
  if (embedded !== undefined) {
    // An id such as rId2 leads to ../media/image1.png, while media is keyed by image1.png. A file
    // without data, such as an SVG, gets the address media/image1.svg instead.
    const name = relationships.get(embedded)?.target.replace("../media/", "");
    const area = elementIn(background, "a:fillRect");
    // A side that is absent and one that is 0 both count as not inset.
    const isInset = ["t", "r", "b", "l"].some((side) => wholeNumber(area, side));
    const size = hasElement(background, "a:tile") ? "repeat" : isInset ? "contain" : "cover";
    return { type: "image", image: { src: name ? (media.get(name) ?? `media/${name}`) : "", size } };
  }
  const gradient = parseGradient(elementIn(background, "a:gradFill"), colors);
  if (gradient) return { type: "gradient", gradient };

  const fill = elementIn(background, "a:solidFill") ?? "";
  const own = /<a:srgbClr\s+val="([^"]*)"/i.exec(fill)?.[1];
  if (own) return { type: "solid", color: `#${own}` };
  const reference = elementIn(background, "p:bgRef") ?? "";
  // The reference is looked at if there is no solid fill, since the empty string in its place is
  // falsy.
  const name = attributeOf(elementIn(fill || reference, "a:schemeClr"), "val");
  if (!name) return undefined;
  const color = resolveSchemeColor(name, colors);
  const key = normalizeThemeColorKey(name);
  // With a key the colour stays tied to its place in the theme; without one just the resolved
  // colour is left.
  return key ? { type: "theme", color, theme: { key, color } } : { type: "solid", color };
}

function parseGradient(fill: string | undefined, colors: ColorMap) {
  if (!fill) return undefined;
  const stops = elementsIn(fill, "a:gs").flatMap((stop) => {
    const pos = wholeNumber(/^<[^>]*>/.exec(stop)?.[0], "pos");
    const own = attributeOf(elementIn(stop, "a:srgbClr"), "val");
    const named = attributeOf(elementIn(stop, "a:schemeClr"), "val");
    const color = own ? `#${own}` : named && resolveSchemeColor(named, colors);
    // Positions count to 100000, so 50000 becomes 0.5, and values beyond either end are clamped. A
    // stop without a position or colour is dropped.
    return pos !== undefined && color ? [{ pos: Math.min(1, Math.max(0, pos / 100_000)), color }] : [];
  });
  const [first] = stops;
  // With no usable stop the caller goes on to look for a solid fill.
  if (!first) return undefined;
  // A gradient needs two ends, so a single stop is repeated at 1 in the same colour.
  if (stops.length === 1) stops.push({ ...first, pos: 1 });
  // Angles count 60000 to the degree, so 5400000 becomes 90. The stops are sorted because the
  // markup may list them in any order.
  return {
    type: hasElement(fill, "a:path") ? ("radial" as const) : ("linear" as const),
    rotate: (wholeNumber(elementIn(fill, "a:lin"), "ang") ?? 0) / 60_000,
    colors: stops.toSorted((one, other) => one.pos - other.pos),
  };
}
