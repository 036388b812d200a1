/*
 * Loads a conversation's files or documents page by page, lays the window's live messages over
 * them and groups the result. New and recalled messages therefore show without another request.
 */
import { useInfiniteQuery } from "@tanstack/react-query";
import { useMemo } from "react";
import { IM } from "#protocol/api/im.ts";
import { apiService } from "#src/services/api.ts";
import { useOfConversation } from "../useConversations.ts";
import { useIMStore } from "../useIMStore.ts";
import { type AssetKind, groupHistoryEntries, type HistoryEntry, withLive } from "./kinds.ts";

export interface ConversationAssets {
  entries: readonly HistoryEntry[];
  isLoading: boolean;
  hasMore: boolean;
  loadMore: () => Promise<unknown>;
  /** The last page didn't come. */
  error: Error | null;
}

/** What was given in a conversation, page by page, also from before the messages that the window holds. */
export function useConversationAssets(conversationId: string, kind: AssetKind): ConversationAssets {
  // all of it goes when the person clears the conversation
  const isCleared = useOfConversation(conversationId, ({ last_message_reference: last }) => last === null);
  // `isCleared` is part of the key, so clearing the conversation starts a new query instead of
  // showing the old pages.
  const { data, isFetching, hasNextPage, fetchNextPage, refetch, error } = useInfiniteQuery({
    queryKey: ["im-assets", conversationId, kind, isCleared],
    queryFn: ({ pageParam: before }) =>
      apiService.call(IM.MESSAGES(conversationId), { query: { filter: kind, ...(before && { before }) } }),
    initialPageParam: 0,
    // The next page ends before this page's first message, which must therefore be its oldest. An
    // empty page gives no id and ends the paging, whatever `has_more` says.
    getNextPageParam: ({ messages, has_more }) => (has_more && messages[0]?.id) || undefined,
    gcTime: 0,
    retry: false,
  });
  const live = useIMStore((state) => state.messages[conversationId]);
  const entries = useMemo(() => {
    const loaded = data?.pages.flatMap(({ messages }) => messages) ?? [];
    return groupHistoryEntries(withLive(loaded, live ?? [], kind), kind);
  }, [data, live, kind]);
  return {
    entries,
    isLoading: isFetching,
    hasMore: hasNextPage || (!data && error !== null),
    // After a failed first page there is none to continue from, so that one is fetched again.
    loadMore: () => (data ? fetchNextPage() : refetch()),
    error,
  };
}
