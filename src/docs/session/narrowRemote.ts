import { Extension } from "@tiptap/core";
import { isChangeOrigin } from "@tiptap/extension-collaboration";
import type { Node, Slice } from "@tiptap/pm/model";
import { type EditorState, TextSelection, type Transaction } from "@tiptap/pm/state";
import { ReplaceStep } from "@tiptap/pm/transform";
import { relativePositionToAbsolutePosition, ySyncPluginKey } from "@tiptap/y-tiptap";
import { type RelativePosition, getItem } from "yjs";
import { samePlaces } from "./samePlaces.ts";

/**
 * The shared document replaces a whole block for each letter that somebody else types in it. The editor only hears of
 * that letter, or every comment mark and search hit in the block would be gone.
 */
export const narrowRemote = Extension.create({
  name: "narrowRemote",
  dispatchTransaction({ transaction, next }) {
    if (!isChangeOrigin(transaction)) return next(transaction);
    const narrowed = narrow(transaction, this.editor.state);
    keepCaretAtItsWords(narrowed, this.editor.state);
    // whoever has all of it selected has not deleted it
    next(narrowed.setMeta("preventClearDocument", true));
    keepKnown(transaction.doc, this.editor.state);
  },
});

/** Where "a" becomes "aa", only the shared document knows which of them is new. */
function keepCaretAtItsWords(transaction: Transaction, state: EditorState): void {
  const { binding } = ySyncPluginKey.getState(state) ?? {};
  const kept = binding?.beforeTransactionSelection;
  if (!binding || !kept || !(state.selection instanceof TextSelection)) return;
  const { doc, selection } = transaction;
  const find = (place: RelativePosition) => {
    const at = place.item ?? place.type;
    if (!at || getItem(binding.doc.store, at).deleted) return undefined;
    const now = relativePositionToAbsolutePosition(binding.doc, binding.type, place, binding.mapping);
    const isInText =
      now !== null && now >= 0 && now <= doc.content.size && doc.resolve(now).parent.isTextblock;
    return isInText ? now : undefined;
  };
  const [anchor, head] = [find(kept.anchor) ?? selection.anchor, find(kept.head) ?? selection.head];
  transaction.setSelection(TextSelection.between(doc.resolve(anchor), doc.resolve(head)));
}

/**
 * The binding writes back each block that it doesn't find again. Of a line that holds several texts it makes one, and
 * windows that do so at once double its words.
 */
function keepKnown(received: Node, state: EditorState): void {
  const { binding } = ySyncPluginKey.getState(state) ?? {};
  const { doc } = state;
  if (!binding || doc.childCount !== received.childCount || doc.childCount !== binding.type.length) return;
  doc.forEach((block, _offset, index) => {
    const known = received.child(index);
    if (block !== known && block.eq(known)) binding.mapping.set(binding.type.get(index), block);
  });
}

/** The same change in one step, from the first difference to the last one. */
export function narrow(transaction: Transaction, state: EditorState): Transaction {
  const { before, doc: after } = transaction;
  if (!transaction.docChanged || state.doc !== before) return transaction;
  const narrowed = state.tr;
  const start = before.content.findDiffStart(after.content);
  if (start !== null) {
    let { a, b } = before.content.findDiffEnd(after.content)!;
    // in "aa" that became "aaa" both ends find the same letters
    const overlap = Math.max(0, start - Math.min(a, b));
    a += overlap;
    b += overlap;
    narrowed.maybeStep(new Change(start, a, after.slice(start, b), before, after));
    if (!narrowed.doc.eq(after)) return transaction;
  }
  const { meta } = transaction as unknown as { meta: Record<string, unknown> };
  for (const [key, value] of Object.entries(meta)) narrowed.setMeta(key, value);
  return transaction.scrolledIntoView ? narrowed.scrollIntoView() : narrowed;
}

/** A change in which the words that were there before are still the same ones. */
class Change extends ReplaceStep {
  constructor(from: number, to: number, slice: Slice, before: Node, after: Node) {
    super(from, to, slice);
    const end = after.content.size - before.content.size + to;
    const first = before.resolve(from).index(0);
    const blocksTo = (doc: Node, place: number) =>
      doc.content.content.slice(first, doc.resolve(place).indexAfter(0));
    const start = first === 0 ? 0 : before.resolve(from).posAtIndex(first, 0);
    const map = samePlaces(start, blocksTo(before, to), blocksTo(after, end));
    this.getMap = () => map;
  }
}
