/*
 * Draws a thread as a list item: its comments in the order given, those after the first indented,
 * then a row of actions for the whole thread unless it is read-only. What is decided here is who
 * gets which button; the work is done by the handlers in the props, and no state is kept.
 */
import { useTranslation } from "react-i18next";
import type { CommentRecord } from "#protocol/api/comment.ts";
import { Button } from "#src/ui/button.tsx";
import type { MentionCandidate } from "../mentionCandidate.ts";
import { CommentEntry } from "./commentEntry.tsx";
import { answeredBy, type CommentThread } from "./threads.ts";
import type { ShowUser } from "./userCard.tsx";

export interface ThreadViewProps {
  thread: CommentThread;
  people: readonly MentionCandidate[];
  isReadOnly: boolean;
  highlightedId: string | null;
  /**
   * Undefined counts as nothing being deleted.
   */
  deletingIds: ReadonlySet<string> | undefined;
  /** Whether the thread is being resolved or opened again. */
  isBusy: boolean;
  onReply: (comment: CommentRecord) => void;
  /**
   * Left undefined, it takes the delete button from every comment, whatever can_delete says. The
   * two handlers below work the same way with can_resolve and can_reopen.
   */
  onDelete: ((comment: CommentRecord) => void) | undefined;
  onResolve: ((threadId: string) => void) | undefined;
  onReopen: ((threadId: string) => void) | undefined;
  onShowUser: ShowUser;
}

/** A thread: the comment that began it, and the answers below. */
export function ThreadView(props: ThreadViewProps) {
  const { thread, people, isReadOnly, highlightedId, deletingIds, onReply, onDelete, onShowUser } = props;
  const { comments } = thread;
  // With comments A, B and C, of which C is deleted, this is B: B loses its own reply button, the
  // one below the thread answers B, and A keeps its own. It is undefined when all are deleted, and
  // then the row below offers no reply.
  const last = comments.findLast(({ is_deleted }) => !is_deleted);
  return (
    <li>
      {comments.map((comment, place) => (
        <div key={comment.id} className={place > 0 ? "mt-1 ml-9" : undefined}>
          <CommentEntry
            comment={comment}
            answered={answeredBy(comment, comments[place - 1])}
            people={people}
            isHighlighted={comment.id === highlightedId}
            isDeleting={deletingIds?.has(comment.id) ?? false}
            // the last one has the button below the thread
            onReply={
              isReadOnly || comment.is_deleted || comment === last ? undefined : () => onReply(comment)
            }
            onDelete={
              isReadOnly || comment.is_deleted || !comment.can_delete || !onDelete
                ? undefined
                : () => onDelete(comment)
            }
            onShowUser={onShowUser}
          />
        </div>
      ))}
      {!isReadOnly && (
        <div className={comments.length > 1 ? "ml-15" : "ml-6"}>
          <ThreadActions {...props} last={last} />
        </div>
      )}
    </li>
  );
}

function ThreadActions(props: ThreadViewProps & { last: CommentRecord | undefined }) {
  const { thread, isBusy, onReply, onResolve, onReopen, last } = props;
  const { t } = useTranslation("record");
  // The first comment at hand speaks for the whole thread. Threads built by threadsOf have at
  // least one, since a comment is pushed as soon as its thread is entered.
  const { thread_status, can_resolve, can_reopen } = thread.comments[0]!;
  const isResolved = thread_status === "resolved";
  // Holds the handler itself, so one button serves both directions. It is falsy when the right or
  // the handler is missing: a resolved thread with can_reopen but no onReopen gets no button.
  const change = isResolved ? can_reopen && onReopen : can_resolve && onResolve;
  const changeText = isResolved
    ? t("comments.reopenThread", "重新打开")
    : t("comments.resolveThread", "标记已解决");
  return (
    <>
      {last && (
        <Button
          variant="quiet"
          size="small"
          aria-label={t("comments.replyTo", "回复{{name}}的评论", { name: last.author_name })}
          onClick={() => onReply(last)}
        >
          {t("comments.reply", "回复")}
        </Button>
      )}
      {change && (
        <Button variant="quiet" size="small" disabled={isBusy} onClick={() => change(thread.id)}>
          {isBusy ? t("comments.updatingThread", "正在更新...") : changeText}
        </Button>
      )}
    </>
  );
}
