import { afterEach, expect, test, vi } from "vitest";
import type { StoredMessage } from "#protocol/agent/messages.ts";
import { CHAT, type ChatSession, type MessagePage } from "#protocol/api/chat.ts";
import { setSessionMessageSource } from "#src/chat/runtime/sessionMessages.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { apiService } from "#src/services/api.ts";
import { runAllResetActions } from "#src/services/resets.ts";
import { fetchLatestMessages, openSessionMessages } from "./messageLoading.ts";

afterEach(() => runAllResetActions("logout"));

test("a conversation that nobody has named gets its name when it is opened", async () => {
  const at = "2027-01-01T00:00:00Z";
  const question: StoredMessage = { id: "m", role: "user", content: "Sort my receipts", created_at: at };
  const page: Partial<MessagePage> = { messages: [question], has_more: false };
  const call = vi.spyOn(apiService, "call").mockResolvedValue(page as never);
  setSessionMessageSource(fetchLatestMessages);
  for (const [id, title_is_default] of [
    ["named", false],
    ["unnamed", true],
  ] as const) {
    const session = { id, space_id: "w", status: "active", title_is_default, created_at: at } as ChatSession;
    useChatStore.getState().upsertSessionInSpace("w", session);
    await openSessionMessages(id);
  }
  const asked = call.mock.calls.filter(([, options]) => JSON.stringify(options)?.includes("receipts"));
  expect(asked).toEqual([
    [CHAT.GENERATE_TITLE("unnamed"), { body: { user_message: "Sort my receipts", force: false } }],
  ]);
});
