import { useInfiniteQuery, useQueryClient } from "@tanstack/react-query";
import { useEffect } from "react";
import { SHARED_TASK, type SharedResource, type SharedResourcesPage } from "#protocol/api/sessionShare.ts";
import { loadSessionShare } from "#src/chat/runtime/sessionShares.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { ApiError, apiService } from "#src/services/api.ts";

const PAGE_SIZE = 50;
const ENDED: SharedResourcesPage = { items: [], next_cursor: null, revoked: true };

interface TaskToRead {
  sessionId: string;
  shareId: string;
  search: string;
}

/** What a shared task has made and used, page by page. It is read anew whenever its conversation has gone on. */
export function useSharedWorkbenchResources({ sessionId, shareId, search }: TaskToRead) {
  const words = search.trim();
  const scope = ["shared-workbench", sessionId, shareId];
  const client = useQueryClient();
  const query = useInfiniteQuery({
    queryKey: [...scope, words],
    queryFn: async ({ pageParam: cursor }) => {
      try {
        return await apiService.call(SHARED_TASK.RESOURCES(sessionId), {
          query: {
            share_id: shareId,
            limit: PAGE_SIZE,
            ...(cursor && { cursor }),
            ...(words && { q: words }),
          },
        });
      } catch (error) {
        if (!(error instanceof ApiError) || (error.status !== 403 && error.status !== 404)) throw error;
        // the share itself says whether it has ended
        void loadSessionShare(shareId);
        return ENDED;
      }
    },
    initialPageParam: "",
    getNextPageParam: ({ next_cursor: next }) => next || undefined,
    retry: false,
  });
  const newest = useChatStore((state) => state.messagesBySessionId[sessionId]?.at(-1)?.id);
  useEffect(() => {
    void client.invalidateQueries({ queryKey: ["shared-workbench", sessionId, shareId] });
  }, [client, sessionId, shareId, newest]);
  const pages = query.data?.pages ?? [];
  const isRevoked = pages.some(({ revoked }) => revoked);
  return { ...query, isRevoked, items: isRevoked ? [] : oneOfEach(pages.flatMap(({ items }) => items)) };
}

/**
 * Each material once. While somebody pages on, the same one may come again: the last word counts, at its first place.
 */
const oneOfEach = (items: readonly SharedResource[]): SharedResource[] => [
  ...new Map(items.map((item) => [item.id, item])).values(),
];
