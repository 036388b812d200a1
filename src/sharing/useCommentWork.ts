/*
 * Wraps the caller's requests to delete a comment or change a thread's status, so that lists can
 * show what is under way. Both kinds go through run, which marks the id, awaits the request,
 * reports a failure as a toast and unmarks the id. Deletions and status changes are kept in
 * separate sets.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { ThreadStatus } from "#protocol/api/comment.ts";
import { failureText } from "#src/services/failureText.ts";
import { toast } from "#src/ui/toast.tsx";

/**
 * Both states start from this one set, which works because run builds a new set for each change
 * and leaves the old one untouched.
 */
const NOTHING: ReadonlySet<string> = new Set();

interface CommentRequests {
  /** Removes a comment. This and the next one settle once the list shows it. */
  remove(commentId: string): Promise<unknown>;
  setStatus(threadId: string, status: ThreadStatus): Promise<unknown>;
}

/** What people do with comments that stand, and which of them that is under way for. */
export function useCommentWork({ remove, setStatus }: CommentRequests) {
  const { t } = useTranslation("record");
  const [deletingIds, setDeletingIds] = useState(NOTHING);
  const [busyThreadIds, setBusyThreadIds] = useState(NOTHING);
  const run = async (
    id: string,
    setIds: typeof setDeletingIds,
    change: () => Promise<unknown>,
    whatFailed: string,
  ) => {
    // Updating from the current ids lets several requests overlap: with "a" and "b" under way, the
    // end of "a" leaves "b" marked.
    setIds((ids) => new Set([...ids, id]));
    try {
      await change();
    } catch (error) {
      toast.error(failureText(error, whatFailed));
    }
    // Reached after success and failure alike, since the catch doesn't throw again; a failed
    // comment can therefore be tried once more.
    setIds((ids) => new Set([...ids].filter((one) => one !== id)));
  };
  const change = (threadId: string, status: ThreadStatus) =>
    void run(
      threadId,
      setBusyThreadIds,
      () => setStatus(threadId, status),
      t("comments.statusFailed", "更新评论状态失败"),
    );
  return {
    deletingIds,
    busyThreadIds,
    onDelete: (id: string) =>
      void run(id, setDeletingIds, () => remove(id), t("comments.deleteFailed", "删除评论失败")),
    onResolve: (threadId: string) => change(threadId, "resolved"),
    onReopen: (threadId: string) => change(threadId, "open"),
  };
}
