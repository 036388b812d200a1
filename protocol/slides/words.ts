/*
 * Turns deck content into the plain text people read. The HTML goes through one chain of
 * replacements, which pages, text boxes and shapes share, while tables, charts and formulas give
 * their words without it.
 */
import type { SlideElement, SlidePage } from "./model.ts";

/**
 * Has to be replaced before TAG, which would take these tags away too and run the paragraphs
 * together.
 */
const BLOCK_END = /<(?:br|\/(?:p|div|li|h[1-6]|tr|blockquote|pre))\b[^>]*>/gi;
/**
 * Quoted attribute values are matched whole, so a ">" inside one doesn't end the tag.
 */
const TAG = /<[a-z/!](?:"[^"]*"|'[^']*'|[^"'>])*>/gi;
const SIGNS: Readonly<Record<string, string>> = {
  amp: "&",
  lt: "<",
  gt: ">",
  quot: '"',
  apos: "'",
  nbsp: " ",
};

/** What people read in a text of a deck, a line for each paragraph. */
export const wordsOfHtml = (html: string): string =>
  html
    .replace(BLOCK_END, "\n")
    .replace(TAG, "")
    .replace(/&(?:#(\d+)|#x([\da-f]+)|(\w+));/gi, (whole, decimal?: string, hex?: string, name?: string) => {
      if (name) return SIGNS[name.toLowerCase()] ?? whole;
      const code = decimal ? Number(decimal) : Number.parseInt(hex!, 16);
      // `String.fromCodePoint` throws above 0x10ffff, so such a reference stays as written.
      return code <= 0x10_ff_ff ? String.fromCodePoint(code) : whole;
    })
    .replace(/[^\S\n]*\n\s*/g, "\n")
    .trim();

/** What people read on a page, and what its speaker does. */
export const wordsOfPage = ({ elements, remark = "" }: SlidePage): string =>
  [...elements.map(wordsOfElement), remark.trim()].filter(Boolean).join("\n");

export function wordsOfElement(element: SlideElement): string {
  switch (element.type) {
    case "text":
      return wordsOfHtml(element.content);
    case "shape":
      return wordsOfHtml(element.text?.content ?? "");
    case "table":
      return element.data
        .map((row) =>
          row
            .map(({ text }) => text.trim())
            .filter(Boolean)
            .join("\t"),
        )
        .filter(Boolean)
        .join("\n");
    case "chart":
      return [element.chartTitle, ...element.data.labels, ...element.data.legends].filter(Boolean).join(" ");
    case "latex":
      return element.latex;
    default:
      return "";
  }
}
