import { afterEach, expect, test, vi } from "vitest";
import type { ChatSession } from "#protocol/api/chat.ts";
import { changeComposer, composerContent } from "#src/chat/runtime/composerState.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { notificationEmitter } from "#src/notifications/notificationEmitter.ts";
import { useNotificationStore } from "#src/notifications/useNotificationStore.ts";
import { getGateway } from "#src/realtime/gateway.ts";
import { apiService } from "#src/services/api.ts";
import { runAllResetActions } from "#src/services/resets.ts";
import { WORDS_SAVED_MS } from "./constants.ts";
import { followServer } from "./followServer.ts";

afterEach(async () => {
  vi.useRealTimers();
  await runAllResetActions("logout");
});

test("the bell no longer calls for an answer that was read on another device", async () => {
  const on = vi.spyOn(getGateway(), "on").mockReturnValue(() => undefined);
  followServer();
  const [, tell] = on.mock.calls.find(([type]) => type === "chat.session.changed")!;
  const session = { id: "s", space_id: "w", status: "active", has_unread_reply: false } as ChatSession;
  useChatStore.getState().upsertSessionInSpace("w", session);
  vi.spyOn(apiService, "call").mockResolvedValue(session);
  notificationEmitter.agentEnded({ title: "Done", body: "", sessionId: "s", organizationId: "o" });
  expect(useNotificationStore.getState().notifications).toHaveLength(1);
  tell({ session_id: "s", space_id: "w", action: "updated" } as never, {} as never);
  await vi.waitFor(() => expect(useNotificationStore.getState().notifications).toEqual([]));
});

test("the words in a conversation deleted elsewhere stay until the window that shows it has them", () => {
  vi.useFakeTimers();
  const on = vi.spyOn(getGateway(), "on").mockReturnValue(() => undefined);
  followServer();
  const [, tell] = on.mock.calls.find(([type]) => type === "chat.session.changed")!;
  changeComposer("conversation:s", { text: "Half a thought" });
  tell({ session_id: "s", space_id: "w", action: "deleted" } as never, {} as never);
  expect(composerContent("conversation:s").text).toBe("Half a thought");
  vi.advanceTimersByTime(WORDS_SAVED_MS);
  expect(composerContent("conversation:s").text).toBe("");
});
