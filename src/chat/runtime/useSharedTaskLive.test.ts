/*
 * Checks which of two projections of one run `newerOf` takes, the one read or the one heard, by
 * when their run state changed.
 */
import { expect, test } from "vitest";
import { applySharedTaskLiveEvent, EMPTY_SHARED_TASK } from "#protocol/agent/sharedTask.ts";
import { newerOf } from "./useSharedTaskLive.ts";

test("an answer from before the end of a run doesn't let the card say that the agent works", () => {
  // The index serves as the minute, so the three states follow each other at 0, 1 and 2 minutes.
  const [begun, ended, next] = ["running", "completed", "running"].map((status, minute) => {
    const state_changed_at = new Date(minute * 60_000).toISOString();
    const payload = { run_state: { run_id: "r", status, state_changed_at } };
    return applySharedTaskLiveEvent(EMPTY_SHARED_TASK, { type: "chat.session.run_state.updated", payload });
  });
  expect(newerOf(begun!, ended!)).toBe(ended);
  expect(newerOf(next!, ended!)).toBe(next);
  expect(newerOf(ended!, null)).toBe(ended);
  // A read without a live state wins over whatever was heard before.
  expect(newerOf(null, ended!)).toBe(null);
});
