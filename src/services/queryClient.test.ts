/*
 * Observes three queries on the shared client and fires "reconnected", to see which of them are
 * fetched again.
 */
import { QueryObserver } from "@tanstack/react-query";
import { expect, test, vi } from "vitest";
import { queryClient } from "./queryClient.ts";
import { runResetActions } from "./resets.ts";

test("once the connection is back a screen shows what it could not load, and what changed without a word", async () => {
  const lost = vi.fn().mockRejectedValueOnce(new Error("offline"));
  const [loaded, lasting] = [vi.fn(), vi.fn()];
  const endings = Object.entries({ lost, loaded, lasting }).map(([name, queryFn]) =>
    new QueryObserver(queryClient, {
      queryKey: [name],
      // A bare mock returns undefined, which a query may not have as data; the first rejected
      // promise of "lost" passes through.
      queryFn: () => queryFn() ?? "data",
      retry: false,
      ...(queryFn === lasting && { staleTime: Infinity }),
    }).subscribe(() => {}),
  );
  await vi.waitFor(() => expect(queryClient.getQueryState(["lost"])?.status).toBe("error"));
  expect(await runResetActions("reconnected", "o")).toEqual([]);
  expect(queryClient.getQueryData(["lost"])).toBe("data");
  expect(loaded).toHaveBeenCalledTimes(2);
  // Its infinite stale time exempts a loaded query from the invalidation.
  expect(lasting).toHaveBeenCalledOnce();
  for (const end of endings) end();
});
