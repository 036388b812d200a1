/*
 * Checks the partial selection of latestSessions against a full sort.
 */
import { expect, test } from "vitest";
import type { ChatSession } from "#protocol/api/chat.ts";
import { inSessionOrder, latestSessions } from "./sessionOrder.ts";

test("the latest ones are those that the whole order begins with", () => {
  // Three ids share each time, so ties matter: 57, 37, 17 are newest, then 54, 34, 14.
  const sessions = Array.from({ length: 60 }, (_, at) => ({
    id: String(at),
    created_at: new Date(((at * 7) % 20) * 1_000).toISOString(),
  })) as ChatSession[];
  expect(latestSessions(sessions, 6)).toEqual(inSessionOrder(sessions).slice(0, 6));
  expect(latestSessions(sessions.slice(0, 2), 6)).toHaveLength(2);
});
