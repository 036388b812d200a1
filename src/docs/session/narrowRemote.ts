import { Extension } from "@tiptap/core";
import { isChangeOrigin } from "@tiptap/extension-collaboration";
import type { Node } from "@tiptap/pm/model";
import { type EditorState, Selection, TextSelection, type Transaction } from "@tiptap/pm/state";
import { ReplaceStep } from "@tiptap/pm/transform";
import { relativePositionToAbsolutePosition, ySyncPluginKey } from "@tiptap/y-tiptap";
import { ContentType, Item, RelativePosition, getItem } from "yjs";
import type { Followed } from "./carryWords.ts";

/**
 * The shared document replaces a whole block for each letter that somebody else types in it. The editor only hears of
 * that letter, or every comment mark and search hit in the block would be gone.
 */
export const narrowRemote = Extension.create({
  name: "narrowRemote",
  dispatchTransaction({ transaction, next }) {
    if (!isChangeOrigin(transaction)) return next(transaction);
    keepCaretAtItsWords(transaction, this.editor.state);
    // whoever has all of it selected has not deleted it
    next(narrow(transaction, this.editor.state).setMeta("preventClearDocument", true));
    keepKnown(transaction.doc, this.editor.state);
  },
});

/**
 * The binding takes a block whose text somebody else has changed for another one, and leaves the caret as many letters
 * from its beginning as before. What is typed next would stand in the middle of other words.
 */
function keepCaretAtItsWords(transaction: Transaction, state: EditorState): void {
  const { binding } = ySyncPluginKey.getState(state) ?? {};
  const kept = binding?.beforeTransactionSelection;
  const isUndo = transaction.getMeta(ySyncPluginKey)?.isUndoRedoOperation;
  if (!binding || !kept || isUndo || !(state.selection instanceof TextSelection)) return;
  const { doc } = transaction;
  const find = (place: RelativePosition) => {
    const at = place.item ?? place.type;
    if (!at || getItem(binding.doc.store, at).deleted) return null;
    const now = relativePositionToAbsolutePosition(binding.doc, binding.type, place, binding.mapping);
    const isInText =
      now !== null && now >= 0 && now <= doc.content.size && doc.resolve(now).parent.isTextblock;
    return isInText ? now : null;
  };
  const anchor = find(kept.anchor);
  const head = find(kept.head);
  if (anchor !== null && head !== null) transaction.setSelection(TextSelection.create(doc, anchor, head));
}

/** Whoever writes in a line of which somebody else makes a heading goes on there. To be called before the editor hears of it. */
export function followCaret(state: EditorState, letters: readonly Followed[]): void {
  const { binding } = ySyncPluginKey.getState(state) ?? {};
  const kept = binding?.beforeTransactionSelection;
  if (!binding || !kept) return;
  const follow = (place: RelativePosition) => {
    const line = place.type && !place.item && getItem(binding.doc.store, place.type);
    const first = line instanceof Item && line.content instanceof ContentType && line.content.type._start;
    const at = place.item ?? (first && first.id);
    const found =
      at &&
      letters.find(
        ([{ client, clock }, _now, length]) =>
          client === at.client && clock <= at.clock && at.clock < clock + length,
      );
    // behind its letter, or before the first one
    return found ? new RelativePosition(null, null, found[1], place.item ? -1 : 0) : place;
  };
  kept.anchor = follow(kept.anchor);
  kept.head = follow(kept.head);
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
    narrowed.maybeStep(new ReplaceStep(start, a, after.slice(start, b)));
    if (!narrowed.doc.eq(after)) return transaction;
  }
  narrowed.setSelection(Selection.fromJSON(narrowed.doc, transaction.selection.toJSON()));
  const { meta } = transaction as unknown as { meta: Record<string, unknown> };
  for (const [key, value] of Object.entries(meta)) narrowed.setMeta(key, value);
  return transaction.scrolledIntoView ? narrowed.scrollIntoView() : narrowed;
}
