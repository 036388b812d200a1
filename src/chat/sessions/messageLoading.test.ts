/*
 * Opens sessions against a faked server and a faked host. The tests cover the naming of an unnamed
 * session, the removal of messages that were taken back elsewhere, and paging back through the
 * host's copy while the server fails. Each sets fetchLatestMessages as the source first, since
 * opening a session reads the newest page through it.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { StoredMessage } from "#protocol/agent/messages.ts";
import type { AgentRunOperations } from "#protocol/agent/operations.ts";
import { CHAT, type ChatSession, type MessagePage } from "#protocol/api/chat.ts";
import { setSessionMessageSource } from "#src/chat/runtime/sessionMessages.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { apiService } from "#src/services/api.ts";
import { runAllResetActions } from "#src/services/resets.ts";
import { fetchLatestMessages, loadMoreMessages, loadSessionMessages } from "./messageLoading.ts";

// Stores and the fake host outlive a test. Messages left over for "s" would make the next opening
// skip the host's copy.
afterEach(async () => {
  await runAllResetActions("logout");
  delete window.Norvane;
});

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
    await loadSessionMessages(id);
  }
  // The spy sees the page requests too, so the title request is picked out by the question's text.
  // "named" must not have caused one.
  const asked = call.mock.calls.filter(([, options]) => JSON.stringify(options)?.includes("receipts"));
  expect(asked).toEqual([[CHAT.GENERATE_TITLE("unnamed"), { body: { user_message: "Sort my receipts" } }]]);
});

test("what was taken back on another device isn't there when a conversation is opened, and what waits to be sent is", async () => {
  const at = "2027-01-01T00:00:00Z";
  const message = (id: string): StoredMessage => ({ id, role: "user", content: id, created_at: at });
  vi.spyOn(apiService, "call").mockResolvedValue({ messages: [], has_more: false } as never);
  setSessionMessageSource(fetchLatestMessages);
  // Opening first reads without isLevel and shows both messages. The server's page is empty, so
  // dropWithdrawn asks about both with isLevel set, and removes "taken back", which that answer
  // lacks.
  const readTranscript: AgentRunOperations["readTranscript"] = async ({ isLevel }) => ({
    exists: true,
    messages: isLevel ? [message("unsent")] : [message("taken back"), message("unsent")],
  });
  window.Norvane = { agentEngine: { readTranscript } };
  const session = { id: "s", organization_id: "o", space_id: "w", status: "active" } as ChatSession;
  useChatStore.getState().upsertSessionInSpace("w", session);
  await loadSessionMessages("s");
  expect(useChatStore.getState().messagesBySessionId.s).toMatchObject([{ id: "unsent" }]);
});

test("without a connection people read on in what this computer keeps", async () => {
  const kept = Array.from({ length: 120 }, (_, place): StoredMessage => {
    const created_at = new Date(Date.UTC(2027, 0, 1, 0, place)).toISOString();
    return { id: `m${place}`, role: "user", content: "", created_at };
  });
  vi.spyOn(console, "warn").mockReturnValue();
  // Each request fails, so older pages can only come from the fallback to the host's copy.
  vi.spyOn(apiService, "call").mockRejectedValue(new Error("No server here"));
  setSessionMessageSource(fetchLatestMessages);
  // Returns the newest messages up to the limit. Paging asks for as many as are shown plus one
  // page, so hasEarlier turns false once the limit reaches 120, and the loop below ends.
  const readTranscript: AgentRunOperations["readTranscript"] = async ({ limit = Infinity }) => ({
    exists: true,
    messages: kept.slice(-limit),
    hasEarlier: limit < kept.length,
  });
  window.Norvane = { agentEngine: { readTranscript } };
  const session = { id: "s", organization_id: "o", space_id: "w", status: "active" } as ChatSession;
  useChatStore.getState().upsertSessionInSpace("w", session);
  await loadSessionMessages("s");
  const shown = () => useChatStore.getState().messagesBySessionId.s!.map(({ id }) => id);
  while (useChatStore.getState().hasMoreBySessionId.s) {
    const before = shown().length;
    await loadMoreMessages("s");
    // A page that brought nothing new would otherwise keep this loop running forever.
    expect(shown().length).toBeGreaterThan(before);
  }
  expect(shown()).toEqual(kept.map(({ id }) => id));
});
