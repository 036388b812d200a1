/*
 * Checks that comments already loaded stay listed when a new one arrives and the query is read
 * again. A fake server pages through a plain array, and the hook runs against it with a real
 * QueryClient.
 */
import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { act, renderHook, waitFor } from "@testing-library/react";
import { expect, test } from "vitest";
import type { CommentPage, CommentQuery, CommentRecord } from "#protocol/api/comment.ts";
import { useCommentPages } from "./useCommentPages.ts";

test("a new comment pushes none of the earlier ones out of the list", async () => {
  // The ids run from "10" to "99". The array is changed later, and read sees that because it looks
  // at the array on each call.
  const ids = Array.from({ length: 90 }, (_, at) => String(at + 10));
  // An anchor reads through to the newest comment, while before stops just ahead of its id.
  // Without either, limit 30 gives positions 60 to 89 and next_before "70"; asking before "70"
  // then gives positions 30 to 59.
  const read = async ({ limit = 50, anchor, before }: CommentQuery): Promise<CommentPage> => {
    const end = ids.indexOf(anchor ?? before ?? "");
    const start = Math.max(0, (end < 0 ? ids.length : end) - limit);
    const comments = ids
      .slice(start, anchor || end < 0 ? undefined : end)
      .map((id) => ({ id }) as CommentRecord);
    return { comments, next_before: start > 0 ? ids[start]! : null };
  };
  const client = new QueryClient();
  const { result } = renderHook(() => useCommentPages({ queryKey: ["c"], read }), {
    wrapper: ({ children }) => <QueryClientProvider client={client}>{children}</QueryClientProvider>,
  });
  const shown = () => result.current.comments.map(({ id }) => id);
  await waitFor(() => expect(shown()).toEqual(ids.slice(60)));
  act(() => result.current.onLoadEarlier!());
  await waitFor(() => expect(shown()).toEqual(ids.slice(30)));
  ids.push("new");
  await act(() => client.invalidateQueries());
  await waitFor(() => expect(shown()).toEqual(ids.slice(30)));
  act(() => result.current.onLoadEarlier!());
  await waitFor(() => expect(shown()).toEqual(ids));
});
