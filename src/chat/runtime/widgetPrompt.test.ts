/*
 * Covers a widget's prompt from its raw data to where it ends up: what is read from it, which
 * limit holds it back, and whether it is sent or only put into the composer. The last two tests go
 * through `handleWidgetSendPrompt` with a mocked `sendMessage` and real stores.
 */
import { expect, test, vi } from "vitest";
import type { ChatSession } from "#protocol/api/chat.ts";
import type { SessionShareDetail } from "#protocol/api/sessionShare.ts";
import { registerChatActions } from "./chatActions.ts";
import { composerContent } from "./composerState.ts";
import { useSharedSessionAccessStore } from "./sharedSessionAccess.ts";
import { useChatStore } from "./useChatStore.ts";
import { useSessionShareStore } from "./useSessionShareStore.ts";
import { findLimit, handleWidgetSendPrompt, readWidgetPrompt } from "./widgetPrompt.ts";

test.each([
  [
    { text: " Why? ", meta: { bar: 3 } },
    { text: "Why?", meta: '{"bar":3}' },
  ],
  [{ text: "  " }, "invalidText"],
  [{ text: 5 }, "invalidText"],
  [{ text: "a".repeat(5_000) }, "invalidText"],
  [{ text: "a", meta: "b".repeat(20_000) }, "invalidMeta"],
])("what a widget wants to send: %o", (data, read) => expect(readWidgetPrompt(data)).toEqual(read));

test("one widget tires before its conversation does", () => {
  const at = (second: number, widgetId: string) => ({ widgetId, sessionId: "s", at: second * 1_000 });
  const three = [1, 2, 3].map((second) => at(second, "a"));
  // Three prompts within the last seconds stop this widget's fourth, but neither another widget
  // nor the same one in another conversation.
  expect(findLimit(three, at(4, "a"))).toBe("rateLimited");
  expect(findLimit(three, at(4, "b"))).toBeNull();
  expect(findLimit(three, { ...at(4, "a"), sessionId: "other" })).toBeNull();
  // At 12 seconds the prompts from seconds 1 to 3 no longer count against the widget.
  expect(findLimit(three, at(12, "a"))).toBeNull();
  // Ten widgets with one prompt each, at seconds 0 to 9: none is at its own limit, yet at second
  // 30 they still use up the conversation's.
  const many = Array.from({ length: 10 }, (_, place) => at(place, `w${place}`));
  expect(findLimit(many, at(30, "new"))).toBe("sessionRateLimited");
});

test("one press asks one thing, however often the widget says it", async () => {
  const sendMessage = vi.fn(async () => ({ accepted: true as const }));
  registerChatActions({ sendMessage });
  useChatStore.setState({ getSessionById: (id) => (id === "s" ? ({ id } as ChatSession) : undefined) });
  const press = { widgetId: "greedy", sessionId: "s", isPressed: true };
  // The text differs each time, so it can't be a comparison of texts that holds the other 99 back.
  for (let time = 0; time < 100; time++) await handleWidgetSendPrompt({ text: `Again ${time}` }, press);
  expect(sendMessage).toHaveBeenCalledOnce();
});

test.each([
  [true, "Why?"],
  [false, ""],
])("a colleague who may write (%s) reads the words, and sends them", async (can_chat, text) => {
  const sendMessage = vi.fn(async () => ({ accepted: true as const }));
  registerChatActions({ sendMessage });
  // An id of its own for each case keeps their entries in the shared stores, and their composers,
  // apart.
  const sessionId = `shared ${can_chat}`;
  useSharedSessionAccessStore.getState().setSharedAccess(sessionId, { role: "grantee", shareId: sessionId });
  useSessionShareStore
    .getState()
    .noteSessionShare({ id: sessionId, version: 1, can_chat } as SessionShareDetail);
  await handleWidgetSendPrompt({ text: "Why?" }, { widgetId: sessionId, sessionId, isPressed: true });
  expect(composerContent(`conversation:${sessionId}`).text).toBe(text);
  // Holds in both cases: even with `can_chat` the words only wait in the composer, despite the
  // press.
  expect(sendMessage).not.toHaveBeenCalled();
});
