/** A picture's width would be passed over, so that it goes before the words that describe the picture. */
export const withPictures = (xml: string): string =>
  xml
    .replace(TOLD_TWICE, "$1")
    // what floats beside a text comes to stand below it
    .replace(/<w:drawing>(\s*<wp:anchor\b(?:(?!<\/w:drawing>)[^])*)<\/w:drawing>/g, "<w:pict>$1</w:pict>")
    .replace(DESCRIBED, (_, before: string, size: string, attributes: string) => {
      const [, alt = ""] = / descr="([^"]+)"/.exec(attributes) ?? / title="([^"]+)"/.exec(attributes) ?? [];
      const width = Math.round(Number(size) / UNITS_PER_PIXEL);
      const described = `${width < FULL_WIDTH ? width : ""}${SIZE_SIGN}${alt}`;
      return `${before}${attributes.replace(/ descr="[^"]*"/, "")} descr="${described}"`;
    });

const WITHIN = String.raw`(?:(?!</?mc:)[^])*`;
/** Some files have each picture a second time, for programs of twenty years ago. */
const TOLD_TWICE = new RegExp(
  [
    String.raw`<mc:AlternateContent>\s*<mc:Choice\b[^>]*>(${WITHIN}<pic:pic\b${WITHIN})</mc:Choice>\s*`,
    String.raw`<mc:Fallback>${WITHIN}</mc:Fallback>\s*</mc:AlternateContent>`,
  ].join(""),
  "g",
);
const DESCRIBED = /(<wp:extent\b[^>]*?\scx="(\d+)"(?:(?!<wp:docPr\b)[^])*<wp:docPr\b)([^>]*[^>/])/g;
const UNITS_PER_PIXEL = 9_525;
/** The width of a page's text. What is as wide as that stays so, however wide a document is. */
const FULL_WIDTH = 560;
const SIZE_SIGN = "\uE003";

/** What such words say: the width in pixels, unless it is that of the page, and the picture's own words. */
export function readDescription(text = ""): { width: string; alt: string } {
  const [, width = "", alt = ""] = SIZED.exec(text) ?? [];
  return { width, alt };
}

const SIZED = new RegExp(`^(?:(\\d*)${SIZE_SIGN})?([^]*)$`);
