import { escapeHtml } from "#protocol/docs/escape.ts";
import { createElementId } from "#protocol/slides/ids.ts";
import type { SlideTextElement } from "#protocol/slides/model.ts";
import { wordsOfHtml } from "#protocol/slides/words.ts";
import type { Deck } from "../../store/deck.ts";
import { editInStep } from "../../store/editInStep.ts";
import { sanitizeSlideHtml } from "../../text/sanitizeSlideHtml.ts";

const MOST_WIDTH = 640;
const MARGIN = 40;
const HEIGHT = 120;
/** In points, as in a new text box. */
const FONT_SIZE = 24;

/** As a new text box; false when there is nothing to see in it. */
export function pasteText(deck: Deck, html: string, text: string): boolean {
  const { presentation } = deck.store.getState();
  const clean = html ? sanitizeSlideHtml(html).trim() : "";
  const content = wordsOfHtml(clean) ? clean : text.trim() ? plainTextToHtml(text) : "";
  if (!presentation || !content) return false;
  const { canvasWidth, canvasHeight, theme } = presentation;
  const width = Math.min(MOST_WIDTH, canvasWidth - 2 * MARGIN);
  const box: SlideTextElement = {
    id: createElementId(),
    type: "text",
    x: Math.max(MARGIN, Math.round((canvasWidth - width) / 2)),
    y: Math.max(MARGIN, Math.round((canvasHeight - HEIGHT) / 3)),
    width,
    height: HEIGHT,
    rotate: 0,
    opacity: 1,
    locked: false,
    content,
    defaultFontName: theme.fontName || "Microsoft YaHei",
    defaultFontSize: FONT_SIZE,
    defaultColor: theme.fontColor || "#1f2937",
    verticalAlign: "top",
    autoFit: "resize",
  };
  editInStep(deck, ({ addElement }) => addElement(box));
  return true;
}

/** Each line is a paragraph. */
export const plainTextToHtml = (text: string): string =>
  text
    .replace(/\r\n?/g, "\n")
    .split("\n")
    .map((line) => `<p>${escapeHtml(line) || "<br>"}</p>`)
    .join("");
