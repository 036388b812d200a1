/*
 * Shows the comment threads of one record and keeps them fresh. The list and the count of open
 * threads are separate queries under one common key, so that a single invalidation reads both
 * again. That happens when somebody tells of a change to this record's comments, and after each
 * successful change made here, which is also told to others who follow the table's comments.
 */
import { useQuery, useQueryClient } from "@tanstack/react-query";
import { useEffect, useEffectEvent, useState } from "react";
import { useTranslation } from "react-i18next";
import type { CreateCommentRequest, ThreadStatus } from "#protocol/api/comment.ts";
import { failureText } from "#src/services/failureText.ts";
import { CommentsSection } from "#src/sharing/commentsSection.tsx";
import { useCommentPages } from "#src/sharing/useCommentPages.ts";
import { useCommentWork } from "#src/sharing/useCommentWork.ts";
import { useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import { followComments, tellComments } from "#src/tables/data/commentChanges.ts";
import { RecordCommentApiService as api } from "./recordCommentApi.ts";

interface RecordCommentsProps {
  recordId: string;
  /** The one that somebody came for. */
  commentId?: string | undefined;
}

/** What people have said about a record. */
export function RecordComments({ recordId, commentId }: RecordCommentsProps) {
  const { t } = useTranslation("record");
  const { session } = useTableSurface();
  const isArchived = useTable(({ rights }) => rights.reason === "archived");
  const record = { tableId: session.tableId, recordId };
  // the thread that somebody came for may be done by now
  const [filter, setFilter] = useState<ThreadStatus | "all">(commentId ? "all" : "open");
  const [mentionQuery, setMentionQuery] = useState("");
  const client = useQueryClient();
  // Both the list and the count begin with this key. The candidates for mentions have one of their
  // own, so a changed comment doesn't ask for them again.
  const key = ["record-comments", session.tableId, recordId];

  const { error, ...list } = useCommentPages({
    queryKey: [...key, "list", filter, commentId],
    // "all" is no status that the server knows: it is expressed by sending none.
    read: (query) => api.listComments(record, { ...query, ...(filter !== "all" && { status: filter }) }),
    anchor: filter === "all" ? commentId : undefined,
  });
  const { data: openCount } = useQuery({
    queryKey: [...key, "count"],
    // The answer leaves out a record without open threads, which means 0 here.
    queryFn: async () => (await api.listCounts(session.tableId, [recordId]))[recordId] ?? 0,
  });
  const { data: candidates = [] } = useQuery({
    queryKey: ["record-mentions", session.tableId, mentionQuery],
    queryFn: () => api.listMentionCandidates(record, mentionQuery),
    // Keeps the last candidates in sight while those for the next letters load.
    placeholderData: (before) => before,
  });

  // An effect event, so that the effect below can call it without following anew at each drawing.
  const readAgain = useEffectEvent(() => void client.invalidateQueries({ queryKey: key }));
  useEffect(
    () => followComments(session, (changedId) => (changedId ?? recordId) === recordId && readAgain()),
    [session, recordId],
  );

  // Runs only once the server has taken a change. Whoever awaits it goes on after the queries in
  // use have been read again.
  const changed = async () => {
    tellComments(session, recordId);
    // waits for what that has begun
    await client.invalidateQueries({ queryKey: key }, { cancelRefetch: false });
  };
  const work = useCommentWork({
    // A failed call skips `changed` and passes its error on to `useCommentWork`.
    remove: (commentId) => api.deleteComment(record, commentId).then(changed),
    setStatus: (threadId, status) => api.updateThreadStatus(record, threadId, status).then(changed),
  });

  const submit = async (comment: CreateCommentRequest) => {
    await api.createComment(record, comment);
    // a new thread is open
    if (filter === "resolved") setFilter("open");
    await changed();
  };

  return (
    <CommentsSection
      candidates={candidates}
      onMentionQuery={setMentionQuery}
      isReadOnly={isArchived}
      highlightedCommentId={commentId ?? null}
      draftKey={`record:${recordId}`}
      onSubmit={submit}
      {...work}
      filter={{ value: filter, onChange: setFilter, openCount }}
      {...list}
      error={error && failureText(error, t("comments.loadFailed", "加载评论失败"))}
    />
  );
}
