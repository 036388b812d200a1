/*
 * Checks that a title request which got no answer is sent again on reconnecting, and only until
 * the server has answered.
 */
import { afterEach, expect, test, vi } from "vitest";
import { type ApiError, apiService } from "#src/services/api.ts";
import { runAllResetActions, runResetActions } from "#src/services/resets.ts";
import { triggerTitleGeneration } from "./titles.ts";

afterEach(() => runAllResetActions("logout"));

test("a conversation is named also when the server was away at its first message", async () => {
  const call = vi.spyOn(apiService, "call");
  // Status 0 means no answer came; with any other status the wish would be forgotten and nothing
  // sent again.
  const away = Object.assign(new Error("no answer"), { status: 0 }) as ApiError;
  call.mockRejectedValueOnce(away).mockResolvedValue({ accepted: false } as never);
  triggerTitleGeneration({ sessionId: "s", userMessage: "Sort my receipts" });
  await vi.waitFor(() => expect(call).toHaveBeenCalledOnce());
  // The first round repeats the request and its refusal ends the wish; the second must add no
  // call, which leaves two in all.
  for (let times = 0; times < 2; times++) await runResetActions("reconnected", "o");
  expect(call.mock.calls.map(([, options]) => options)).toEqual(
    Array(2).fill({ body: { user_message: "Sort my receipts" } }),
  );
});
