/*
 * Checks what happens to working agents before the user switches organisation or signs out: ask,
 * stop the runs, then leave. A small fake engine stands behind the guard, with a list of busy
 * sessions and an abort that shortens it. Time is faked, so waiting for runs to end costs nothing.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { endAgentsToSignOut, guardAgentContextSwitch, setLocalAgentRuns } from "./contextSwitchGuard.ts";

let busy: string[];
let isStoppable: boolean;
const confirm = vi.fn();
const action = vi.fn(async () => undefined);
/**
 * Answers true even when the session stays busy. The case in which a run does not stop thus shows
 * that the guard goes by the list, not by this answer.
 */
const stop = async (sessionId: string) => {
  if (isStoppable) busy = busy.filter((id) => id !== sessionId);
  return true;
};
const abort = vi.fn(stop);

beforeEach(() => {
  vi.useFakeTimers();
  vi.clearAllMocks();
  vi.stubGlobal("confirm", confirm.mockReturnValue(true));
  vi.spyOn(console, "warn").mockReturnValue();
  busy = ["s1", "s2"];
  isStoppable = true;
  // Clearing the mocks forgets their calls but not their implementations, so one set by an earlier
  // test has to be replaced.
  abort.mockImplementation(stop);
  setLocalAgentRuns({ listBusySessionIds: async () => busy, abort });
});
afterEach(() => vi.useRealTimers());

async function guard() {
  const answer = guardAgentContextSwitch("organization", action);
  // The answer is not awaited before this, as fake timers fire only when they are run.
  await vi.runAllTimersAsync();
  return answer;
}

test("leaves at once when no agent works, and two requests make one switch", async () => {
  busy = [];
  const answers = await Promise.all([guard(), guard()]);
  expect(answers).toEqual([true, true]);
  expect([confirm, action].map(({ mock }) => mock.calls.length)).toEqual([0, 1]);
});

test("stops every run before it leaves", async () => {
  expect(await guard()).toBe(true);
  expect(abort.mock.calls).toEqual([["s1"], ["s2"]]);
});

// A session listed twice needs two aborts. The one for s2 answers false, but the list is empty by
// then, so the switch goes ahead.
test("stops what waits behind a run too, and minds no run that has just ended by itself", async () => {
  busy = ["s1", "s1", "s2"];
  abort.mockImplementation(async (sessionId) => {
    busy = busy.slice(1);
    return sessionId !== "s2";
  });
  expect(await guard()).toBe(true);
  expect(abort.mock.calls).toEqual([["s1"], ["s1"], ["s2"]]);
});

test.each([
  ["declines", () => confirm.mockReturnValue(false)],
  ["a run does not stop", () => (isStoppable = false)],
  [
    "nobody can tell what runs",
    () => setLocalAgentRuns({ listBusySessionIds: () => Promise.reject(new Error("?")), abort }),
  ],
])("stays when the user or the engine says no: %s", async (_case, prepare) => {
  vi.spyOn(console, "error").mockReturnValue();
  prepare();
  expect(await guard()).toBe(false);
  expect(action).not.toHaveBeenCalled();
});

// Unlike a switch, signing out goes ahead when the busy sessions cannot be listed; only the
// person's refusal keeps the window signed in here.
test.each([
  ["no agent works", () => (busy = []), true, 0],
  ["the person agrees", () => undefined, true, 2],
  ["the person declines", () => confirm.mockReturnValue(false), false, 0],
  [
    "nobody can tell what runs",
    () => setLocalAgentRuns({ listBusySessionIds: () => Promise.reject(new Error("?")), abort }),
    true,
    0,
  ],
])("signs out when %s: agents end first", async (_case, prepare, mayLeave, stopped) => {
  prepare();
  const answer = endAgentsToSignOut();
  await vi.runAllTimersAsync();
  expect(await answer).toBe(mayLeave);
  expect(abort).toHaveBeenCalledTimes(stopped);
});
