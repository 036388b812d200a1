/*
 * Flattens a document tree into bare words by recursion. A node with nothing but inline children
 * gives one entry, other containers hand on the entries of their children, and a few blocks answer
 * from their attributes instead. Markdown takes the same way once it is parsed.
 */
import { markdownToDocument } from "./fromMarkdown.ts";
import { DEFAULT_HTML_TITLE, DEFAULT_TABLE_TITLE, type DocumentNode } from "./nodes.ts";

/** What people read, a line for each block, the cells of a table's row in one. For lists, search and the history. */
export function documentToPlaintext(document: DocumentNode): string {
  return linesOf(document).join("\n").trim();
}

export function plaintextFromMarkdown(markdown: string): string {
  return documentToPlaintext(markdownToDocument(markdown));
}

function linesOf({ type, attrs = {}, content = [] }: DocumentNode): string[] {
  // A cell's blocks are joined before the cells are: "a" and "b" in one cell beside "c" give "a
  // b", a tab, "c".
  if (type === "tableRow") return [content.map((cell) => linesOf(cell).join(" ")).join("\t")];
  if (type === "mathematicsBlock") return [String(attrs.latex ?? "")];
  if (type === "kivdataBlock") return [String(attrs.title || DEFAULT_TABLE_TITLE)];
  if (type === "htmlBlock") return [String(attrs.title || DEFAULT_HTML_TITLE)];
  // `every` is also true without children, so an empty paragraph counts as text and is dropped
  // below.
  const isText = content.every((child) => INLINE[child.type]);
  if (!isText) return content.flatMap(linesOf);
  const line = content.map((child) => INLINE[child.type]!(child)).join("");
  return line ? [line] : [];
}

const INLINE: Record<string, (node: DocumentNode) => string> = {
  text: ({ text = "" }) => text,
  hardBreak: () => "\n",
  image: () => "",
  emoji: ({ attrs }) => String(attrs?.name ?? ""),
  mathematics: ({ attrs }) => String(attrs?.latex ?? ""),
  math: ({ attrs }) => String(attrs?.latex ?? ""),
};
