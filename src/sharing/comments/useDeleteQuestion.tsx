/*
 * Holds the comment that is up for deletion and returns the function that asks, together with the
 * dialog, which the caller has to render. Asking stores the comment and thereby opens the dialog;
 * closing clears it, and only a confirmation passes its id to onDelete.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { CommentRecord } from "#protocol/api/comment.ts";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";

/** Asks before a comment is deleted, which nobody can undo. */
export function useDeleteQuestion(onDelete: ((commentId: string) => void) | undefined) {
  const { t } = useTranslation("record");
  const [comment, setComment] = useState<CommentRecord | null>(null);
  const question = (
    <ConfirmDialog
      open={comment !== null}
      onOpenChange={() => setComment(null)}
      variant="destructive"
      title={t("comments.deleteQuestion", "删除这条评论？")}
      description={<span className="line-clamp-4">{comment?.body}</span>}
      confirmText={t("comments.delete", "删除")}
      onConfirm={() => comment && onDelete?.(comment.id)}
    />
  );
  // Without onDelete there is no function to ask with either, so a caller can tell from the
  // undefined that deleting is not on offer.
  return { askToDelete: onDelete && setComment, question };
}
