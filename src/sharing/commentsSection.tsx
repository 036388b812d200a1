import { useRef } from "react";
import { useTranslation } from "react-i18next";
import type { CommentRecord } from "#protocol/api/comment.ts";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { ListRowsSkeleton } from "#src/ui/skeleton.tsx";
import {
  CommentComposer,
  type CommentComposerHandle,
  type CommentComposerProps,
} from "./commentComposer.tsx";
import { ThreadView } from "./comments/threadView.tsx";
import { threadsOf } from "./comments/threads.ts";
import { useDeleteQuestion } from "./comments/useDeleteQuestion.tsx";
import { useFollowComments } from "./comments/useFollowComments.ts";
import { usePeople } from "./comments/usePeople.ts";
import { useUserCard } from "./comments/userCard.tsx";
import { ThreadFilter, type ThreadFilterProps } from "./threadFilter.tsx";

export interface CommentsSectionProps extends Omit<CommentComposerProps, "ref"> {
  /** The comments from the oldest to the newest, those of all threads together. */
  comments: readonly CommentRecord[];
  /** Whether nobody says anything there any more, as it is archived, for example. */
  isReadOnly?: boolean;
  /** The comment to bring into sight and mark. */
  highlightedCommentId?: string | null;
  deletingIds?: ReadonlySet<string>;
  /** Ids of threads that are being resolved or opened again. */
  busyThreadIds?: ReadonlySet<string>;
  /** Deletes a comment; the person has been asked. */
  onDelete?: (commentId: string) => void;
  onResolve?: (threadId: string) => void;
  onReopen?: (threadId: string) => void;
  /** Which threads `comments` holds, with the choice above the list. */
  filter?: ThreadFilterProps;
  isLoading?: boolean;
  /** Why they couldn't be loaded. */
  error?: string | null;
  onRetry?: () => void;
  /** Loads earlier threads; left out when there are none before these. */
  onLoadEarlier?: (() => void) | undefined;
  isLoadingEarlier?: boolean;
}

/** What people have said about something, and the field in which they go on. It fills the height that it is given. */
export function CommentsSection(props: CommentsSectionProps) {
  const { comments, isReadOnly = false, highlightedCommentId = null, deletingIds, busyThreadIds } = props;
  const { onDelete, onResolve, onReopen, filter, onLoadEarlier, isLoadingEarlier = false } = props;
  const { t } = useTranslation("record");
  const composer = useRef<CommentComposerHandle>(null);
  const box = useFollowComments(comments, highlightedCommentId);
  const people = usePeople(comments);
  const { showUser, card } = useUserCard();
  const { askToDelete, question } = useDeleteQuestion(onDelete);
  const threads = threadsOf(comments);
  return (
    <section aria-label={t("comments.title", "评论")} className="flex min-h-0 flex-1 flex-col">
      {filter && <ThreadFilter {...filter} />}
      <div ref={box} className="-mx-2 min-h-0 flex-1 overflow-y-auto px-2 py-3">
        {onLoadEarlier && (
          <Button variant="quiet" size="small" loading={isLoadingEarlier} onClick={onLoadEarlier}>
            {isLoadingEarlier
              ? t("comments.loadingMore", "正在加载...")
              : t("comments.loadMore", "加载更早评论")}
          </Button>
        )}
        <ul className="flex flex-col gap-3">
          {threads.map((thread) => (
            <ThreadView
              key={thread.id}
              thread={thread}
              people={people}
              isReadOnly={isReadOnly}
              highlightedId={highlightedCommentId}
              deletingIds={deletingIds}
              isBusy={busyThreadIds?.has(thread.id) ?? false}
              onReply={(comment) => composer.current?.replyTo(comment)}
              onDelete={askToDelete}
              onResolve={onResolve}
              onReopen={onReopen}
              onShowUser={showUser}
            />
          ))}
        </ul>
        <ListState {...props} />
      </div>
      {!isReadOnly && <CommentComposer key={props.draftKey} ref={composer} {...composerProps(props)} />}
      {card}
      {question}
    </section>
  );
}

const composerProps = ({
  draftKey,
  candidates,
  onMentionQuery,
  placeholder,
  onSubmit,
}: CommentsSectionProps): CommentComposerProps => ({
  draftKey,
  candidates,
  onMentionQuery,
  placeholder,
  onSubmit,
});

/** What stands in the place of comments, or below those that are still there. */
function ListState({ comments, isLoading = false, error, onRetry }: CommentsSectionProps) {
  const { t } = useTranslation("record");
  if (error)
    return (
      <div role="alert" className="mt-2 flex items-center gap-2 text-sm text-danger">
        <span className="min-w-0 flex-1">{error}</span>
        {onRetry && (
          <Button size="small" onClick={onRetry}>
            {t("comments.retry", "重试")}
          </Button>
        )}
      </div>
    );
  if (comments.length > 0) return null;
  if (isLoading) return <ListRowsSkeleton count={2} leadingShape="avatar" />;
  return <EmptyState title={t("comments.empty", "暂无评论")} />;
}
