import { sanitizeSlideHtml } from "./sanitizeSlideHtml.ts";

/** What stands by itself in a text; everything else belongs into a paragraph. */
const BLOCKS = "p ul ol h1 h2 h3 h4 h5 h6 table blockquote pre hr".split(" ");

/**
 * Loose HTML as paragraphs and lists; nothing when there are no words in it. What stands on one line stays there, so that no
 * sentence falls apart.
 */
export function normalizeTextContentHtml(html: string): string | undefined {
  const { body } = new DOMParser().parseFromString(sanitizeSlideHtml(html).trim(), "text/html");
  const blocks: Element[] = [];
  let line: Element | undefined;
  for (const node of Array.from(body.childNodes)) {
    const isBlock = node instanceof Element && (BLOCKS.includes(node.localName) || node.localName === "div");
    if (isBlock) {
      blocks.push(node.localName === "div" ? asParagraph(node) : node);
      line = undefined;
    } else if (line || node.textContent?.trim() || node instanceof Element) {
      if (!line) blocks.push((line = document.createElement("p")));
      line.append(node);
    }
  }
  const written = blocks.map(({ outerHTML }) => outerHTML).join("");
  const isEmpty = /^(?:<p>(?:<br>)?<\/p>)?$/i.test(written.replace(/\s+/g, ""));
  return isEmpty ? undefined : written;
}

function asParagraph(division: Element): Element {
  const paragraph = document.createElement("p");
  paragraph.innerHTML = division.innerHTML || "<br>";
  const style = division.getAttribute("style");
  if (style) paragraph.setAttribute("style", style);
  return paragraph;
}

/** The first font of a list in CSS, untrimmed and with its quotes. */
export function firstFontFamily(families: string): string {
  let [quote, depth] = ["", 0];
  for (let at = 0; at < families.length; at++) {
    const letter = families[at]!;
    if (quote) {
      if (letter === "\\") at++;
      else if (letter === quote) quote = "";
    } else if (/["']/.test(letter) && /^$|[\s,(]/.test(families[at - 1] ?? "")) quote = letter;
    else if (letter === "(") depth++;
    else if (letter === ")") depth = Math.max(0, depth - 1);
    else if (letter === "," && depth === 0) return families.slice(0, at);
  }
  return families;
}
