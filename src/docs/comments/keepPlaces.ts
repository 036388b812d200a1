import type { Editor } from "@tiptap/core";
import { isChangeOrigin } from "@tiptap/extension-collaboration";
import type { EditorState, Transaction } from "@tiptap/pm/state";
import { buildCommentAnchor, type CommentPlace, isWhereItWas } from "./buildAnchor.ts";
import { markedThreads, showAgain } from "./commentMarks.ts";

const PAUSE_MS = 1_000;

/**
 * Looks after the places of comments whenever the person pauses, until the returned function is called: words that are
 * back, as after an undo, get their mark again; what the person has split, moved or written anew is told to `moved`, so
 * that it is found by whoever opens the document later.
 */
export function keepPlaces(
  editor: Editor,
  moved: (threadId: string, place: CommentPlace) => void,
): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let hasWritten = false;
  const look = () => {
    if (editor.isDestroyed || editor.view.composing) return;
    showAgain(editor);
    if (hasWritten) for (const [id, place] of findMoved(editor.state)) moved(id, place);
    hasWritten = false;
  };
  const follow = ({ transaction }: { transaction: Transaction }) => {
    if (!transaction.docChanged) return;
    hasWritten ||= !isChangeOrigin(transaction);
    clearTimeout(timer);
    timer = setTimeout(look, PAUSE_MS);
  };
  editor.on("transaction", follow);
  return () => {
    clearTimeout(timer);
    editor.off("transaction", follow);
  };
}

const findMoved = (state: EditorState): [string, CommentPlace][] =>
  markedThreads(state).flatMap(({ id, anchor, range }) =>
    isWhereItWas(state.doc, range, anchor) ? [] : [[id, buildCommentAnchor(state, range)]],
  );
