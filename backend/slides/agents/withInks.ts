/*
 * Completes loosely described decks, pages and elements with colours and fonts that suit the
 * ground they lie on. The theme is settled first, since the inks of pages are chosen with it. A
 * page then goes through its elements from the lowest to the topmost, and each is measured against
 * those already laid beneath it. The loose fields are what is returned; the typed elements made
 * from them serve for judging ground and kind.
 */
import type { CreateSlideProjectRequest, ProjectPage } from "#protocol/api/slide.ts";
import {
  groundOfElement,
  groundOfPage,
  inkOn,
  isReadable,
  type Ink,
  paintedWith,
  PLAIN_INK,
} from "#protocol/slides/inks.ts";
import { isKnownElementType } from "#protocol/slides/elementFields.ts";
import type { SlideElement, SlidePage, SlideShapeElement, SlideTheme } from "#protocol/slides/model.ts";
import { projectPageToSlidePage, projectThemeToSlideTheme } from "#protocol/slides/record.ts";
import { projectElementToSlideElement, tidyElement } from "#protocol/slides/records/elements.ts";
import { list } from "#protocol/slides/records/loose.ts";
import { newTableTheme, readCellStyle } from "#protocol/slides/tables.ts";
import { isRecord } from "#protocol/values.ts";
import { slideFailure } from "../failures.ts";
import { backgroundInOwnWords } from "./ownLooks.ts";
import { inOwnWords, withAnimationIds } from "./ownWords.ts";

/**
 * Agents place words without seeing them, and often say nothing of their colour and font. They get those of the deck's
 * words, or a colour that can be read where they stand: black would be lost on a dark page.
 */

type Fields = Readonly<Record<string, unknown>>;

export function deckWithInks(deck: CreateSlideProjectRequest): CreateSlideProjectRequest {
  const theme = themeWithInk(deck.theme);
  // A deck without pages stays without the field, rather than getting an empty list.
  const pages = deck.pages?.map((page) => pageWithInks({ ...page }, theme) as unknown as ProjectPage);
  return { ...deck, theme, ...(pages && { pages }) };
}

/** A theme may say how dark its pages are, but not what is written with on them. */
function themeWithInk(loose: unknown): SlideTheme {
  const theme = projectThemeToSlideTheme(loose);
  // Asked of the record as given, not of the converted theme, so that only a colour the caller
  // named is kept. Otherwise the ink is chosen for a page with no background of its own.
  const isSaid = isRecord(loose) && loose["fontColor"];
  return isSaid ? theme : { ...theme, fontColor: inkOn(groundOfPage({}, theme), theme).color };
}

/**
 * Typed by the keys of ProjectPage, so a field added there doesn't compile until it is listed
 * here; without that, pages carrying it would be refused.
 */
const PAGE_FIELDS: Readonly<Record<keyof ProjectPage, true>> = {
  id: true,
  elements: true,
  masterElements: true,
  background: true,
  layout: true,
  notes: true,
  animations: true,
  turningMode: true,
  slide_notes: true,
  section_tag: true,
  slide_type: true,
};
/** Other spellings, and by what agents tell pages apart. */
const ALSO_TAKEN = ["master_elements", "remark", "turning_mode", "page", "name"];

/** A title or points beside the elements would be lost without a word. */
function refuseUnknown(page: Fields) {
  const unknown = Object.keys(page).filter((name) => !(name in PAGE_FIELDS) && !ALSO_TAKEN.includes(name));
  if (unknown.length > 0) throw slideFailure("PAGE_FIELD_UNKNOWN", { values: { names: unknown.join(", ") } });
}

export function pageWithInks(loose: Fields, theme: SlideTheme): Fields {
  refuseUnknown(loose);
  const { elements, background: given } = loose;
  const page = withAnimationIds(given ? { ...loose, background: backgroundInOwnWords(given) } : loose);
  if (!Array.isArray(elements)) return page;
  // Converted without elements, just to get the background in its typed form.
  const { background } = projectPageToSlidePage({ ...page, elements: [] });
  // Grows while the elements are mapped, so their order matters: a text after a dark rectangle is
  // measured against the rectangle, a text before it is not.
  const beneath = new Array<SlideElement>();
  const inked = elements.map((each: unknown) => {
    if (!isRecord(each)) return each;
    const drawn = elementWithInk(each, { elements: beneath, ...(background && { background }) }, theme);
    // Converted again with its inks, because a fill given just now is part of the ground for what
    // follows.
    const element = projectElementToSlideElement(drawn);
    if (element) beneath.push(element);
    return drawn;
  });
  return { ...page, elements: inked };
}

