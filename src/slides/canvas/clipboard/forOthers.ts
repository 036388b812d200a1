import { escapeHtml } from "#protocol/docs/escape.ts";
import type { SlideElement } from "#protocol/slides/model.ts";
import { wordsOfElement } from "#protocol/slides/words.ts";
import { STORED_ASSET } from "../../elements/assets.ts";
import { htmlOfCells } from "../../elements/tables/cells.ts";
import { plainTextToHtml } from "./pasteText.ts";

/** What documents and other programs get of copied elements: words, cells, and pictures by their files. */
export const htmlOf = (elements: readonly SlideElement[]): string => elements.map(htmlOfElement).join("");

/** The words of elements, for programs that take only text. */
export const wordsOf = (elements: readonly SlideElement[]): string =>
  elements.map(wordsOfElement).filter(Boolean).join("\n");

function htmlOfElement(element: SlideElement): string {
  if (element.type === "table") return htmlOfCells(element.data, element.theme?.headerRow);
  if (element.type === "image" && element.src.startsWith(STORED_ASSET)) {
    const id = escapeHtml(element.src.slice(STORED_ASSET.length));
    const width = Math.round(element.width);
    return `<p><img data-file-id="${id}" alt="${escapeHtml(element.altText ?? "")}" width="${width}"></p>`;
  }
  const words = wordsOfElement(element);
  return words && plainTextToHtml(words);
}
