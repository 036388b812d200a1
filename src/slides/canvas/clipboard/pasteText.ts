import { escapeHtml } from "#protocol/docs/escape.ts";
import { SLIDE_LIMITS } from "#protocol/api/slide.ts";
import { createElementId } from "#protocol/slides/ids.ts";
import { groundOfPage, inkOn } from "#protocol/slides/inks.ts";
import type { SlideTextElement } from "#protocol/slides/model.ts";
import { newTableTheme, withRoomForWords } from "#protocol/slides/tables.ts";
import { wordsOfHtml } from "#protocol/slides/words.ts";
import type { Deck } from "../../store/deck.ts";
import { editInStep } from "../../store/editInStep.ts";
import { cleanPastedHtml, pastedTable } from "../../text/pastedHtml.ts";
import { createTableElement, deckOnPage, lightInkOf, placeFor } from "../../panels/insert/newElements.ts";

const MOST_WIDTH = 640;
const MARGIN = 40;
const HEIGHT = 120;
/** The size of pasted letters in points, as in a new text box. */
const FONT_SIZE = 24;

/** Pastes a text as a new text box, or as a table if it is one; false when there is nothing to see in it. */
export function pasteText(deck: Deck, html: string, text: string): boolean {
  const { presentation, currentPage } = deck.store.getState();
  const rows = pastedTable({ html, text });
  // cells of a smart table come without the names of their columns
  if (rows && pasteTable(deck, rows, !html.includes("data-norvane-cells"))) return true;
  const clean = html ? cleanPastedHtml(html).trim() : "";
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
    defaultColor: inkOn(groundOfPage(currentPage() ?? {}, theme), theme).color || "#1f2937",
    verticalAlign: "top",
    autoFit: "resize",
  };
  editInStep(deck, ({ addElement }) => addElement(box));
  return true;
}

/** Pastes rows as a table; false for one that is too large for a page. */
function pasteTable(deck: Deck, rows: readonly string[][], headerRow: boolean): boolean {
  const { presentation, currentPage } = deck.store.getState();
  const page = currentPage();
  const columns = rows[0]?.length ?? 0;
  if (!presentation || !page || rows.length * columns > SLIDE_LIMITS.cellsOfTable) return false;
  const color = lightInkOf(deckOnPage(presentation, page).theme);
  const table = createTableElement(
    rows.length,
    columns,
    { theme: newTableTheme(presentation.theme) },
    undefined,
    color,
  );
  const filled = withRoomForWords({
    ...table,
    theme: { ...table.theme!, headerRow },
    width: Math.min(table.width, presentation.canvasWidth - 2 * MARGIN),
    data: table.data.map((cells, row) =>
      cells.map((cell, column) => ({ ...cell, text: rows[row]![column]! })),
    ),
  });
  const place = placeFor(filled, presentation, page.elements);
  editInStep(deck, ({ addElement }) => addElement({ ...filled, ...place }));
  return true;
}

/** A plain text as HTML, where each line is a paragraph. */
export const plainTextToHtml = (text: string): string =>
  text
    .replace(/\r\n?/g, "\n")
    .split("\n")
    .map((line) => `<p>${escapeHtml(line) || "<br>"}</p>`)
    .join("");