/** An element with a colour that can be read where it lies: above all that is on the page. */
export function elementWithInk(
  loose: Fields,
  page: Pick<SlidePage, "background" | "elements">,
  theme: SlideTheme,
): Fields {
  // Names and kinds are put right before the conversion, which decides whether the element is of a
  // known kind. The error names the type as it was given.
  const fields = inOwnWords(tidyElement(loose));
  const element = isKnownElementType(fields["type"]) && projectElementToSlideElement(fields);
  if (!element) throw slideFailure("ELEMENT_KIND_UNKNOWN", { values: { kind: String(loose["type"]) } });
  const ground = groundOfElement(element, page.elements, page, theme);
  const ink = inkOn(ground, theme);
  switch (element.type) {
    case "text": {
      // A title takes the heading font if the theme has one; other texts, and titles without it,
      // take the font of the theme.
      const font = (element.textType === "title" && theme.headingFontName) || theme.fontName;
      return { ...fields, ...wordsIn(fields, ink), ...fontIn(fields, font) };
    }
    case "shape": {
      const { text } = fields;
      // The words of a shape may come as a record or as a bare string, which becomes its content,
      // so that colour and font have a place to go.
      const words = isRecord(text) ? text : typeof text === "string" ? { content: text } : {};
      const fill = theme.themeColors[0];
      // words may be meant to stand alone
      const isMeant = element.text !== undefined && fields["fill"] !== undefined;
      // A shape that would show nothing gets the first theme colour. The exception is one with
      // words and a stated fill: "transparent" around a caption is left alone, while an empty
      // transparent shape is painted.
      const isPainted = isUnseen(element) && !isMeant && fill !== undefined;
      const painted = isPainted ? { ...fields, fill, fillThemeKey: "accent1" } : fields;
      if (!element.text) return painted;
      // Words on a shape painted just now are read against its new fill, not against what lies
      // under the shape.
      const inkThere = isPainted ? inkOn(paintedWith(fill, ground), theme) : ink;
      return {
        ...painted,
        text: { ...words, ...wordsIn(words, inkThere), ...fontIn(words, theme.fontName) },
      };
    }
    case "line":
      // The theme key goes in together with the colour, so a line with a colour of its own doesn't
      // get the key of another.
      return fields["color"] ? fields : { ...fields, color: ink.color, colorThemeKey: ink.key };
    case "latex":
      // The ink comes first in the spread, so a colour among the fields replaces it.
      return { color: ink.color, ...fields };
    case "chart":
      // Text gets a colour only where the plain ink can't be read; the fields come last and win
      // over both defaults.
      return {
        themeColors: theme.themeColors,
        ...(!isPlainReadable(ground) && { textColor: ink.color }),
        ...fields,
      };
    case "table":
      // A theme is added only from two rows up, and one given in the fields replaces it.
      return {
        ...(element.data.length > 1 && { theme: newTableTheme(theme) }),
        ...fields,
        data: list(fields["data"]).map((row) => list(row).map(cellOn(ground, theme))),
      };
    default:
      return fields;
  }
}

/** Whether nothing of a shape would show, and no press on it leads anywhere. */
const isUnseen = ({ fill, fillThemeKey, gradient, pattern, outline, link }: SlideShapeElement) =>
  fill === "transparent" && !fillThemeKey && !gradient && !pattern && !outline && !link;

const wordsIn = (fields: Fields, { color, key }: Ink) =>
  fields["defaultColor"] ? {} : { defaultColor: color, defaultColorThemeKey: key };

/**
 * Either spelling of the font field counts as a font that was chosen.
 */
const fontIn = (fields: Fields, defaultFontName: string) =>
  (fields["defaultFontName"] ?? fields["defaultFontFamily"]) ? {} : { defaultFontName };

/**
 * An unknown ground counts as readable, so nothing is coloured on a guess.
 */
const isPlainReadable = (ground: string | undefined) => !ground || isReadable(PLAIN_INK, ground);

/**
 * Takes what is the same for the whole table and answers a function for single cells.
 */
const cellOn = (ground: string | undefined, theme: SlideTheme) => (loose: unknown) => {
  const cell: Fields = isRecord(loose) ? loose : { text: loose };
  const { color, bgColor } = readCellStyle(cell);
  // A cell's own background is laid over the ground of the table, as it may let that through.
  const own = bgColor ? paintedWith(bgColor, ground) : ground;
  // The cell goes back just as it came, so a bare string stays one. Only a cell that needs ink
  // becomes a record, keeping the rest of its style.
  if (color || isPlainReadable(own)) return loose;
  const ink = inkOn(own, theme);
  const style = isRecord(cell["style"]) ? cell["style"] : {};
  return { ...cell, style: { ...style, color: ink.color, ...(ink.key && { colorThemeKey: ink.key }) } };
};
