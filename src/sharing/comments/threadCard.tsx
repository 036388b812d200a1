/*
 * Shows one thread as a card in a list: its quote and note, its comments with the buttons their
 * reader may use, and a field for an answer while the card is active and not read-only. Focus on
 * an inactive card calls onSelect, and whether the card is active comes back through the props.
 * The only state kept here is which comment is being edited; every other change goes out through
 * handlers.
 */
import { Check, RotateCcw } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { CommentRecord } from "#protocol/api/comment.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import type { CommentCardsProps, CommentedPlace } from "../commentCards.tsx";
import { CommentComposer } from "../commentComposer.tsx";
import type { MentionCandidate } from "../mentionCandidate.ts";
import { CommentEntry } from "./commentEntry.tsx";
import { segmentsOf } from "./segments.ts";
import { answeredBy } from "./threads.ts";
import type { ShowUser } from "./userCard.tsx";

/**
 * Takes over the props of the whole list, except the three that are narrowed to this card as
 * thread, isActive and isBusy.
 */
interface CommentThreadCardProps extends Omit<CommentCardsProps, "threads" | "activeId" | "busyThreadIds"> {
  thread: CommentedPlace;
  people: readonly MentionCandidate[];
  isActive: boolean;
  /** Whether Tab comes into the list here. */
  isStop: boolean;
  /**
   * Only puts the resolve or reopen button into its loading state; the answer field does not
   * receive it.
   */
  isBusy: boolean;
  onAskToDelete: (comment: CommentRecord) => void;
  onShowUser: ShowUser;
}

export function CommentThreadCard(props: CommentThreadCardProps) {
  const { thread, people, isActive, isStop, isReadOnly, highlightedCommentId, deletingIds } = props;
  const { files, onSelect, onAskToDelete, onShowUser } = props;
  const { candidates, onMentionQuery, draftKey, onEdit } = props;
  const { t } = useTranslation("record");
  // Null while nothing is edited. As there is room for one id only, starting on a second comment
  // closes the editor of the first.
  const [editedId, setEditedId] = useState<string | null>(null);
  const { id, comments, quote, note } = thread;
  // People edit only what they wrote themselves. The author's type is checked along with the id,
  // so an equal id under another type of author is not enough.
  const mayEdit = (comment: CommentRecord) =>
    !isReadOnly &&
    !comment.is_deleted &&
    comment.author_type === "user" &&
    comment.author_user_id === accounts().userId();
  // An answer to the comment that began the thread gets null for answered, wherever it stands.
  // Other answers go through answeredBy: one to c2 shows its reply_to when c3 stands above it, but
  // not when c2 does. The editor closes only once the promise of onEdit is fulfilled, so a
  // rejected change leaves it open.
  return (
    <li>
      {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- whoever comes to it is at its words */}
      <article
        data-thread-id={id}
        aria-label={quote || t("comments.title", "评论")}
        aria-current={isActive || undefined}
        // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- the arrow keys lead from card to card
        tabIndex={isStop ? 0 : -1}
        onFocus={() => !isActive && onSelect(id)}
        className={cx(
          "rounded-sheet border px-3 py-2",
          isActive ? "border-foreground/70" : "border-line hover:border-line-strong",
        )}
      >
        {quote && (
          <blockquote className="mt-1 mb-2 line-clamp-2 border-l-2 border-warning-mark pl-2 text-sm text-muted">
            {quote}
          </blockquote>
        )}
        {note}
        {comments.map((comment, place) => (
          <CommentEntry
            key={comment.id}
            comment={{ ...comment, selected_text: "" }}
            answered={comment.parent_id === id ? null : answeredBy(comment, comments[place - 1])}
            people={people}
            files={files}
            isHighlighted={isActive && comment.id === highlightedCommentId}
            isDeleting={deletingIds.has(comment.id)}
            onReply={undefined}
            onEdit={mayEdit(comment) && editedId !== comment.id ? () => setEditedId(comment.id) : undefined}
            editor={
              comment.id === editedId && (
                <CommentComposer
                  isLow
                  draftKey={`${draftKey}:edit:${comment.id}`}
                  initial={{ segments: segmentsOf(comment, people), replyTo: null }}
                  candidates={candidates}
                  onMentionQuery={onMentionQuery}
                  onCancel={() => setEditedId(null)}
                  onSubmit={(next) => onEdit(id, comment.id, next).then(() => setEditedId(null))}
                />
              )
            }
            onDelete={
              isReadOnly || comment.is_deleted || !comment.can_delete
                ? undefined
                : () => onAskToDelete(comment)
            }
            onShowUser={onShowUser}
          />
        ))}
        {isActive && !isReadOnly && <Answer {...props} />}
      </article>
    </li>
  );
}

/**
 * The row below an active card: a field for an answer, which stays for resolved threads too, and
 * at most one button beside it. Its draft key ends in the thread's id, while that of an edit has
 * "edit" and the comment's id, so the two get different keys.
 */
function Answer(props: CommentThreadCardProps) {
  const { thread, isBusy, candidates, onMentionQuery, files, draftKey, onReply, onResolve, onReopen } = props;
  const { t } = useTranslation("record");
  // Status and rights of the whole thread are read from its first comment, so the list must not be
  // empty: destructuring undefined would throw.
  const { thread_status, can_resolve, can_reopen } = thread.comments[0]!;
  const isResolved = thread_status === "resolved";
  // The status picks the button and the matching right decides whether it appears. A resolved
  // thread without can_reopen shows none, even if can_resolve is true.
  return (
    <div className="mt-2 mb-1 flex items-start gap-1">
      <div className="min-w-0 flex-1">
        <CommentComposer
          isLow
          draftKey={`${draftKey}:${thread.id}`}
          placeholder={t("comments.reply", "回复")}
          candidates={candidates}
          onMentionQuery={onMentionQuery}
          files={files}
          onSubmit={(comment) => onReply(thread.id, comment)}
        />
      </div>
      {isResolved
        ? can_reopen && (
            <IconButton
              label={t("comments.reopenThread", "重新打开")}
              loading={isBusy}
              onClick={() => onReopen(thread.id)}
            >
              <RotateCcw size={16} />
            </IconButton>
          )
        : can_resolve && (
            <IconButton
              label={t("comments.resolveThread", "标记已解决")}
              loading={isBusy}
              onClick={() => onResolve(thread.id)}
            >
              <Check size={16} />
            </IconButton>
          )}
    </div>
  );
}
