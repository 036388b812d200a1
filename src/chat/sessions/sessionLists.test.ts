import { expect, test, vi } from "vitest";
import type { ChatSession } from "#protocol/api/chat.ts";
import { isSessionBusy } from "#src/chat/runtime/runState.ts";
import { useChatRuntimeStore } from "#src/chat/runtime/useChatRuntimeStore.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { apiService } from "#src/services/api.ts";
import { loadAllSessions } from "./sessionLists.ts";

test("the lists of all workspaces arrive in one change", async () => {
  const sessions = Array.from({ length: 60 }, (_, place) => ({
    id: `s${place}`,
    space_id: `w${place % 20}`,
    status: "active",
    created_at: "2027-01-01T00:00:00Z",
    run_state: {
      run_id: "r",
      status: "running",
      sequence: 1,
      revision: 1,
      queue_depth: 0,
      state_changed_at: "now",
    },
  }));
  vi.spyOn(apiService, "call").mockResolvedValue({ sessions: sessions as ChatSession[] });
  const changes = { lists: 0, runs: 0 };
  useChatStore.subscribe(() => changes.lists++);
  useChatRuntimeStore.subscribe(() => changes.runs++);
  await loadAllSessions("o");
  expect(changes).toEqual({ lists: 1, runs: 1 });
  expect(useChatStore.getState().sessionsBySpaceId["w19"]).toHaveLength(3);
  expect(isSessionBusy("s59")).toBe(true);
});
