/*
 * Rewrites outdated nodes in two independent ways. One walks the whole tree and renames formulas;
 * the other looks only at the topmost blocks for paragraphs whose text reads as a directive. Both
 * build new objects for what they change, leave the given document untouched and report whether
 * there was anything to do.
 */
import { readDirective } from "./directives.ts";
import { type DocumentNode, EMPTY_DOCUMENT } from "./nodes.ts";

/** Old documents hold formulas and embedded blocks in forms that no editor writes any more. */

/** Whether anything changed; what didn't stays the same object. */
export function normalizeMathNodes(
  node: DocumentNode,
  parentType?: string,
): { node: DocumentNode; changed: boolean } {
  if (node.type === "math") {
    const { latex, formula, content } = (node.attrs ?? {}) as Record<string, unknown>;
    // The first that is neither null nor undefined wins, even if it is an empty string.
    const text = latex ?? formula ?? content ?? node.text ?? "";
    const attrs = { latex: String(text), display: false };
    return { node: { type: "mathematics", attrs, ...(node.marks && { marks: node.marks }) }, changed: true };
  }
  // Directly in a paragraph or heading a display formula stays inline, as a block can't stand
  // among words; under another parent, or without one, it becomes a block.
  if (node.type === "mathematics" && node.attrs?.display === true && !HOLDS_WORDS.has(parentType ?? "")) {
    const attrs = { latex: node.attrs.latex };
    return {
      node: { type: "mathematicsBlock", attrs, ...(node.marks && { marks: node.marks }) },
      changed: true,
    };
  }
  if (node.type === "mathematics") return { node, changed: false };
  const children = node.content?.map((child) => normalizeMathNodes(child, node.type));
  if (!children?.some(({ changed }) => changed)) return { node, changed: false };
  return { node: { ...node, content: children.map((child) => child.node) }, changed: true };
}

const HOLDS_WORDS = new Set(["paragraph", "heading"]);

/** Embedded blocks whose Markdown was once stored as plain paragraphs. */
export function repairDirectiveParagraphs(document: unknown): { pmJson: DocumentNode; repaired: boolean } {
  if (!document || typeof document !== "object") return { pmJson: EMPTY_DOCUMENT, repaired: false };
  const pmJson = document as DocumentNode;
  const blocks = Array.isArray(pmJson.content) ? pmJson.content : [];
  const content: DocumentNode[] = [];
  let repaired = false;
  for (let place = 0; place < blocks.length; place++) {
    const block = blocks[place]!;
    const text = directiveText(block);
    // A directive may be spread over two paragraphs: this one lacks its closing ":::", and the
    // next one is nothing else. The two are then read as one text.
    const isHalf =
      text !== "" && !/\n\s*:::$|\}\s*:::$/.test(text) && directiveText(blocks[place + 1]) === ":::";
    const found = text.startsWith(":::") ? readDirective(isHalf ? `${text}\n:::` : text) : null;
    if (found) {
      const blockId = block.attrs?.blockId;
      // The new node takes over the paragraph's `blockId`, so what refers to the block by it still
      // finds it.
      content.push(blockId ? { ...found, attrs: { ...found.attrs, blockId } } : found);
      repaired = true;
      // The closing paragraph is used up and must not be copied as a block of its own.
      if (isHalf) place += 1;
    } else content.push(block);
  }
  return repaired ? { pmJson: { ...pmJson, content }, repaired } : { pmJson, repaired };
}

/**
 * Gives "" for all but paragraphs, also past the last block, which lets the caller look one place
 * ahead without a check.
 */
function directiveText(block: DocumentNode | undefined): string {
  if (block?.type !== "paragraph" || !Array.isArray(block.content)) return "";
  return block.content
    .map((child: DocumentNode | null) => (child?.type === "hardBreak" ? "\n" : (child?.text ?? "")))
    .join("")
    .trim();
}
