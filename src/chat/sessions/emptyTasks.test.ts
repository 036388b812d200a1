import { afterEach, expect, test, vi } from "vitest";
import type { ChatSession, RunState } from "#protocol/api/chat.ts";
import { changeComposer, composerContent } from "#src/chat/runtime/composerState.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { apiService } from "#src/services/api.ts";
import { runAllResetActions } from "#src/services/resets.ts";
import { conversationScopeKey, draftScopeKey } from "#src/shell/conversationScopes.ts";
import { followEmptyTasks } from "./emptyTasks.ts";

const EMPTY = {
  id: "s",
  space_id: "w",
  organization_id: "o",
  status: "active",
  title_is_default: true,
  is_pinned: false,
  message_count: 0,
  created_at: "2027-01-01T00:00:00Z",
} as ChatSession;
const look = (currentSessionId: string | null) => useChatStore.setState({ currentSessionId });
const listed = () => useChatStore.getState().sessionsBySpaceId.w?.map(({ id }) => id);

followEmptyTasks();
afterEach(() => runAllResetActions("logout"));

test.each([
  ["without a message", {}],
  ["whose first message was taken back", { run_state: { status: "cancelled" } as RunState }],
])("a task %s goes when its person does, and their words wait in the new task", async (_what, facts) => {
  vi.spyOn(apiService, "call").mockResolvedValue({ ...EMPTY, ...facts, rewinds: [] });
  useChatStore.getState().upsertSessionInSpace("w", { ...EMPTY, ...facts });
  look("s");
  changeComposer(conversationScopeKey("s"), { text: "Half a thought" });
  look(null);
  await vi.waitFor(() => expect(listed()).toEqual([]));
  expect(composerContent(draftScopeKey("w")).text).toBe("Half a thought");
});

test.each([
  ["that another device has written in", { message_count: 1 }],
  ["in which somebody went back to the beginning", { rewinds: [{ id: "r" }] }],
  ["that has a name", { title: "Later", title_is_default: false }],
])("a task %s stays", async (_what, news) => {
  const call = vi.spyOn(apiService, "call").mockResolvedValue({ ...EMPTY, rewinds: [], ...news });
  useChatStore.getState().upsertSessionInSpace("w", EMPTY);
  look("s");
  look(null);
  await vi.waitFor(() => expect(call).toHaveBeenCalled());
  await new Promise((resolve) => setTimeout(resolve));
  expect(call).toHaveBeenCalledTimes(2);
  expect(listed()).toEqual(["s"]);
});
