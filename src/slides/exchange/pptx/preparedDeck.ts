/*
 * Rebuilds a deck so that colours, sizes and words stand in one plain form for the export.
 * forOfficePrograms takes the elements and master elements of each page through withTrueNames and
 * then preparedElement, which normalizes them, makes their colours plain and treats texts, tables
 * and shapes by type; other elements are done after their colours. The result is a new deck
 * object, and fields that nothing here touches are carried over.
 */
import type { Presentation, SlideElement, SlidePage } from "#protocol/slides/model.ts";
import { normalizeSlideElement } from "#protocol/slides/normalize.ts";
import { ooxmlShapeFromPreset } from "#protocol/slides/shapes/names.ts";
import { withTrueNames } from "#protocol/slides/themeNames.ts";
import { pointsOf } from "#protocol/slides/units.ts";
import { writtenContent } from "#protocol/slides/unwritten.ts";
import { DEFAULT_SIZE, inParagraphs } from "./inParagraphs.ts";
import { withPlainColors } from "./plainColors.ts";

/** The deck as office files count: letters in points everywhere, shapes by their names there, and all words in paragraphs. */
export function forOfficePrograms(deck: Presentation): Presentation {
  // Keyed by the array itself, not by what it holds: pages that share one array of master elements
  // get one prepared array back. An equal but separate array is prepared anew.
  const prepared = new Map<readonly SlideElement[], SlideElement[]>();
  const prepare = (elements: readonly SlideElement[]) => {
    const known =
      prepared.get(elements) ?? elements.map((each) => preparedElement(withTrueNames(each, deck.theme)));
    prepared.set(elements, known);
    return known;
  };
  return {
    ...deck,
    theme: withPlainColors(deck.theme),
    pages: deck.pages.map((page): SlidePage => ({
      ...page,
      ...(page.background && { background: withPlainColors(page.background) }),
      elements: prepare(page.elements),
      ...(page.masterElements && { masterElements: prepare(page.masterElements) }),
    })),
  };
}

const CELL_SIZE = 14;

function preparedElement(loose: SlideElement): SlideElement {
  // agents may have written any number, and one beyond the format's range makes the whole file a damaged one
  const element = withPlainColors(normalizeSlideElement(loose));
  if (element.type === "text") {
    const { content, defaultFontSize = DEFAULT_SIZE } = element;
    return { ...element, defaultFontSize, content: inParagraphs(writtenContent(content), defaultFontSize) };
  }
  if (element.type === "table")
    return {
      ...element,
      data: element.data.map((row) =>
        row.map((cell) =>
          cell.richText
            ? { ...cell, richText: inParagraphs(cell.richText, cell.style?.fontSize ?? CELL_SIZE, true) }
            : cell,
        ),
      ),
    };
  if (element.type !== "shape") return element;
  const size = pointsOf(element);
  // A type that the element already names wins over the one found for its path formula. Where
  // neither gives one, the field is left out.
  const shapeType = element.pptxShapeType ?? ooxmlShapeFromPreset(element.pathFormula);
  return {
    ...element,
    ...(shapeType && { pptxShapeType: shapeType }),
    ...(element.text && {
      text: {
        ...element.text,
        content: inParagraphs(element.text.content, size),
        ...(size && { defaultFontSize: size }),
      },
    }),
  };
}
