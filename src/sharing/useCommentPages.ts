import { type InfiniteData, type QueryKey, useInfiniteQuery, useQueryClient } from "@tanstack/react-query";
import type { CommentPage, CommentQuery } from "#protocol/api/comment.ts";

const PAGE = 30;

interface CommentList {
  queryKey: QueryKey;
  read: (query: CommentQuery) => Promise<CommentPage>;
  /** A comment that is read with all that came after it. */
  anchor?: string | undefined;
}

/** The latest comments, and earlier ones page by page. What was loaded of them stays when new ones come. */
export function useCommentPages({ queryKey, read, anchor }: CommentList) {
  const client = useQueryClient();
  const { data, ...pages } = useInfiniteQuery({
    queryKey,
    queryFn: ({ pageParam: before }) => {
      if (before) return read({ limit: PAGE, before });
      // by its length, a page that is read anew would end later
      const first = client.getQueryData<InfiniteData<CommentPage>>(queryKey)?.pages[0]?.comments[0];
      if (first) return read({ limit: 0, anchor: first.id });
      return read({ limit: PAGE, ...(anchor && { anchor }) });
    },
    initialPageParam: null as string | null,
    getNextPageParam: ({ next_before }) => next_before,
  });
  return {
    comments: data?.pages.toReversed().flatMap(({ comments }) => comments) ?? [],
    isLoading: pages.isPending,
    error: pages.error,
    onRetry: () => void pages.refetch(),
    onLoadEarlier: pages.hasNextPage ? () => void pages.fetchNextPage() : undefined,
    isLoadingEarlier: pages.isFetchingNextPage,
  };
}
