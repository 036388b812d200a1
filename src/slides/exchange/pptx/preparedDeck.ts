import type { Presentation, SlideElement, SlidePage } from "#protocol/slides/model.ts";
import { normalizeSlideElement } from "#protocol/slides/normalize.ts";
import { ooxmlShapeFromPreset } from "#protocol/slides/shapes/names.ts";
import { pointsOf } from "#protocol/slides/units.ts";
import { isElement, isText, parseHtml } from "./htmlStyles.ts";

/** The deck as office files count: letters in points everywhere, shapes by their names there, and all words in paragraphs. */
export function forOfficePrograms(deck: Presentation): Presentation {
  const prepared = new Map<readonly SlideElement[], SlideElement[]>();
  const prepare = (elements: readonly SlideElement[]) => {
    const known = prepared.get(elements) ?? elements.map(preparedElement);
    prepared.set(elements, known);
    return known;
  };
  return {
    ...deck,
    pages: deck.pages.map((page): SlidePage => ({
      ...page,
      elements: prepare(page.elements),
      ...(page.masterElements && { masterElements: prepare(page.masterElements) }),
    })),
  };
}

const CELL_SIZE = 14;

function preparedElement(loose: SlideElement): SlideElement {
  // agents may have written any number, and one beyond the format's range makes the whole file a damaged one
  const element = normalizeSlideElement(loose);
  if (element.type === "text")
    return { ...element, content: inParagraphs(element.content, element.defaultFontSize) };
  if (element.type === "table")
    return {
      ...element,
      data: element.data.map((row) =>
        row.map((cell) =>
          cell.richText
            ? { ...cell, richText: inParagraphs(cell.richText, cell.style?.fontSize ?? CELL_SIZE) }
            : cell,
        ),
      ),
    };
  if (element.type !== "shape") return element;
  const size = pointsOf(element);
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

const BLOCKS = /^(?:P|UL|OL|DIV|H[1-6]|BLOCKQUOTE|PRE|TABLE|HR|LABEL)$/;
/** Of the letters around them. */
const HEADINGS = [2, 1.5, 1.17, 1, 1, 1];
const DEFAULT_SIZE = 12;
const CODE_FONT = "Consolas";

/** Paragraphs and lists alone, of anything that a text may hold: office files know nothing else. */
export function inParagraphs(html: string, size = DEFAULT_SIZE): string {
  if (!html) return html;
  const body = parseHtml(html);
  const result = document.createElement("div");
  collect(body, result, size);
  return result.innerHTML;
}

/** Puts the blocks within an element below another one; words without a paragraph get one. */
function collect(from: Element, to: Element, size: number): void {
  let open: HTMLElement | undefined;
  // it loses them on the way
  for (const node of Array.from(from.childNodes)) {
    if (isText(node) && !node.data.trim() && !open) continue;
    if (!isElement(node) || !BLOCKS.test(node.tagName)) {
      if (isElement(node) && node.tagName === "INPUT") {
        open ??= to.appendChild(document.createElement("p"));
        open.append(node.hasAttribute("checked") ? "☑ " : "☐ ");
      } else {
        open ??= to.appendChild(document.createElement("p"));
        open.append(node);
      }
      continue;
    }
    open = undefined;
    addBlock(node, to, size);
  }
}

function addBlock(block: HTMLElement, to: Element, size: number): void {
  const { tagName: tag } = block;
  if (tag === "P") to.append(block);
  else if (tag === "UL" || tag === "OL") to.append(listOf(block, size));
  else if (/^H[1-6]$/.test(tag)) {
    const letters = document.createElement("strong");
    letters.style.fontSize = `${Math.round(size * HEADINGS[Number(tag[1]) - 1]! * 10) / 10}pt`;
    letters.append(...block.childNodes);
    to.append(paragraphLike(block, letters));
  } else if (tag === "PRE")
    for (const line of (block.textContent ?? "").replace(/\n$/, "").split("\n")) {
      const letters = document.createElement("span");
      letters.style.fontFamily = CODE_FONT;
      letters.textContent = line;
      to.append(paragraphLike(block, letters));
    }
  else if (tag === "TABLE")
    for (const row of block.querySelectorAll("tr")) {
      const words = [...row.children].map((cell) => cell.textContent?.trim() ?? "");
      to.append(paragraphLike(block, document.createTextNode(words.join("\t"))));
    }
  else if (tag !== "HR") collect(block, to, size);
}

function paragraphLike(block: HTMLElement, words: Node): HTMLElement {
  const paragraph = document.createElement("p");
  paragraph.style.textAlign = block.style.textAlign;
  paragraph.append(words);
  return paragraph;
}

function listOf(list: HTMLElement, size: number): HTMLElement {
  const copy = list.cloneNode() as HTMLElement;
  for (const item of list.children)
    if (item.tagName === "LI") {
      const place = copy.appendChild(item.cloneNode() as HTMLElement);
      collect(item, place, size);
      if (!place.hasChildNodes()) place.append(document.createElement("p"));
    }
  return copy;
}
