/*
 * Shows a note on a card whose thread has lost its words and, to those who may, a button that ties
 * the thread to the current selection through `reanchor`.
 */
import { useEditorState } from "@tiptap/react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { CommentThreadRecord } from "#protocol/api/document.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { failureText } from "#src/services/failureText.ts";
import { Button } from "#src/ui/button.tsx";
import { toast } from "#src/ui/toast.tsx";
import type { DocumentComments } from "./useDocumentComments.ts";

interface LostPlaceProps {
  comments: DocumentComments;
  thread: CommentThreadRecord;
}

/** Says that somebody has deleted a thread's words: it can be put to others. */
export function LostPlace({ comments, thread }: LostPlaceProps) {
  const { t } = useTranslation("kivdoc");
  const { editor, canComment, reanchor } = comments;
  // Reduced to a boolean, so that moving or growing a selection does not render the note again.
  const hasSelection = useEditorState({ editor, selector: () => !editor.state.selection.empty });
  const [isBusy, setBusy] = useState(false);
  // A thread without messages has no `can_resolve` to read; then being its creator decides.
  const mayMove =
    canComment && (thread.messages[0]?.can_resolve || thread.created_by_user_id === accounts().userId());
  // The failure is caught inside the awaited chain and becomes a toast, so the button leaves its
  // busy state either way.
  const move = async () => {
    setBusy(true);
    await reanchor(thread.id).catch((error: unknown) =>
      toast.error(failureText(error, t("comments.moveFailed", "无法关联评论"))),
    );
    setBusy(false);
  };
  return (
    <div className="mb-2 flex flex-wrap items-center gap-x-2 text-sm text-muted">
      {t("comments.lost", "原文已删除")}
      {mayMove && hasSelection && (
        <Button size="small" variant="quiet" loading={isBusy} onClick={() => void move()}>
          {t("comments.move", "关联到所选文字")}
        </Button>
      )}
    </div>
  );
}
