import { useState } from "react";
import { useTranslation } from "react-i18next";
import { newId } from "#protocol/ids.ts";
import { Textarea } from "#src/ui/input.tsx";
import type { MentionCandidate, ResourceComment, ThreadStatus, WrittenComment } from "./comments.ts";

export interface CommentsSectionProps {
  /** From the oldest to the newest, those of all threads together. */
  comments: readonly ResourceComment[];
  /** Whoever can be mentioned; with `onMentionQuery` those who fit the words behind the "@". */
  candidates: readonly MentionCandidate[];
  /** For places with more people than `candidates` holds. */
  onMentionQuery?: (query: string) => void;
  currentUserId: string | undefined;
  /** Nobody says anything there any more: it is archived, for example. */
  isReadOnly?: boolean;
  /** Brought into sight and marked. */
  highlightedCommentId?: string | null;
  deletingIds?: ReadonlySet<string>;
  /** Threads that are being resolved or opened again. */
  busyThreadIds?: ReadonlySet<string>;
  /** What a half-written comment is kept by, on this computer: "record:ID". */
  draftKey: string;
  /** Refuses with the error when it couldn't be sent; the words stay in the field then. */
  onSubmit: (comment: WrittenComment) => Promise<unknown>;
  onDelete?: (commentId: string) => void;
  onResolve?: (threadId: string) => void;
  onReopen?: (threadId: string) => void;
  /** Which threads `comments` holds, with the choice above the list. */
  filter?: {
    value: ThreadStatus | "all";
    onChange: (value: ThreadStatus | "all") => void;
    openCount?: number;
  };
  isLoading?: boolean;
  /** Why they couldn't be loaded. */
  error?: string | null;
  onRetry?: () => void;
  /** Left out when there are none before these. */
  onLoadEarlier?: (() => void) | undefined;
  isLoadingEarlier?: boolean;
}

/** What people have said about something, and the field in which they go on. It fills the height that it is given. */
export function CommentsSection({ comments, isReadOnly, onSubmit }: CommentsSectionProps) {
  const { t } = useTranslation("record");
  const [text, setText] = useState("");
  const submit = async () => {
    const body = text.trim();
    if (!body) return;
    await onSubmit({ body, mention_user_ids: [], client_request_id: newId(), reply_to: null });
    setText("");
  };
  return (
    <section aria-label={t("comments.title", "评论")} className="flex min-h-0 flex-1 flex-col gap-4">
      <ul className="min-h-0 flex-1 overflow-y-auto">
        {comments.map(({ id, author_name, body }) => (
          <li key={id}>
            <b>{author_name}</b> {body}
          </li>
        ))}
      </ul>
      {!isReadOnly && (
        <Textarea
          autoGrow
          aria-label={t("comments.placeholder", "添加评论，输入 @ 提及成员")}
          value={text}
          onChange={({ target }) => setText(target.value)}
          onEnter={(event) => {
            if (event.shiftKey) return;
            event.preventDefault();
            void submit();
          }}
        />
      )}
    </section>
  );
}
