/*
 * Checks how the channel store deals with answers of different shapes, failed ones and late ones,
 * with the API call replaced by a spy.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { ApiError, apiService } from "#src/services/api.ts";
import { useChannelStore } from "./useChannelStore.ts";

const store = useChannelStore.getState;
// The store is one object for the whole file, so accounts would leak from test to test.
beforeEach(() => store().clearAll());

test("lists are taken as servers answer them, and stay when the next answer fails", async () => {
  const call = vi.spyOn(apiService, "call");
  for (const [answer, count] of [
    [{ items: [{ id: "a" }] }, 1],
    [[{ id: "a" }, { id: "b" }], 2],
    [null, 0],
    [[{ id: "c" }], 1],
  ] as const) {
    call.mockResolvedValueOnce(answer as never);
    await store().fetchAccounts("o");
    expect(store().accounts).toHaveLength(count);
  }
  // The last good answer was `c`, and that is what must survive the failure.
  call.mockRejectedValueOnce(new ApiError("No answer", 0));
  await store().fetchAccounts("o");
  expect(store()).toMatchObject({ accounts: [{ id: "c" }], error: "No answer", loading: false });
});

test("an answer that comes after the sign-out shows nobody's accounts", async () => {
  const late = Promise.withResolvers<never>();
  vi.spyOn(apiService, "call").mockReturnValueOnce(late.promise);
  const loading = store().fetchAccounts("o");
  // The request is still open here; its answer comes only after the clearing.
  store().clearAll();
  late.resolve([{ id: "a" }] as never);
  await loading;
  expect(store()).toMatchObject({ accounts: [], loading: false });
});
