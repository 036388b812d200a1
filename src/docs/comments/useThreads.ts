import { useQuery, useQueryClient } from "@tanstack/react-query";
import { useEffect, useEffectEvent } from "react";
import { useTranslation } from "react-i18next";
import type { CreateCommentRequest } from "#protocol/api/comment.ts";
import { DOCUMENT_COMMENT, DOCUMENT_EVENT, documentTopic } from "#protocol/api/document.ts";
import { subscribeGatewayTopic } from "#src/realtime/topics.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { singleFlight } from "#src/services/flow.ts";
import { createLogger } from "#src/services/log.ts";
import { useCommentWork } from "#src/sharing/useCommentWork.ts";
import type { CommentPlace } from "./buildAnchor.ts";

const log = createLogger("KivDoc");

/** Whatever is heard while they are being read is in the one reading after that. */
const readings = singleFlight<void>();

/** All that people have said about a document, and what they can do with it. */
export function useThreads(documentId: string) {
  const { t } = useTranslation("kivdoc");
  const client = useQueryClient();
  const queryKey = ["document-comments", documentId];
  const { data, error, isPending } = useQuery({
    queryKey,
    queryFn: async () => (await apiService.call(DOCUMENT_COMMENT.THREADS(documentId))).threads,
    // kept longer, it would keep the closed document's editor: the build makes one function of this and its caller
    gcTime: 0,
  });
  const reload = () => readings.runAnew(documentId, () => client.refetchQueries({ queryKey }));

  const reloadLatest = useEffectEvent(() => void reload());
  useEffect(
    () =>
      subscribeGatewayTopic(documentTopic(documentId), {
        onEvent: ({ type }) => type === DOCUMENT_EVENT.COMMENT && reloadLatest(),
        onReconnected: ({ complete }) => !complete && reloadLatest(),
      }),
    [documentId],
  );

  const work = useCommentWork({
    remove: (commentId) => {
      const thread = data?.find(({ messages }) => messages.some(({ id }) => id === commentId));
      const endpoint = DOCUMENT_COMMENT.DELETE_MESSAGE(documentId, thread?.id ?? commentId, commentId);
      return apiService.call(endpoint, { method: "DELETE" }).then(reload);
    },
    setStatus: (threadId, status) =>
      apiService
        .call(DOCUMENT_COMMENT.UPDATE_THREAD(documentId, threadId), { method: "PATCH", body: { status } })
        .then(reload),
  });

  return {
    threads: data ?? NONE,
    isLoading: isPending,
    /** Why the threads couldn't be read; beside it stand those that were read before. */
    error: error && failureText(error, t("comments.loadFailed", "评论加载失败")),
    reload,
    work,
    /** Begins a thread, and answers its id once it shows. */
    async create(place: CommentPlace, comment: CreateCommentRequest): Promise<string> {
      const body = { ...comment, ...place };
      const { thread } = await apiService.call(DOCUMENT_COMMENT.CREATE_THREAD(documentId), { body });
      await reload();
      return thread.id;
    },
    async reply(threadId: string, body: CreateCommentRequest): Promise<void> {
      await apiService.call(DOCUMENT_COMMENT.ADD_MESSAGE(documentId, threadId), { body });
      await reload();
    },
    async edit(threadId: string, commentId: string, comment: CreateCommentRequest): Promise<void> {
      const { body, mention_user_ids } = comment;
      await apiService.call(DOCUMENT_COMMENT.UPDATE_MESSAGE(documentId, threadId, commentId), {
        method: "PATCH",
        body: { body, ...(mention_user_ids && { mention_user_ids }) },
      });
      await reload();
    },
    /** Notes that a thread's words stand elsewhere by now. */
    async move(threadId: string, { anchor, selected_text }: Partial<CommentPlace>): Promise<void> {
      const body = { ...(anchor && { anchor }), ...(selected_text !== undefined && { selected_text }) };
      const endpoint = DOCUMENT_COMMENT.UPDATE_THREAD(documentId, threadId);
      await apiService.call(endpoint, { method: "PATCH", body });
      log.debug("a comment has moved", { documentId, threadId });
    },
  };
}

const NONE: readonly never[] = [];
