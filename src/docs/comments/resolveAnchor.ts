import type { Node } from "@tiptap/pm/model";
import type { EditorState } from "@tiptap/pm/state";
import type { CommentAnchor } from "#protocol/api/document.ts";
import { findTextMatches } from "../editor/find/findTextMatches.ts";
import { CONTEXT } from "./buildAnchor.ts";
import { decodeRange } from "./relativePositions.ts";
import { describeNode, findBlock, idOf, plainWords, positionIn, type TextRange } from "./textRange.ts";

/**
 * Where the passage or block stands now; null when it is gone. While an edit is being applied there is only the new
 * document: the shared one doesn't know it yet.
 */
export function resolveCommentAnchor(
  doc: Node,
  anchor: CommentAnchor,
  state?: EditorState,
): TextRange | null {
  if (anchor.block_type) return resolveNode(doc, anchor);
  return (
    (state && decodeRange(state, anchor)) ??
    resolveByBlockOffset(doc, anchor) ??
    resolveByContext(doc, anchor)
  );
}

// ---- Blocks, pictures, formulas

function resolveNode(doc: Node, anchor: CommentAnchor): TextRange | null {
  const { block_type, block_ids: [id] = [], node_id, node_offset, node_size } = anchor;
  const words = plainWords(anchor.selected_text ?? "");
  const isIt = (node: Node) =>
    node.type.name === block_type && (!words || plainWords(describeNode(node)) === words);

  if (node_id) {
    const named = nodesIn(doc, (node) => idOf(node) === node_id && node.type.name === block_type);
    if (named[0]) return named[0];
  }
  const owner = findBlock(doc, id);
  if (owner && node_offset === undefined) return whole(owner.block, owner.position);
  if (owner) {
    const { block, position } = owner;
    const fits = (node: Node) => isIt(node) && (node_size === undefined || node.nodeSize === node_size);
    const place = position + node_offset!;
    const there = place < position + block.nodeSize ? doc.nodeAt(place) : null;
    if (there && fits(there)) return whole(there, place);
    const within = nodesIn(block, fits, position + 1);
    if (within.length === 1) return within[0]!;
  }
  // a picture that was taken elsewhere, if it is the only one of its name
  const pictures = block_type === "image" ? nodesIn(doc, isIt) : [];
  return pictures.length === 1 ? pictures[0]! : null;
}

function nodesIn(parent: Node, fits: (node: Node) => boolean, start = 0): TextRange[] {
  const found: TextRange[] = [];
  parent.descendants((node, position) => {
    if (fits(node)) found.push(whole(node, start + position));
  });
  return found;
}

const whole = ({ nodeSize }: Node, position: number): TextRange => ({
  from: position,
  to: position + nodeSize,
});

// ---- Words

/** Finds the words by their place in their block, unless other words stand there by now. */
function resolveByBlockOffset(doc: Node, anchor: CommentAnchor): TextRange | null {
  const { block_ids = [], start_offset, end_offset, selected_text = "" } = anchor;
  const [first, last] = [findBlock(doc, block_ids[0]), findBlock(doc, block_ids.at(-1))];
  if (!first || !last || start_offset === undefined || end_offset === undefined) return null;
  const from = positionIn(first, start_offset, "from");
  const to = positionIn(last, end_offset, "to");
  const words = plainWords(selected_text);
  return from < to && words && plainWords(doc.textBetween(from, to, "\n")).startsWith(words)
    ? { from, to }
    : null;
}

/** Finds the same words elsewhere; of several the ones with the same text around them. */
function resolveByContext(doc: Node, anchor: CommentAnchor): TextRange | null {
  const matches = findTextMatches(doc, anchor.selected_text ?? "");
  const before = plainWords(anchor.prefix_text ?? "");
  const after = plainWords(anchor.suffix_text ?? "");
  if (!before && !after) return matches.length === 1 ? matches[0]! : null;
  const scored = matches.map(({ from, to }) => {
    const left = plainWords(doc.textBetween(Math.max(0, from - CONTEXT), from, " "));
    const right = plainWords(doc.textBetween(to, Math.min(doc.content.size, to + CONTEXT), " "));
    const score =
      (before ? likeness(left.endsWith(before), left.includes(before)) : 0) +
      (after ? likeness(right.startsWith(after), right.includes(after)) : 0);
    return { range: { from, to }, score };
  });
  // of equal ones the first
  const [best] = scored.toSorted((one, other) => other.score - one.score);
  return best && best.score >= DIRECT ? best.range : null;
}

/** The text stands right beside the words. Somewhere near, it also stands around other words of a short text. */
const DIRECT = 2;
const likeness = (isDirect: boolean, isNear: boolean) => (isDirect ? DIRECT : isNear ? 1 : 0);
