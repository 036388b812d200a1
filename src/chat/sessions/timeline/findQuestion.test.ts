/*
 * Tests that the question of a run is found although only the run's later steps are loaded, and
 * that making a new title uses that question's words. The server is replaced by two pages of one
 * run.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { ChatMessage } from "#src/chat/runtime/types.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { apiService } from "#src/services/api.ts";
import { runAllResetActions } from "#src/services/resets.ts";
import { regenerateTitle } from "../sessionActions.ts";
import { findQuestion } from "./findQuestion.ts";

afterEach(() => runAllResetActions("logout"));

const created_at = "2027-01-01T00:00:00Z";
const step = (id: string): ChatMessage => ({ id, role: "assistant", agent_run_id: "r", created_at });
const question: ChatMessage = { id: "q", role: "user", content: "Count", agent_run_id: "r", created_at };

test("a question that stands above all that is loaded is found, and names its conversation", async () => {
  // All four messages share run "r", but the question is on the older page only.
  const older = { messages: [question, step("1")], has_more: false, total: 4 };
  const newest = { messages: [step("2"), step("3")], has_more: true, total: 4 };
  // A request that mentions "before" gets the older page, any other the newest.
  const call = vi
    .spyOn(apiService, "call")
    .mockImplementation(async (_endpoint, request) =>
      JSON.stringify(request).includes("before") ? older : newest,
    );
  useChatStore.getState().applyLoadedMessages("s", newest.messages, true);
  expect(await findQuestion("s", "3")).toMatchObject({ id: "q" });

  // "Count" can't come from the newest page, whose steps have no content.
  await regenerateTitle("s");
  expect(call.mock.lastCall![1]).toMatchObject({ body: { user_message: "Count" } });
});
