/*
 * Checks that a read position which could not be delivered is sent again, unchanged, after a
 * reconnect.
 */
import { expect, test, vi } from "vitest";
import { CHAT, type ChatSession } from "#protocol/api/chat.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { apiService } from "#src/services/api.ts";
import { runResetActions } from "#src/services/resets.ts";
import { markSessionRead } from "./markSessionRead.ts";

test("an answer that was read while the server was away is no news once it is back", async () => {
  const read_state = {
    last_read_run_sequence: 0,
    last_read_terminal_revision: 0,
    read_at: null,
    latest_completed_run_id: "r",
    latest_completed_run_sequence: 1,
    latest_completed_terminal_revision: 2,
  };
  const session = { id: "s", has_unread_reply: true, read_state } as ChatSession;
  useChatStore.getState().upsertSessionInSpace("w", session);
  // Only the first call fails, which puts run 1 among the unreported positions.
  const call = vi.spyOn(apiService, "call").mockRejectedValueOnce(new Error("away"));
  await markSessionRead("s");
  // the agent has answered again meanwhile, and nobody has seen that
  const next = { ...read_state, latest_completed_run_sequence: 2 };
  // The store now ends at run 2. A repeat that worked out the position anew would send 2 and mark
  // an unseen answer as read.
  useChatStore.getState().updateSessionInCaches("s", { read_state: next });
  call.mockResolvedValue({ has_unread_reply: true, sessions: [] } as never);
  await runResetActions("reconnected", "o");
  const body = { run_sequence: 1, terminal_revision: 2 };
  // Other reconnect actions may use the same spy, so only calls to this session's read endpoint
  // count.
  const told = call.mock.calls.filter(([endpoint]) => endpoint === CHAT.READ("s"));
  expect(told.map(([, options]) => options)).toEqual([
    { method: "PUT", body },
    { method: "PUT", body },
  ]);
});
