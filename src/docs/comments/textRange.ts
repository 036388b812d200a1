import type { Node } from "@tiptap/pm/model";
import { blocksBetween } from "../editor/changedBlocks.ts";

/** A stretch of a document, as positions in it. */
export interface TextRange {
  from: number;
  to: number;
}

export interface PlacedBlock {
  block: Node;
  position: number;
}

/** The blocks at the top that a range touches. */
export function blocksWithin(doc: Node, { from, to }: TextRange): PlacedBlock[] {
  const first = doc.resolve(from).index(0);
  return [...blocksBetween(doc, first, Math.max(doc.resolve(to).indexAfter(0), first + 1))];
}

export const idOf = ({ attrs }: Node): string | undefined => (attrs["blockId"] as string | null) ?? undefined;

/** Finds one of the blocks at the top of a document. */
export function findBlock(doc: Node, id: string | undefined): PlacedBlock | undefined {
  if (id)
    for (const placed of blocksBetween(doc, 0, doc.childCount)) if (idOf(placed.block) === id) return placed;
  return undefined;
}

/** What stands for a node in words: its text, or what a picture, table or formula is called. */
export function describeNode(node: Node): string {
  const { attrs, content } = node;
  const name = [
    node.textBetween(0, content.size, " "),
    attrs["alt"],
    attrs["title"],
    attrs["latex"],
    attrs["name"],
  ].find(Boolean);
  return name === undefined ? "" : String(name);
}

/** A text for comparing, as blanks differ from time to time. */
export const plainWords = (text: string) => text.replace(/\s+/g, " ").trim();

/** How many letters of the block stand before a position. */
export const offsetIn = ({ block, position }: PlacedBlock, place: number): number =>
  block.textBetween(0, Math.min(Math.max(place - position - 1, 0), block.content.size)).length;

/** Where the letter of this number begins in the document, or for the end of a range where the one before it ends. */
export function positionIn({ block, position }: PlacedBlock, offset: number, end: "from" | "to"): number {
  let passed = 0;
  let found: number | undefined;
  block.descendants((node, start) => {
    if (found !== undefined || !node.isText) return found === undefined;
    const letters = offset - passed;
    const { length } = node.text!;
    if (end === "from" ? letters < length : letters <= length) found = position + 1 + start + letters;
    passed += length;
    return false;
  });
  return found ?? position + block.nodeSize - 1;
}
