/*
 * Drives the waiting notices and the run-end notices through the real stores and reads the outcome
 * from the notification store. The first test changes which session is in view and which approvals
 * are open, and expects the list of notices to follow at once. The second feeds run states in and
 * moves fake time past the delay that `tellRunEnd` keeps before it speaks.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ApprovalRequest } from "#protocol/agent/interactions.ts";
import type { ChatSession, RunState } from "#protocol/api/chat.ts";
import { useNotificationStore } from "#src/notifications/useNotificationStore.ts";
import { overrideRun } from "#src/chat/runtime/runState.ts";
import { applySessionRunStateEvent } from "#src/chat/runtime/serverRunState.ts";
import { handleApprovalResolved, handleApprovalRequested } from "#src/chat/runtime/sessionQuestions.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { runAllResetActions } from "#src/services/resets.ts";
import { useMainNavStore } from "#src/shell/navigation.ts";
import { markSessionRead } from "./markSessionRead.ts";
import { followWaiting, tellRunEnd } from "./runNotices.ts";

/**
 * Ids of the sessions that have a notice at this moment, so a withdrawn notice shows as a missing
 * id.
 */
const told = () => useNotificationStore.getState().notifications.map(({ target }) => target.id);
const look = (currentSessionId: string | null) => useChatStore.setState({ currentSessionId });

beforeEach(() => {
  vi.useFakeTimers();
  // With focus fixed to true, whether a session counts as watched depends only on which one is in
  // view.
  vi.spyOn(document, "hasFocus").mockReturnValue(true);
});
afterEach(async () => {
  vi.useRealTimers();
  await runAllResetActions("logout");
});

test("the bell names whoever waits out of sight, for as long as they do", () => {
  const request = (batch_id: string) => ({ batch_id, action_requests: [] }) as unknown as ApprovalRequest;
  const sessions = ["a", "b"].map((id) => ({ id, title: id }));
  useChatStore.setState({ sessionsBySpaceId: { w: sessions as ChatSession[] } });
  followWaiting();
  look("a");
  handleApprovalRequested("a", request("first"));
  handleApprovalRequested("b", request("other"));
  expect(told()).toEqual(["b"]);
  look("b");
  expect(told()).toEqual(["a"]);
  // Away from the agent tab no session is in view, so "b" gets a notice too although it is still
  // the current one; back on the tab it loses it again.
  for (const isThere of [false, true]) {
    useMainNavStore.getState().setCurrentTab(isThere ? "agent" : "drive");
    expect(told().toSorted()).toEqual(isThere ? ["a"] : ["a", "b"]);
  }
  look(null);
  expect(told().toSorted()).toEqual(["a", "b"]);
  // "a" waits for the batch "first", so an answer to another batch leaves its notice standing,
  // while "b" is answered with its own batch and drops out.
  handleApprovalResolved("a", "an earlier one");
  handleApprovalResolved("b", "other");
  expect(told()).toEqual(["a"]);
});

test("an end is told once, and only until it was seen or proves wrong", async () => {
  const run = { run_id: "r", sequence: 1, revision: 1, queue_depth: 0, state_changed_at: "2027-01-01" };
  // The run state has to be applied first, because `tellRunEnd` compares its run id with the
  // stored one after the delay. Its promise isn't awaited here: it only settles once the fake
  // clock moves on.
  const hear = async (sessionId: string, status: RunState["status"], revision = 1) => {
    applySessionRunStateEvent(sessionId, { ...run, status, revision });
    void tellRunEnd(sessionId, { ...run, status, revision });
    await vi.advanceTimersByTimeAsync(3_000);
  };
  // A completed run is told only while its session has an unread reply.
  const sessions = ["done", "slept", "here"].map((id) => ({ id, title: id, has_unread_reply: true }));
  useChatStore.setState({ sessionsBySpaceId: { w: sessions as ChatSession[] } });

  await hear("done", "completed");
  // Same run and same status give the same key, "r completed", so the second call returns early.
  await hear("done", "completed");
  expect(told()).toEqual(["done"]);
  await markSessionRead("done");
  expect(told()).toEqual([]);

  await hear("slept", "interrupted");
  expect(told()).toEqual(["slept"]);
  // An active run withdraws the notice and forgets the end that was looked at.
  await hear("slept", "running", 2);
  expect(told()).toEqual([]);

  // The local runtime is busy with this run, which outweighs the interruption that the server
  // reports.
  overrideRun("here", { runId: "r", busy: true, queuedRunIds: [] });
  await hear("here", "interrupted");
  expect(told()).toEqual([]);
});
