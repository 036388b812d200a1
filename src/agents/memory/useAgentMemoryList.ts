/*
 * Loads an agent's notes page by page and carries out what the person does with them. Each action
 * goes to the server first, and its success is then written into the cached pages, so the lists
 * change without being read again. Requests run through act, which marks the note as busy
 * meanwhile. Failures end in a toast; only a failed correction is also passed on to the caller.
 */
import { type InfiniteData, useInfiniteQuery } from "@tanstack/react-query";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { MemoryPage, MemoryRecord, MemoryType } from "#protocol/api/memory.ts";
import { failureText } from "#src/services/failureText.ts";
import { createLogger } from "#src/services/log.ts";
import { queryClient } from "#src/services/queryClient.ts";
import { toast } from "#src/ui/toast.tsx";
import { AgentMemoryApi } from "./agentMemoryShared.tsx";
import { memoryKeys, type MemoryScope } from "./memoryQueries.ts";

const log = createLogger("AgentMemory");
const PAGE_SIZE = 30;

/** What an agent has noted, page by page, and what the person does with it. */
export function useAgentMemoryList({ organizationId, agentId }: MemoryScope, memoryType?: MemoryType) {
  const { t } = useTranslation("agentMemory");
  const [busyId, setBusyId] = useState<string>();
  const [forgetTarget, setForgetTarget] = useState<MemoryRecord>();
  const scope = { organizationId, agentId };
  // The type comes last so that change can match all lists of the agent by the part up to "list",
  // whether filtered or not.
  const queryKey = [...memoryKeys.agent(scope), "list", memoryType ?? ""];
  const query = useInfiniteQuery({
    queryKey,
    // The first page has an empty cursor, which is left out of the request, as is a missing type.
    queryFn: ({ pageParam: cursor }) =>
      AgentMemoryApi.listMemories(scope, {
        limit: PAGE_SIZE,
        ...(memoryType && { type: memoryType }),
        ...(cursor && { cursor }),
      }),
    initialPageParam: "",
    // Undefined is how the query learns that there is no further page, so an empty or null cursor
    // is turned into it.
    getNextPageParam: ({ next_cursor }) => next_cursor || undefined,
    staleTime: 0,
  });

  const act = async <Answer>(memoryId: string, work: () => Promise<Answer>): Promise<Answer> => {
    // The mark is taken off in finally, so a note whose request failed can be used again.
    setBusyId(memoryId);
    try {
      return await work();
    } finally {
      setBusyId(undefined);
    }
  };
  /** Changes a note at once in all lists of this agent; the server's word follows. */
  const change = (memoryId: string, next: (memo: MemoryRecord) => MemoryRecord[]) =>
    queryClient.setQueriesData<InfiniteData<MemoryPage>>(
      { queryKey: [...memoryKeys.agent(scope), "list"] },
      (data) =>
        data && {
          ...data,
          pages: data.pages.map((page) => ({
            ...page,
            items: page.items.flatMap((memo) => (memo.id === memoryId ? next(memo) : memo)),
          })),
        },
    );

  return {
    memos: query.data?.pages.flatMap(({ items }) => items),
    loadError:
      query.isError && !query.data
        ? failureText(query.error, t("errors.loadFailed", "加载失败，请重试"))
        : null,
    hasMore: query.hasNextPage,
    isLoadingMore: query.isFetchingNextPage,
    hasFailed: query.isFetchNextPageError,
    busyId,
    forgetTarget,
    setForgetTarget,
    reload: () => void query.refetch(),

    async loadMore() {
      // fetchNextPage resolves even when the request failed, so the error has to be read from its
      // result; a catch would not see it.
      const { isFetchNextPageError, error } = await query.fetchNextPage();
      if (!isFetchNextPageError) return;
      log.error("加载 Agent 记忆失败", organizationId, agentId, memoryType, error);
      toast.error(failureText(error, t("errors.loadMoreFailed", "加载更多失败，请重试")));
    },

    async handleUseful(memoryId: string) {
      try {
        const { importance } = await act(memoryId, () => AgentMemoryApi.feedbackMemory(memoryId));
        // Only the importance is taken from the answer; the rest of the note stays as it is in the
        // cache.
        change(memoryId, (memo) => [{ ...memo, importance }]);
      } catch (error) {
        log.warn("反馈记忆重要度失败", memoryId, error);
        toast.error(failureText(error, t("errors.actionFailed", "操作失败")));
      }
    },

    /** Corrects a note. Fails like the request, so that the editor keeps what was typed. */
    async handleCorrect(memoryId: string, content: string) {
      try {
        const corrected = await act(memoryId, () => AgentMemoryApi.correctMemory(memoryId, content));
        // Here the server's whole record takes the place of the old one.
        change(memoryId, () => [corrected]);
        toast.success(t("toast.corrected", "已更正这条记忆"));
      } catch (error) {
        toast.error(failureText(error, t("errors.correctFailed", "更正失败")));
        throw error;
      }
    },

    // Settles without rejecting even on failure, unlike handleCorrect, so the toast is the
    // caller's only sign of it.
    async doForget(memoryId: string) {
      try {
        await act(memoryId, () => AgentMemoryApi.forgetMemory(memoryId));
        // An empty array makes flatMap drop the note from its page.
        change(memoryId, () => []);
      } catch (error) {
        toast.error(failureText(error, t("errors.actionFailed", "操作失败")));
      }
    },
  };
}

export type AgentMemoryList = ReturnType<typeof useAgentMemoryList>;
