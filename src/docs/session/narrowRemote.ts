import { Extension } from "@tiptap/core";
import { isChangeOrigin } from "@tiptap/extension-collaboration";
import { type EditorState, Selection, type Transaction } from "@tiptap/pm/state";
import { ReplaceStep } from "@tiptap/pm/transform";

/**
 * The shared document replaces a whole block for each letter that somebody else types in it. The editor only hears of
 * that letter, or every comment mark and search hit in the block would be gone.
 */
export const narrowRemote = Extension.create({
  name: "narrowRemote",
  dispatchTransaction({ transaction, next }) {
    if (!isChangeOrigin(transaction)) return next(transaction);
    // whoever has all of it selected has not deleted it
    next(narrow(transaction, this.editor.state).setMeta("preventClearDocument", true));
  },
});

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
