import { afterEach, expect, test, vi } from "vitest";
import type { ChatSession } from "#protocol/api/chat.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { apiService } from "#src/services/api.ts";
import { runAllResetActions, runResetActions } from "#src/services/resets.ts";
import { WorkspaceApiService } from "#src/spaces/workspaceApi.ts";
import { noteListChange } from "./lists/listChanges.ts";
import { applyTitle, loadSessions, refreshSession } from "./sessionLists.ts";

const session = (id: string) =>
  ({
    id,
    space_id: "w",
    organization_id: "o",
    status: "active",
    created_at: "2026-01-01T00:00:00Z",
  }) as ChatSession;
const ids = () =>
  useChatStore
    .getState()
    .sessionsBySpaceId.w?.map(({ id }) => id)
    .toSorted();

afterEach(() => runAllResetActions("logout"));

test("a list that the server wrote before something began here doesn't take that away", async () => {
  const pages = [[session("a")], [session("a"), session("new")]];
  const seen = new Array<unknown>();
  useChatStore.subscribe(() => seen.push(ids()));
  const call = vi.spyOn(apiService, "call").mockImplementation(async () => {
    const sessions = pages.shift()!;
    if (pages.length > 0) {
      noteListChange();
      useChatStore.getState().upsertSessionInSpace("w", session("new"));
    }
    return { sessions };
  });
  await loadSessions("w", "o");
  expect(call).toHaveBeenCalledTimes(2);
  expect(ids()).toEqual(["a", "new"]);
  expect(seen).not.toContainEqual(["a"]);
});

test("after an interruption the lists are read again", async () => {
  const call = vi.spyOn(apiService, "call").mockResolvedValue({ sessions: [session("a")] });
  await loadSessions("w", "o");
  vi.spyOn(WorkspaceApiService, "listSpaces").mockResolvedValue([]);
  call.mockResolvedValue({ sessions: [session("a"), session("elsewhere")] });
  await runResetActions("reconnected", "o");
  expect(ids()).toEqual(["a", "elsewhere"]);
});

test("a new name stays when an older answer comes behind it", async () => {
  const call = vi.spyOn(apiService, "call").mockResolvedValue({ sessions: [session("a")] });
  await loadSessions("w", "o");
  const older = Promise.withResolvers<ChatSession>();
  call.mockReturnValueOnce(older.promise).mockResolvedValue({ ...session("a"), title: "A story" });
  const reading = refreshSession("a");
  const named = applyTitle("a", "A story", false);
  older.resolve({ ...session("a"), title: "New task" });
  await Promise.all([reading, named]);
  expect(useChatStore.getState().getSessionById("a")?.title).toBe("A story");
});
