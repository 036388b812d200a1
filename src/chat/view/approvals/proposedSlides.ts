import { wordsOfHtml } from "#protocol/slides/words.ts";
import { isRecord } from "#src/bridge/values.ts";

/** Where things stand and how large they are, nobody reads in numbers. */
const PLACES = new Set(["id", "type", "textType", "x", "y", "width", "height", "rotate"]);

/** What would stand on each slide, a line for each thing; nothing for pages of another form. */
export function proposedSlides(pages: unknown): string[] | undefined {
  if (!Array.isArray(pages) || !pages.every(isRecord)) return undefined;
  return pages.map(({ elements, ...page }) => {
    const lines = Array.isArray(elements) ? elements.map(describe) : [JSON.stringify(elements)];
    return [...lines, ...(Object.keys(page).length > 0 ? [JSON.stringify(page)] : [])].join("\n");
  });
}

function describe(element: unknown): string {
  if (!isRecord(element)) return JSON.stringify(element);
  const { content } = element;
  // where a link leads, its words don't say
  const isPlain = typeof content === "string" && !/<a\b/i.test(content);
  if (element["type"] === "text" && isPlain) return wordsOfHtml(content);
  const told = Object.entries(element).filter(([name]) => !PLACES.has(name));
  return `${String(element["type"])} ${JSON.stringify(Object.fromEntries(told))}`;
}
