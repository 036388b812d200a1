import type { Html, Nodes, Parents, PhrasingContent, Root } from "mdast";

/**
 * Draws only marks on words of HTML, but nothing that it says gets lost: "List<String>" is no element, and "<br>" a new
 * line.
 */
export function remarkHtml() {
  return (tree: Root): void => mend(tree);
}

function mend(parent: Parents): void {
  const isAmongWords = !HOLDS_BLOCKS.has(parent.type);
  if (isAmongWords) parent.children = withMarks(parent.children) as typeof parent.children;
  const tags = isAmongWords ? parent.children.map((node) => (node.type === "html" ? node.value : "")) : [];
  const mended = parent.children.flatMap((node: Nodes): Nodes[] => {
    if (node.type !== "html") {
      if ("children" in node) mend(node);
      return [node];
    }
    if (!isAmongWords) return paragraphsOf(node.value);
    // "vector<b>" alone is a type, with a "</b>" behind it words are bold
    const [, letter] = /^<([abiqsu])>$/i.exec(node.value) ?? [];
    const isElement = !letter || tags.some((tag) => tag.toLowerCase() === `</${letter.toLowerCase()}>`);
    return isElement ? wordsOf(node.value) : [{ type: "text", value: node.value }];
  });
  parent.children = mended as typeof parent.children;
}

/** "10<sup>6</sup>" is a million, and no 106. */
function withMarks(nodes: readonly Nodes[]): Nodes[] {
  const tags = nodes.map((node) => (node.type === "html" ? node.value.toLowerCase() : ""));
  const marked: Nodes[] = [];
  for (let place = 0; place < nodes.length; place++) {
    const [, name] = MARK.exec(tags[place]!) ?? [];
    const end = name && tags.lastIndexOf(`</${name}>`) > place ? tags.indexOf(`</${name}>`, place) : -1;
    if (end < 0) {
      marked.push(nodes[place]!);
      continue;
    }
    const children = nodes.slice(place + 1, end) as PhrasingContent[];
    marked.push({ type: "emphasis", data: { hName: name! }, children });
    place = end;
  }
  return marked;
}

const MARKS = "sub|sup|kbd|b|strong|i|em|del|s|ins";
const MARK = new RegExp(`^<(${MARKS})(?:\\s[^<>]*)?>$`);
const MARK_TAG = new RegExp(`(</?(?:${MARKS})(?:\\s[^<>]*)?>)`, "i");

/** Keeps what only looks like an element as it was written, for texts whose HTML is drawn. */
export function remarkStrayTags() {
  return (tree: Root): void => keepStrayTags(tree);
}

function keepStrayTags(parent: Parents): void {
  const isAmongWords = !HOLDS_BLOCKS.has(parent.type);
  const html = (parent.children as Nodes[]).filter((node): node is Html => node.type === "html");
  const ended = new Set(html.map(({ value }) => /^<\/([a-z]\w*)\s*>$/i.exec(value)?.[1]?.toLowerCase()));
  for (const node of html) {
    const name = /^<([a-z]\w*)/i.exec(node.value)?.[1]?.toLowerCase();
    // "the <code> element": all that follows would be part of it
    const isOpen = isAmongWords && name && !EMPTY.test(name) && !ended.has(name);
    node.value = node.value.replace(isOpen ? /</g : STRAY, "&lt;");
  }
  for (const node of parent.children) if ("children" in node) keepStrayTags(node);
}

const HOLDS_BLOCKS = new Set<Nodes["type"]>(["root", "blockquote", "listItem", "footnoteDefinition"]);

/** A block that is written in one piece: each of its own blocks is a paragraph. */
function paragraphsOf(html: string): Nodes[] {
  const pieces = html
    .replace(COMMENT, "")
    .replace(BLOCK_TAG, "\n\n")
    .replace(CELL_TAG, " ")
    .split(/\n\s*\n/);
  return pieces.flatMap((piece) => {
    const children = piece
      .trim()
      .split(MARK_TAG)
      .flatMap((part, place) => (place % 2 === 1 ? [{ type: "html" as const, value: part }] : wordsOf(part)));
    const paragraph = { type: "paragraph" as const, children };
    mend(paragraph);
    return paragraph.children.length > 0 ? [paragraph] : [];
  });
}

function wordsOf(html: string): PhrasingContent[] {
  const words = html.replace(COMMENT, "").replace(INLINE_TAG, "");
  return words
    .split(/<br\s*\/?>/i)
    .flatMap((line, place): PhrasingContent[] => [
      ...(place > 0 ? [{ type: "break" as const }] : []),
      ...(line ? [{ type: "text" as const, value: decoded(line) }] : []),
    ]);
}

const COMMENT = /<!--[\s\S]*?-->/g;
/** "<b and c>" is a comparison: attributes have values, but for a few. */
const ATTRIBUTES = String.raw`(?:\s+(?:[\w:-]+\s*=\s*(?:"[^"]*"|'[^']*'|[^\s"'<>]+)|open|controls|muted|loop|autoplay|nowrap|reversed|checked|disabled))*\s*/?`;
const tag = (names: string) => new RegExp(`</?(?:${names})${ATTRIBUTES}>`, "gi");
const BLOCKS =
  "address|article|aside|blockquote|center|dd|details|div|dl|dt|figcaption|figure|footer|h[1-6]|header|hr|li|main|nav|ol|p|pre|section|summary|table|tbody|tfoot|thead|tr|ul";
const WORDS =
  "a|abbr|b|cite|code|del|details|div|em|font|i|img|ins|kbd|mark|p|picture|q|s|samp|small|source|span|strike|strong|sub|summary|sup|tt|u|var|video";
const BLOCK_TAG = tag(BLOCKS);
const CELL_TAG = tag("td|th");
const INLINE_TAG = tag(WORDS);
const EMPTY = /^(?:br|col|hr|img|input|source|wbr)$/;
/** Whoever draws HTML leaves out by themselves what may not be in a text. */
const OTHERS = "audio|br|caption|col|colgroup|iframe|input|rp|rt|ruby|script|style|svg|td|th|wbr";
const STRAY = new RegExp(`<(?!!--|/?(?:${BLOCKS}|${WORDS}|${OTHERS})${ATTRIBUTES}>)`, "gi");

/** Text within HTML writes its signs as "&amp;"; elsewhere the parser has read them already. */
function decoded(words: string): string {
  if (!words.includes("&")) return words;
  const page = new DOMParser().parseFromString(words.replaceAll("<", "&lt;"), "text/html");
  return page.body.textContent ?? words;
}
