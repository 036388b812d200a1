import { QueryObserver } from "@tanstack/react-query";
import { expect, test, vi } from "vitest";
import { queryClient } from "./queryClient.ts";
import { runResetActions } from "./resets.ts";

test("what a screen could not load comes once the connection is back; the rest isn't asked for again", async () => {
  const [lost, loaded] = [vi.fn().mockRejectedValueOnce(new Error("offline")), vi.fn()];
  const endings = Object.entries({ lost, loaded }).map(([name, queryFn]) =>
    new QueryObserver(queryClient, {
      queryKey: [name],
      queryFn: () => queryFn() ?? "data",
      retry: false,
    }).subscribe(() => {}),
  );
  await vi.waitFor(() => expect(queryClient.getQueryState(["lost"])?.status).toBe("error"));
  expect(await runResetActions("reconnected", "o")).toEqual([]);
  expect(queryClient.getQueryData(["lost"])).toBe("data");
  expect(loaded).toHaveBeenCalledOnce();
  for (const end of endings) end();
});
