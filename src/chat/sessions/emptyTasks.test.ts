import { afterEach, expect, test, vi } from "vitest";
import type { ChatSession } from "#protocol/api/chat.ts";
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

test("a task without a message goes when its person does, and their words wait in the new task", async () => {
  vi.spyOn(apiService, "call").mockResolvedValue(EMPTY);
  useChatStore.getState().upsertSessionInSpace("w", EMPTY);
  look("s");
  changeComposer(conversationScopeKey("s"), { text: "Half a thought" });
  look(null);
  await vi.waitFor(() => expect(listed()).toEqual([]));
  expect(composerContent(draftScopeKey("w")).text).toBe("Half a thought");
});

test.each([
  ["that another device has written in", { message_count: 1 }],
  ["that has a name", { title: "Later", title_is_default: false }],
])("a task %s stays", async (_what, news) => {
  const call = vi.spyOn(apiService, "call").mockResolvedValue({ ...EMPTY, ...news });
  useChatStore.getState().upsertSessionInSpace("w", EMPTY);
  look("s");
  look(null);
  await vi.waitFor(() => expect(call).toHaveBeenCalled());
  await new Promise((resolve) => setTimeout(resolve));
  expect(call).toHaveBeenCalledOnce();
  expect(listed()).toEqual(["s"]);
});
