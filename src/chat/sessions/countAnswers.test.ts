import { expect, test } from "vitest";
import type { ChatMessage } from "#src/chat/runtime/types.ts";
import { countAnswers } from "./useSessionActivityIndicator.ts";

test("an agent's whole turn counts as one answer, once its end is newer than the last look", () => {
  const roles = ["user", "assistant", "assistant", "user", "assistant", "assistant"] as const;
  const messages = roles.map((role, place): ChatMessage => ({
    id: String(place),
    role,
    created_at: new Date(place * 1000).toISOString(),
  }));
  expect([0, 2000, 4000, 5000].map((since) => countAnswers(messages, since))).toEqual([2, 1, 1, 0]);
  // the person had it go on after a failure
  messages[3]!.metadata = { triggered_by: "continuation" };
  expect(countAnswers(messages, 0)).toBe(1);
});
