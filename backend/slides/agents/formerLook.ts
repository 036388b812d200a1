import type { SlideElement } from "#protocol/slides/model.ts";
import { wordsOfHtml } from "#protocol/slides/words.ts";
import { isRecord } from "#protocol/values.ts";

type Fields = Readonly<Record<string, unknown>>;

/**
 * An element with new words, which look as the former ones did throughout. Agents often say no more than the words, while those of
 * imported slides are bold or of another colour by themselves.
 */
export function withFormerLook(element: SlideElement, before: SlideElement, changes: Fields): SlideElement {
  if (element.type === "text" && before.type === "text" && !saysLook(changes))
    return { ...element, content: inLookOf(before.content, element.content) };
  if (element.type !== "shape" || before.type !== "shape" || !element.text || !before.text) return element;
  const { text } = changes;
  if (isRecord(text) && saysLook(text)) return element;
  return {
    ...element,
    text: { ...element.text, content: inLookOf(before.text.content, element.text.content) },
  };
}

const saysLook = (changes: Fields) => Object.keys(changes).some((name) => /^default|color|font/i.test(name));

const PIECES = /<(\/?)([a-z][a-z\d]*)[^>]*>|[^<]+/gi;
const LOOKS = new Set(["strong", "b", "em", "i", "u", "s", "span", "font", "mark"]);

function inLookOf(before: string, html: string): string {
  const look = lookThroughout(before);
  // the same words are meant to look otherwise
  if (!look?.length || lookThroughout(html)?.length !== 0 || wordsOfHtml(html) === wordsOfHtml(before))
    return html;
  const ends = look.map((tag) => `</${/\w+/.exec(tag)![0]}>`).toReversed();
  return html.replace(PIECES, (piece) =>
    piece.startsWith("<") || !piece.trim() ? piece : look.join("") + piece + ends.join(""),
  );
}

/** The tags around each word of a text, if they are the same for all; nothing where they differ, or say more than looks. */
function lookThroughout(html: string): string[] | undefined {
  const open: string[] = [];
  let look: string[] | undefined;
  for (const [piece, end, name = ""] of html.matchAll(PIECES)) {
    if (name.toLowerCase() === "a" || piece.includes("data-page-number")) return undefined;
    if (LOOKS.has(name.toLowerCase())) {
      if (end) open.pop();
      else open.push(piece);
    } else if (!name && piece.trim()) {
      if (look && look.join("") !== open.join("")) return undefined;
      look = [...open];
    }
  }
  return look;
}
