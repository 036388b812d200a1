/*
 * Adds, doubles and deletes blocks, each in a single transaction built on the editor's current
 * state. Places after an insert are counted in the transaction's new document.
 */
import type { Editor } from "@tiptap/core";
import { TextSelection } from "@tiptap/pm/state";
import { type BlockRange, isItem, selectBlocks } from "./moveBlocks.ts";

/** An empty block below this one, with the menu of all kinds open. An empty one is taken as it is. */
export function addBlockBelow({ state, view }: Editor, position: number): void {
  const { doc, schema, tr } = state;
  const block = doc.nodeAt(position);
  if (!block) return;
  view.focus();
  const isEmptyText = block.type.name === "paragraph" && block.content.size === 0;
  const place = isEmptyText ? position : position + block.nodeSize;
  if (isItem(block)) {
    // An item needs a paragraph within it. Inserted at 20, the item opens at 20 and its paragraph
    // at 21, so the caret goes to 22.
    tr.insert(place, block.type.create(null, schema.nodes.paragraph!.create()));
    view.dispatch(tr.setSelection(TextSelection.create(tr.doc, place + 2)).scrollIntoView());
    return;
  }
  if (!isEmptyText) tr.insert(place, schema.nodes.paragraph!.create());
  tr.setSelection(TextSelection.create(tr.doc, place + 1)).insertText("/");
  view.dispatch(tr.scrollIntoView());
}

export function duplicateBlocks({ state, view }: Editor, blocks: BlockRange): void {
  const { tr } = state;
  // The copy starts where the original ends: blocks from 10 to 17 are doubled at 17 to 24, and the
  // copy is selected.
  tr.insert(blocks.to, state.doc.slice(blocks.from, blocks.to).content);
  const size = blocks.to - blocks.from;
  view.dispatch(selectBlocks(tr, { from: blocks.to, to: blocks.to + size }).scrollIntoView());
}

export function deleteBlocks({ state, view }: Editor, { from, to }: BlockRange): void {
  // deleteRange also takes parents that the range covers fully, so a list goes with its only item.
  view.dispatch(state.tr.deleteRange(from, to).scrollIntoView());
}
