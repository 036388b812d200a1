import { readPaste } from "#src/services/pastedRows.ts";
import { normalizeTextContentHtml } from "./looseText.ts";
import { sanitizeSlideHtml } from "./sanitizeSlideHtml.ts";

/** Cells of a spreadsheet or table, if there is nothing else on the clipboard; nothing for a single one. */
export function pastedTable({ html, text }: { html: string; text: string }): string[][] | undefined {
  const table = onlyTableOf(html);
  if (!table || table.querySelectorAll("td, th").length < 2) return undefined;
  const rows = readPaste({ html, text }, true).map((row) => row.map((cell) => cell.text));
  const columns = Math.max(0, ...rows.map((row) => row.length));
  return rows.map((row) => Array.from({ length: columns }, (_, at) => row[at] ?? ""));
}

/** What may stand in a text. A single copied cell is its words, not a table. */
export function cleanPastedHtml(html: string): string {
  const clean = sanitizeSlideHtml(html);
  const cells = onlyTableOf(clean)?.querySelectorAll("td, th");
  return cells?.length === 1 ? (normalizeTextContentHtml(cells[0]!.innerHTML) ?? "") : clean;
}

function onlyTableOf(html: string): Element | undefined {
  if (!/<table/i.test(html)) return undefined;
  const { body } = new DOMParser().parseFromString(html, "text/html");
  for (const unseen of body.querySelectorAll("style, script")) unseen.remove();
  const [table, another] = body.querySelectorAll("table");
  const wordsOf = (element: Element) => element.textContent.replace(/\s/g, "");
  return table && !another && wordsOf(table) === wordsOf(body) ? table : undefined;
}
