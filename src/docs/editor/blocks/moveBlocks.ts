import type { Editor } from "@tiptap/core";
import { Fragment, type Node, type ResolvedPos, Slice } from "@tiptap/pm/model";
import { NodeSelection, type Selection, TextSelection, type Transaction } from "@tiptap/pm/state";
import { StepMap } from "@tiptap/pm/transform";

/** What can be dragged, doubled and deleted as one: blocks at the top, or single items of a list. */
export interface BlockRange {
  from: number;
  to: number;
}

export const isItem = (node: Node | null | undefined) =>
  node?.type.name === "listItem" || node?.type.name === "taskItem";

/** The innermost item around a place, else the block at the top. */
export function blockAround($place: ResolvedPos): BlockRange | null {
  for (let depth = $place.depth; depth > 0; depth--) {
    const node = $place.node(depth);
    // a table moves as a whole
    const isWithinCell = depth > 1 && hasTableAbove($place, depth);
    if (depth === 1 || (isItem(node) && !isWithinCell))
      return { from: $place.before(depth), to: $place.after(depth) };
  }
  const { nodeAfter, pos } = $place;
  return nodeAfter ? { from: pos, to: pos + nodeAfter.nodeSize } : null;
}

function hasTableAbove($place: ResolvedPos, depth: number): boolean {
  for (let above = depth - 1; above > 0; above--) if ($place.node(above).type.name === "table") return true;
  return false;
}

/** All blocks that the selection touches, where they stand beside each other. */
export function selectedBlocks({ $from, $to }: Selection): BlockRange | null {
  const first = blockAround($from);
  const last = blockAround($to);
  if (!first || !last) return null;
  const doc = $from.node(0);
  const areNeighbours = doc.resolve(first.from).sameParent(doc.resolve(last.from));
  if (areNeighbours) return { from: first.from, to: last.to };
  const range = $from.blockRange($to, (node) => node.type.name === "doc");
  return range && { from: range.start, to: range.end };
}

/** These blocks as they travel: items bring their list along, so that they fit anywhere. */
export function sliceOf(doc: Node, { from, to }: BlockRange): Slice {
  const { parent } = doc.resolve(from);
  const { content } = doc.slice(from, to);
  return parent.type.name === "doc" || !isItem(content.firstChild)
    ? new Slice(content, 0, 0)
    : new Slice(Fragment.from(parent.copy(content)), 1, 1);
}

/** Puts blocks to another place of the document, and selects them there. */
export function moveBlocks(tr: Transaction, blocks: BlockRange, target: number): Transaction {
  if (target >= blocks.from && target <= blocks.to) return tr;
  const slice = sliceOf(tr.doc, blocks);
  tr.deleteRange(blocks.from, blocks.to);
  const place = tr.mapping.map(target);
  tr.replaceRange(place, place, slice);
  tr.mapping.maps.at(-1)!.forEach((_from, _to, from, to) => selectBlocks(tr, { from, to }));
  return tr.scrollIntoView();
}

/** All words of these blocks; what has no words is chosen as a whole. */
export function selectBlocks(tr: Transaction, { from, to }: BlockRange): Transaction {
  const node = tr.doc.nodeAt(from);
  const isOne = node && from + node.nodeSize === to;
  return tr.setSelection(
    isOne && (node.isAtom || node.type.name === "table")
      ? NodeSelection.create(tr.doc, from)
      : TextSelection.between(tr.doc.resolve(from), tr.doc.resolve(to)),
  );
}

/** Moves the selected blocks one place up or down; items stay in their list. False at the end. */
export function moveSelectedBlocks(editor: Editor, direction: 1 | -1): boolean {
  const { state, view } = editor;
  const blocks = selectedBlocks(state.selection);
  if (!blocks) return false;
  const { doc, selection } = state;
  const neighbour = direction < 0 ? doc.resolve(blocks.from).nodeBefore : doc.resolve(blocks.to).nodeAfter;
  // the key means nothing else there
  if (!neighbour) return true;
  const { from, to } = blocks;
  const [start, end] = direction < 0 ? [from - neighbour.nodeSize, to] : [from, to + neighbour.nodeSize];
  const moved = doc.slice(from, to).content;
  const passed = Fragment.from(neighbour);
  const tr = state.tr.replaceWith(start, end, direction < 0 ? moved.append(passed) : passed.append(moved));
  const way = StepMap.offset(direction * neighbour.nodeSize);
  view.dispatch(tr.setSelection(selection.map(tr.doc, way)).scrollIntoView());
  return true;
}
