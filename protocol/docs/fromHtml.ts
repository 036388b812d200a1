/** Simple Markdown of HTML from outside. Where nothing can read HTML, the text stays as it is. */
export function htmlToMarkdown(html: string): string {
  // Outside a browser there is usually no DOMParser.
  if (typeof DOMParser === "undefined") return html;
  const { body } = new DOMParser().parseFromString(html, "text/html");
  return writeChildren(body)
    .replace(/\n{3,}/g, "\n\n")
    .trim();
}

const writeChildren = (node: Node): string => Array.from(node.childNodes, write).join("");

/**
 * Works from the inside out: the children are written first, then the tag puts its signs around
 * the result. Tags without an entry leave only their contents, and comments vanish.
 */
function write(node: Node): string {
  if (node.nodeType === node.TEXT_NODE) return node.textContent ?? "";
  if (node.nodeType !== node.ELEMENT_NODE) return "";
  const element = node as Element;
  const tag = element.tagName.toLowerCase();
  const inner = writeChildren(element);
  return (TAGS[tag] ?? TAGS[ALIASES[tag] ?? ""])?.(inner, element) ?? inner;
}

/** Puts signs around a text, but not around blanks beside it, where they mark nothing. */
const marked = (sign: string) => (inner: string) =>
  inner.replace(/^(\s*)(.*\S)(\s*)$/s, `$1${sign}$2${sign}$3`);

const heading = (level: number) => (inner: string) => `${"#".repeat(level)} ${inner.trim()}\n\n`;

const TAGS: Record<string, (inner: string, element: Element) => string> = {
  h1: heading(1),
  h2: heading(2),
  h3: heading(3),
  h4: heading(4),
  h5: heading(5),
  h6: heading(6),
  p: (inner) => `${inner.trim()}\n\n`,
  br: () => "\n",
  strong: marked("**"),
  em: marked("*"),
  del: marked("~~"),
  code: (inner) => `\`${inner}\``,
  pre(inner, element) {
    // Takes the plain text of the code element, because `inner` already has the backticks that the
    // writer for "code" put around it.
    const code = element.querySelector("code")?.textContent ?? inner;
    return `\`\`\`\n${code.trim()}\n\`\`\`\n\n`;
  },
  blockquote: (inner) => `${inner.trim().replace(/^/gm, "> ")}\n\n`,
  // within another one it begins a line of its own
  ul: (inner, element) =>
    element.parentElement?.tagName === "LI"
      ? `\n${inner.trimEnd().replace(/^(?=.)/gm, "  ")}\n`
      : `${inner}\n`,
  li(inner, element) {
    const list = element.parentElement;
    const isNumbered = list?.tagName.toLowerCase() === "ol";
    // The number is the item's place among the list's children, so the third one gets "3."
    // whatever start the list declares.
    const marker = isNumbered ? `${Array.from(list.children).indexOf(element) + 1}.` : "-";
    // Blank lines within an item are closed up, which keeps its parts together.
    return `${marker} ${inner.trim().replace(/\n{2,}/g, "\n")}\n`;
  },
  a(inner, element) {
    const href = element.getAttribute("href");
    return href ? `[${inner}](${href})` : inner;
  },
  img(_, element) {
    // A picture without a source leaves nothing, not even its description.
    const source = element.getAttribute("src");
    return source ? `![${element.getAttribute("alt") ?? ""}](${source})` : "";
  },
  hr: () => "---\n\n",
  tr: (_, element) => `| ${Array.from(element.children, (cell) => write(cell).trim()).join(" | ")} |\n`,
};

/**
 * Numbered lists share the writer of plain ones, since the items look up their marker themselves.
 */
const ALIASES: Record<string, string> = { b: "strong", i: "em", s: "del", ol: "ul" };
