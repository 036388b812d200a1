/*
 * Reads an organisation's tree page by page through React Query and, apart from that, keeps which
 * of its nodes are open. The pages never go stale by age; they are read again on mounting, through
 * `useServerChanges` or when the caller asks.
 */
import { useInfiniteQuery } from "@tanstack/react-query";
import { useState } from "react";
import { ORGANIZATION } from "#protocol/api/organization.ts";
import { strings } from "#src/bridge/values.ts";
import { apiService } from "#src/services/api.ts";
import { keepInWindow, readFromWindow } from "#src/services/windowMemory.ts";
import { useServerChanges } from "../serverChanges.ts";

/** The person's documents and tables, each with those below it. */
export function useKnowledgeTree(organizationId: string, isHeld: boolean) {
  const { data, error, refetch, hasNextPage, fetchNextPage } = useInfiniteQuery({
    queryKey: ["knowledge-tree", organizationId],
    queryFn: ({ pageParam: offset }) =>
      apiService.call(ORGANIZATION.KNOWLEDGE_TREE(organizationId), { query: { owned_only: true, offset } }),
    initialPageParam: 0,
    getNextPageParam(last, pages) {
      // The next offset is the number of roots read so far: two pages of 50 with a total of 120
      // give 100. An empty page ends the reading even below the total, or the same offset would be
      // asked for again and again.
      const read = pages.reduce((count, { roots }) => count + roots.length, 0);
      return last.roots.length > 0 && read < last.total ? read : undefined;
    },
    staleTime: Infinity,
    // nobody heard of changes while the tree wasn't there
    refetchOnMount: "always",
  });
  useServerChanges(() => void refetch(), isHeld);
  return {
    roots: data?.pages.flatMap(({ roots }) => roots),
    error,
    readAgain: () => void refetch(),
    readMore: hasNextPage ? () => void fetchNextPage() : undefined,
  };
}

/** Which nodes are open, over a reload of the window. */
export function useExpanded(organizationId: string) {
  const name = `knowledge-tree:${organizationId}`;
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(() => new Set(strings(readFromWindow(name))));
  const expand = (id: string, isOpen: boolean) => {
    // A new set each time: React takes the same object for no change.
    const next = new Set(expanded);
    if (isOpen) next.add(id);
    else next.delete(id);
    setExpanded(next);
    keepInWindow(name, [...next]);
  };
  return [expanded, expand] as const;
}
