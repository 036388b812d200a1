/*
 * Sets a session's believed run state, lets `requestRunStateReconcile` compare it with a faked
 * engine and a faked server, and checks whether the session is still busy and which end, if any,
 * was noted. The cases differ in whether the engine holds the session, whether it works, and which
 * run the server names.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { EngineState } from "#protocol/agent/operations.ts";
import type { RunState, RunStatus } from "#protocol/api/chat.ts";
import { apiService } from "#src/services/api.ts";
import { runAllResetActions } from "#src/services/resets.ts";
import { addStreamingSession, isSessionBusy } from "../runState.ts";
import { applySessionRunStateEvent } from "../serverRunState.ts";
import { setSessionMessageSource } from "../sessionMessages.ts";
import { useChatRuntimeStore } from "../useChatRuntimeStore.ts";
import { requestRunStateReconcile } from "./reconcileRun.ts";

const state = (run_id: string, status: RunStatus, sequence = 1): RunState => ({
  run_id,
  status,
  sequence,
  revision: 1,
  queue_depth: 0,
  state_changed_at: "2027-01-01",
});
const fetchMessages = vi.fn(async () => ({ newCount: 0, changed: false }));

beforeEach(() => setSessionMessageSource(fetchMessages));
// The stores outlive a test, so they are reset as on logout. Without `window.Norvane` a check
// returns at once.
afterEach(async () => {
  await runAllResetActions("logout");
  delete window.Norvane;
});

/**
 * The engine is idle unless a test says otherwise. Returns the phase that the run ended with,
 * undefined when it wasn't ended.
 */
async function reconcile(sessionId: string, engine: Partial<EngineState>, server: RunState | null) {
  vi.spyOn(console, "warn").mockReturnValue();
  vi.spyOn(apiService, "call").mockResolvedValue({ run_state: server });
  window.Norvane = { agentEngine: { getState: async () => ({ busy: false, ...engine }) } };
  await requestRunStateReconcile(sessionId);
  return useChatRuntimeStore.getState().runStateBySessionId[sessionId]?.phase;
}

// Columns: the engine's answer, the server's, whether the session stays busy, and the phase. An
// idle engine that holds the session outweighs a server that says "running" for the same run "r";
// when the server names the run "other", the session stays busy.
test.each<[string, Partial<EngineState>, RunState | null, boolean, string | undefined]>([
  ["still works", { sessionId: "s", busy: true }, null, true, undefined],
  ["has finished", { sessionId: "s" }, state("r", "completed"), false, "done"],
  ["has failed", { sessionId: "s" }, state("r", "failed"), false, "error"],
  ["was ended by a restart of the host", { sessionId: "" }, state("r", "interrupted"), false, "cancelled"],
  ["rests, though the server hasn't heard so yet", { sessionId: "s" }, state("r", "running"), false, "done"],
  ["rests, and the server knows of no run", { sessionId: "s" }, null, false, "done"],
  ["rests, while another device works", { sessionId: "s" }, state("other", "running", 2), true, undefined],
])("a run that seems to go on: the engine %s", async (name, engine, server, isBusy, phase) => {
  // Each row needs its own session: a second check of the same one within the check interval would
  // be skipped.
  const sessionId = `s-${name}`;
  addStreamingSession(sessionId, "r");
  // "s" in the table only marks that the engine holds the session and gives way to the real id; an
  // empty id stays, and means that it doesn't.
  const here = engine.sessionId ? { ...engine, sessionId } : engine;
  expect(await reconcile(sessionId, here, server)).toBe(phase);
  expect(isSessionBusy(sessionId)).toBe(isBusy);
});

// The engine doesn't hold the session and the server still says "running", so the check leaves the
// run open. Only the later event, with the higher revision, ends it.
test("a run that the host is still looking for after its restart ends with the server's word", async () => {
  addStreamingSession("lost", "r");
  await reconcile("lost", { sessionId: "" }, state("r", "running"));
  expect(isSessionBusy("lost")).toBe(true);
  applySessionRunStateEvent("lost", { ...state("r", "interrupted"), revision: 2 });
  expect(isSessionBusy("lost")).toBe(false);
});

// Here the run is known from a server event alone. The engine's `lastRunId` equals the server's
// `run_id`, which makes the run this host's own, so its idleness counts.
test("a window that was just loaded believes the host, not a server that was away", async () => {
  applySessionRunStateEvent("late", state("r", "running"));
  await reconcile("late", { sessionId: "late", lastRunId: "r" }, state("r", "running"));
  expect(isSessionBusy("late")).toBe(false);
});

// The same server state as above, but an engine without the session can't say that the run is
// over.
test("a run on another device goes on when this one knows nothing of it", async () => {
  applySessionRunStateEvent("far", state("r", "running"));
  expect(await reconcile("far", { sessionId: "" }, state("r", "running"))).toBeUndefined();
  expect(isSessionBusy("far")).toBe(true);
});

// A busy engine is enough to mark the session as busy; the server isn't asked.
test("a run that this window has missed is found", async () => {
  await reconcile("missed", { sessionId: "missed", busy: true }, null);
  expect(isSessionBusy("missed")).toBe(true);
});
