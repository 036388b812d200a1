/*
 * Draws one comment of a thread: avatar, name, time, the actions on it, quotes, words and
 * attachments. It keeps no state; the parent decides through optional callbacks which actions
 * exist and passes an editor to put in place of the words. People and agents part ways here: a
 * person found among `people` gets an avatar that opens their card, while an agent gets a badge
 * with a tooltip about its run.
 */
import { Pencil, Reply, Trash2 } from "lucide-react";
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import type { CommentRecord } from "#protocol/api/comment.ts";
import { getCurrentLanguage } from "#src/services/i18n.ts";
import { Badge } from "#src/ui/badge.tsx";
import { IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { formatMoment, formatSmartTime } from "#src/ui/times.ts";
import { Tooltip } from "#src/ui/tooltip.tsx";
import type { CommentFiles } from "../commentFiles.ts";
import type { MentionCandidate } from "../mentionCandidate.ts";
import { ParticipantAvatar } from "../presenceAvatars.tsx";
import { CommentMessageBody } from "./commentMessageBody.tsx";
import { CommentAttachments } from "./commentImages.tsx";
import type { ShowUser } from "./userCard.tsx";

export interface CommentEntryProps {
  comment: CommentRecord;
  /** The comment that this one answers, where that doesn't stand right above. */
  answered: CommentRecord["reply_to"];
  /**
   * Used twice: to find the author behind the avatar and to recognise mentions in the body.
   */
  people: readonly MentionCandidate[];
  files?: CommentFiles | undefined;
  /**
   * Tints the whole entry and is also written to `data-highlighted`.
   */
  isHighlighted: boolean;
  /**
   * Keeps the row of actions visible without hover or focus, so that the spinner on the delete
   * button can be seen.
   */
  isDeleting: boolean;
  /** Begins an answer; left out where nobody can. */
  onReply: (() => void) | undefined;
  /**
   * Without a handler the button isn't drawn at all, and the same goes for replying and editing.
   */
  onDelete: (() => void) | undefined;
  onEdit?: (() => void) | undefined;
  /** The editor that stands in the place of the comment's words. */
  editor?: ReactNode;
  /**
   * Gets the person and, from the avatar, the pressed button as well. Mentions in the body use the
   * same callback.
   */
  onShowUser: ShowUser;
}

export function CommentEntry(props: CommentEntryProps) {
  const { comment, answered, people, isHighlighted, isDeleting, onReply, onDelete, onShowUser } = props;
  const { files, onEdit, editor } = props;
  const { t } = useTranslation("record");
  const { author_name: name, author_user_id: authorId, created_at, selected_text, is_deleted } = comment;
  const isAgent = comment.author_type === "agent";
  // Undefined for agents and for authors who aren't among `people`. The avatar is then a plain
  // span, as there is no person to show a card for.
  const author = isAgent ? undefined : people.find(({ userId }) => userId === authorId);
  // Built once, because it goes either into a button or into a plain span.
  const avatar = (
    <ParticipantAvatar
      participant={{ id: authorId, name, type: comment.author_type, avatar: comment.author_avatar }}
      size={24}
    />
  );
  // Serves both a deleted comment and a deleted one that is quoted as answered.
  const deleted = t("comments.deletedComment", "原评论已删除");
  // The "edited" mark needs an `updated_at` later than `created_at` and is left out for deleted
  // comments. The actions are hidden by opacity and not removed, so they can still take the
  // keyboard focus, which then reveals them. An editor wins over the body, and an empty body, as
  // with a comment of pictures alone, draws nothing. Attachments stay below in either case.
  return (
    <article
      data-comment-id={comment.id}
      data-highlighted={isHighlighted}
      className={cx(
        "group/comment -mx-2 flex gap-2 rounded-card px-2 py-1",
        isHighlighted && "bg-warning-mark/12",
      )}
    >
      {author ? (
        <button
          type="button"
          aria-label={t("comments.showAuthor", "查看评论作者 {{name}} 的用户信息", { name })}
          onClick={({ currentTarget }) => onShowUser(author, currentTarget)}
          className="flex h-6 shrink-0 rounded-full"
        >
          {avatar}
        </button>
      ) : (
        <span className="flex h-6 shrink-0">{avatar}</span>
      )}
      <div className="min-w-0 flex-1">
        <header className="flex h-6 items-center gap-2">
          <span className="min-w-0 truncate font-semibold">{name}</span>
          {isAgent && <AgentBadge comment={comment} />}
          <time
            dateTime={created_at}
            title={formatMoment(created_at, getCurrentLanguage())}
            className="shrink-0 text-xs text-faint tabular-nums"
          >
            {formatSmartTime(created_at, getCurrentLanguage())}
            {!is_deleted && comment.updated_at > created_at && ` · ${t("comments.edited", "已编辑")}`}
          </time>
          <span
            className={cx(
              "ml-auto flex shrink-0",
              !isDeleting &&
                "opacity-0 group-focus-within/comment:opacity-100 group-hover/comment:opacity-100",
            )}
          >
            {onReply && (
              <IconButton
                size="small"
                label={t("comments.replyTo", "回复{{name}}的评论", { name })}
                onClick={onReply}
              >
                <Reply size={14} />
              </IconButton>
            )}
            {onEdit && (
              <IconButton size="small" label={t("comments.edit", "编辑评论")} onClick={onEdit}>
                <Pencil size={14} />
              </IconButton>
            )}
            {onDelete && (
              <IconButton
                size="small"
                label={
                  isDeleting
                    ? t("comments.deleting", "正在删除...")
                    : t("comments.deleteOf", "删除{{name}}的评论", { name })
                }
                loading={isDeleting}
                onClick={onDelete}
              >
                <Trash2 size={14} />
              </IconButton>
            )}
          </span>
        </header>
        {selected_text && (
          <blockquote className="my-1 line-clamp-3 border-l-2 border-warning-mark pl-2 text-sm text-muted">
            {selected_text}
          </blockquote>
        )}
        {answered && (
          <blockquote className="my-1 line-clamp-2 border-l-2 border-line-strong pl-2 text-sm text-muted">
            <b className="font-semibold">{answered.author_name}</b>{" "}
            {answered.is_deleted ? deleted : answered.body}
          </blockquote>
        )}
        {is_deleted && <p className="text-muted">{deleted}</p>}
        {editor ||
          (comment.body && (
            <CommentMessageBody
              body={comment.body}
              mentionedIds={comment.mention_user_ids}
              people={people}
              onShowUser={onShowUser}
            />
          ))}
        <CommentAttachments attachments={comment.attachments} files={files} />
      </div>
    </article>
  );
}

/** Says in whose name an agent wrote a comment, and in which run. */
function AgentBadge({ comment }: { comment: CommentRecord }) {
  const { t } = useTranslation("record");
  // The prefix before the colon has i18next look in the "collab" namespace instead of "record".
  const name = t("collab:presence.agent", "Agent");
  const { authorization_subject_name: subject, agent_run_id: runId } = comment;
  // Either line may be missing. With a subject but no run the tooltip has one line; with neither,
  // it falls back to the badge's own name. `whitespace-pre-line` is what makes the joined line
  // breaks show.
  const lines = [
    subject && t("comments.authorizedBy", "授权用户：{{name}}", { name: subject }),
    runId && t("comments.run", "Run：{{id}}", { id: runId }),
  ].filter(Boolean);
  return (
    <Tooltip content={<span className="whitespace-pre-line">{lines.join("\n") || name}</span>}>
      <span className="inline-flex">
        <Badge>{name}</Badge>
      </span>
    </Tooltip>
  );
}
