import { sanitizeSlideHtml } from "./sanitizeSlideHtml.ts";

/** What stands by itself in a text; everything else belongs into a paragraph. */
const BLOCKS = "p ul ol h1 h2 h3 h4 h5 h6 table blockquote pre hr".split(" ");

/** Loose HTML as paragraphs and lists; nothing when there are no words in it. */
export function normalizeTextContentHtml(html: string): string | undefined {
  const { body } = new DOMParser().parseFromString(sanitizeSlideHtml(html).trim(), "text/html");
  const paragraph = (content: readonly (Node | string)[]) => {
    const made = document.createElement("p");
    made.append(...content);
    return made;
  };
  const blocks = [...body.childNodes].flatMap((node): Element[] => {
    if (node.nodeType === Node.TEXT_NODE)
      return node.textContent!.trim() ? [paragraph([node.textContent!])] : [];
    if (!(node instanceof Element)) return [];
    if (BLOCKS.includes(node.localName)) return [node];
    if (node.localName !== "div") return [paragraph([node])];
    const made = paragraph(node.innerHTML ? [...node.childNodes] : [document.createElement("br")]);
    const style = node.getAttribute("style");
    if (style) made.setAttribute("style", style);
    return [made];
  });
  const written = blocks.map(({ outerHTML }) => outerHTML).join("");
  const isEmpty = /^(?:<p>(?:<br>)?<\/p>)?$/i.test(written.replace(/\s+/g, ""));
  return isEmpty ? undefined : written;
}

/** Of a list in CSS, untrimmed and with its quotes. */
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
