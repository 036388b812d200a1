import type { CreateSlideProjectRequest, ProjectPage } from "#protocol/api/slide.ts";
import {
  groundOfElement,
  groundOfPage,
  inkOn,
  isReadable,
  type Ink,
  paintedWith,
} from "#protocol/slides/inks.ts";
import type { SlideElement, SlidePage, SlideTheme } from "#protocol/slides/model.ts";
import { projectPageToSlidePage, projectThemeToSlideTheme } from "#protocol/slides/record.ts";
import { projectElementToSlideElement, tidyElement } from "#protocol/slides/records/elements.ts";
import { list } from "#protocol/slides/records/loose.ts";
import { readCellStyle } from "#protocol/slides/tables.ts";
import { isRecord } from "#protocol/values.ts";
import { inOwnWords } from "./ownWords.ts";

/**
 * Agents place words without seeing them, and often say nothing of their colour. They get that of the deck's words, or
 * one that can be read where they stand: black would be lost on a dark page.
 */

type Fields = Readonly<Record<string, unknown>>;

export function deckWithInks(deck: CreateSlideProjectRequest): CreateSlideProjectRequest {
  const theme = themeWithInk(deck.theme);
  const pages = deck.pages?.map((page) => pageWithInks({ ...page }, theme) as unknown as ProjectPage);
  return { ...deck, theme, ...(pages && { pages }) };
}

/** A theme may say how dark its pages are, but not what is written with on them. */
function themeWithInk(loose: unknown): SlideTheme {
  const theme = projectThemeToSlideTheme(loose);
  const isSaid = isRecord(loose) && loose["fontColor"];
  return isSaid ? theme : { ...theme, fontColor: inkOn(groundOfPage({}, theme), theme).color };
}

export function pageWithInks(page: Fields, theme: SlideTheme): Fields {
  const { elements } = page;
  if (!Array.isArray(elements)) return page;
  const { background } = projectPageToSlidePage({ ...page, elements: [] });
  const beneath = new Array<SlideElement>();
  const inked = elements.map((loose: unknown) => {
    if (!isRecord(loose)) return loose;
    const drawn = elementWithInk(loose, { elements: beneath, ...(background && { background }) }, theme);
    const element = projectElementToSlideElement(drawn);
    if (element) beneath.push(element);
    return drawn;
  });
  return { ...page, elements: inked };
}

/** It comes to lie above all that is on the page. */
export function elementWithInk(
  loose: Fields,
  page: Pick<SlidePage, "background" | "elements">,
  theme: SlideTheme,
): Fields {
  const tidy = tidyElement(loose);
  const fields = inOwnWords(tidy["type"], tidy);
  const element = projectElementToSlideElement(fields);
  if (!element) return loose;
  const ground = groundOfElement(element, page.elements, page, theme);
  const ink = inkOn(ground, theme);
  switch (element.type) {
    case "text":
      return { ...fields, ...wordsIn(fields, ink) };
    case "shape": {
      const { text } = fields;
      const words = isRecord(text) ? text : typeof text === "string" ? { content: text } : {};
      return element.text ? { ...fields, text: { ...words, ...wordsIn(words, ink) } } : fields;
    }
    case "line":
      return fields["color"] ? fields : { ...fields, color: ink.color, colorThemeKey: ink.key };
    case "latex":
      return { color: ink.color, ...fields };
    case "chart":
      return {
        themeColors: theme.themeColors,
        ...(!isPlainReadable(ground) && { textColor: ink.color }),
        ...fields,
      };
    case "table":
      return { ...fields, data: list(fields["data"]).map((row) => list(row).map(cellOn(ground, theme))) };
    default:
      return fields;
  }
}

const wordsIn = (fields: Fields, { color, key }: Ink) =>
  fields["defaultColor"] ? {} : { defaultColor: color, defaultColorThemeKey: key };

/** Charts and tables have a dark grey of their own. */
const PLAIN = "#333333";
const isPlainReadable = (ground: string | undefined) => !ground || isReadable(PLAIN, ground);

const cellOn = (ground: string | undefined, theme: SlideTheme) => (loose: unknown) => {
  const cell: Fields = isRecord(loose) ? loose : { text: loose };
  const { color, bgColor } = readCellStyle(cell);
  const own = bgColor ? paintedWith(bgColor, ground) : ground;
  if (color || isPlainReadable(own)) return loose;
  const ink = inkOn(own, theme);
  const style = isRecord(cell["style"]) ? cell["style"] : {};
  return { ...cell, style: { ...style, color: ink.color, ...(ink.key && { colorThemeKey: ink.key }) } };
};
