import { isolateHistory } from "@codemirror/commands";
import { Annotation, type Extension, Prec, Transaction, type TransactionSpec } from "@codemirror/state";
import { EditorView, keymap, ViewPlugin } from "@codemirror/view";
import { changeText, hearChanges, undoChange } from "../documents/documents.ts";
import { fileDocument } from "../documents/openFiles.ts";

/** Marks a change that the view was told by its document, which therefore knows it. */
const fromDocument = Annotation.define<true>();

/**
 * Ties a view to the document of a file: what is typed here stands in all other views of it, and undoing goes back
 * through all of them. The view must begin with the document's text.
 */
export function sharedText(path: string): Extension {
  const hear = ViewPlugin.define((view) => ({
    destroy: hearChanges(path, ({ transaction, from, asker }) => {
      if (from === view) return;
      view.dispatch({
        changes: transaction.changes,
        annotations: fromDocument.of(true),
        ...(asker === view && { selection: transaction.newSelection, scrollIntoView: true }),
      });
    }),
  }));
  const tell = EditorView.updateListener.of(({ view, transactions }) => {
    for (const transaction of transactions) {
      if (transaction.annotation(fromDocument) || !(transaction.docChanged || transaction.selection))
        continue;
      const { selection } = transaction.startState;
      // undoing leads back to this view's caret, wherever somebody was in another one
      if (!fileDocument(path)?.state.selection.eq(selection)) changeText(path, { selection }, view);
      changeText(path, specOf(transaction), view);
    }
  });
  const step = (how: "undo" | "redo") => (view: EditorView) => undoChange(path, how, view) || true;
  const keys = keymap.of([
    { key: "Mod-z", run: step("undo"), preventDefault: true },
    { key: "Mod-y", mac: "Mod-Shift-z", run: step("redo"), preventDefault: true },
    { linux: "Ctrl-Shift-z", win: "Ctrl-Shift-z", run: step("redo"), preventDefault: true },
  ]);
  // the browser's own menu
  const menu = EditorView.domEventHandlers({
    beforeinput({ inputType }, view) {
      const how = { historyUndo: "undo", historyRedo: "redo" }[inputType];
      return how ? step(how as "undo" | "redo")(view) : false;
    },
  });
  return [hear, tell, Prec.high(keys), menu];
}

/** How the document's history puts typed letters together, it reads from these. */
const KEPT = [Transaction.userEvent, Transaction.addToHistory, Transaction.time, isolateHistory];

function specOf(transaction: Transaction): TransactionSpec {
  const annotations = KEPT.flatMap((type) => {
    const value = transaction.annotation<unknown>(type);
    return value === undefined ? [] : (type as typeof Transaction.userEvent).of(value as string);
  });
  return { changes: transaction.changes, selection: transaction.newSelection, annotations };
}
