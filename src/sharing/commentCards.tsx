import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import type { CommentRecord, CreateCommentRequest } from "#protocol/api/comment.ts";
import { moveFocusByArrows } from "#src/ui/rovingFocus.ts";
import type { CommentComposerProps } from "./commentComposer.tsx";
import { CommentThreadCard } from "./comments/threadCard.tsx";
import { useDeleteQuestion } from "./comments/useDeleteQuestion.tsx";
import { usePeople } from "./comments/usePeople.ts";
import { useUserCard } from "./comments/userCard.tsx";

export interface CommentedPlace {
  id: string;
  /** The comments from the oldest to the newest. */
  comments: readonly CommentRecord[];
  /** The words that the comment is about; empty for the whole. */
  quote: string;
  /** What else there is to say or to do about the place. */
  note?: ReactNode;
}

export interface CommentCardsProps extends Pick<
  CommentComposerProps,
  "candidates" | "onMentionQuery" | "files"
> {
  threads: readonly CommentedPlace[];
  /** The one that the person is at: only there do they answer. */
  activeId: string | null;
  /** The one that somebody came for. */
  highlightedCommentId?: string | null;
  isReadOnly: boolean;
  /** The name under which half-written answers are kept, with the thread's id behind it. */
  draftKey: string;
  deletingIds: ReadonlySet<string>;
  busyThreadIds: ReadonlySet<string>;
  onSelect: (threadId: string) => void;
  /** Refuses with the error when it couldn't be sent. */
  onReply: (threadId: string, comment: CreateCommentRequest) => Promise<unknown>;
  /** The same, for a comment of their own. */
  onEdit: (threadId: string, commentId: string, comment: CreateCommentRequest) => Promise<unknown>;
  onDelete: (commentId: string) => void;
  onResolve: (threadId: string) => void;
  onReopen: (threadId: string) => void;
}

/** Threads beside what they are about, a card each. The arrow keys lead from one to the next. */
export function CommentCards(props: CommentCardsProps) {
  const { threads, activeId, highlightedCommentId = null, deletingIds, busyThreadIds, onDelete } = props;
  const { t } = useTranslation("record");
  const people = usePeople(threads.flatMap(({ comments }) => comments));
  const { showUser, card } = useUserCard();
  const { askToDelete, question } = useDeleteQuestion(onDelete);
  const isShown = threads.some(({ id }) => id === activeId);
  return (
    <>
      {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- its cards take the keys */}
      <ul
        aria-label={t("comments.title", "评论")}
        className="flex flex-col gap-3"
        onKeyDown={(event) => moveFocusByArrows(event, "[data-thread-id]")}
      >
        {threads.map((thread, place) => (
          <CommentThreadCard
            key={thread.id}
            {...props}
            thread={thread}
            people={people}
            isActive={thread.id === activeId}
            isStop={isShown ? thread.id === activeId : place === 0}
            highlightedCommentId={highlightedCommentId}
            deletingIds={deletingIds}
            isBusy={busyThreadIds.has(thread.id)}
            onAskToDelete={askToDelete!}
            onShowUser={showUser}
          />
        ))}
      </ul>
      {card}
      {question}
    </>
  );
}
