/*
 * Takes a window's stores through a gateway outage, a chat that has gone stale and forced reloads,
 * under a fake clock. The server is replaced by a message source that counts its calls or answers
 * with promises the test settles itself, so that the order of request, reset and answer is fixed.
 * The stores belong to their modules and not to a test, so state stays from one test to the next
 * unless a reset clears it.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type ConnectionPhase, useConnectionStateStore } from "#src/realtime/connectionState.ts";
import { runAllResetActions } from "#src/services/resets.ts";
import {
  reconcileSessionMessages,
  setSessionMessageSource,
  useSessionFreshnessStore,
} from "./sessionMessages.ts";
import { addStreamingSession } from "./runState.ts";
import { applySessionRunStateEvent } from "./serverRunState.ts";
import { recoverStaleCurrentSession } from "./run/staleSession.ts";
import { followGatewayOutages } from "./run/suspension.ts";
import { useChatStore } from "./useChatStore.ts";

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, "warn").mockReturnValue();
});
afterEach(() => {
  vi.useRealTimers();
});

// The absence is counted from the last loss of contact: 14 s, a short connection and 14 s more
// suspend nothing, though they add up to 28. One more second makes 15 without a break. Going from
// disconnected to reconnecting must not start the count again, or that second wouldn't be enough.
test("answers of other devices wait only while the gateway stays away", () => {
  const run = { run_id: "r", sequence: 1, revision: 1, queue_depth: 0, state_changed_at: "2027-01-01" };
  applySessionRunStateEvent("s", { ...run, status: "running" });
  applySessionRunStateEvent("done", { ...run, status: "completed" });
  addStreamingSession("here", "r");
  const suspended = () => useConnectionStateStore.getState().suspendedSessionIds;
  const go = (...phases: ConnectionPhase[]) => {
    for (const phase of phases) useConnectionStateStore.setState({ phase });
  };
  const end = followGatewayOutages();

  go("disconnected", "reconnecting");
  vi.advanceTimersByTime(14_000);
  go("connected", "disconnected");
  vi.advanceTimersByTime(14_000);
  go("reconnecting");
  expect(suspended()).toEqual([]);
  vi.advanceTimersByTime(1_000);
  // The completed run and the one that streams into this window are left out.
  expect(suspended()).toEqual(["s"]);
  end();
});

test("the open chat is brought level with the server once it may be old, and not for the next user", async () => {
  const fetched = vi.fn(async (_sessionId: string) => ({ newCount: 1, changed: true }));
  setSessionMessageSource(fetched);
  useChatStore.setState({ currentSessionId: "s" });
  await recoverStaleCurrentSession();
  // Finds the session just loaded and asks for nothing, hence the single call below.
  await recoverStaleCurrentSession();
  expect(fetched.mock.calls).toEqual([["s"]]);
  vi.advanceTimersByTime(31_000);
  await recoverStaleCurrentSession();
  expect(fetched).toHaveBeenCalledTimes(2);

  const late = Promise.withResolvers<{ newCount: number; changed: boolean }>();
  setSessionMessageSource(() => late.promise);
  // The request starts before the logout and is answered after it, so its success must not leave a
  // sync time behind.
  const load = reconcileSessionMessages("s", { force: true });
  await runAllResetActions("logout");
  late.resolve({ newCount: 1, changed: true });
  await load;
  expect(useSessionFreshnessStore.getState().syncedAt).toEqual({});
});

test("who knows of something new doesn't get an answer that is older", async () => {
  const answers = new Array<PromiseWithResolvers<{ newCount: number; changed: boolean }>>();
  setSessionMessageSource(() => (answers.push(Promise.withResolvers()), answers.at(-1)!.promise));
  const first = reconcileSessionMessages("s", { force: true });
  // Both ask while the first request is under way, and its answer may predate what they know of.
  // They have to share one further request: a third would never be settled here, and the wait for
  // both would not end.
  const later = [1, 2].map(() => reconcileSessionMessages("s", { force: true }));
  answers[0]!.resolve({ newCount: 0, changed: false });
  expect(await first).toMatchObject({ newCount: 0 });
  await vi.waitUntil(() => answers.length === 2);
  answers[1]!.resolve({ newCount: 1, changed: true });
  expect(await Promise.all(later)).toMatchObject([{ newCount: 1 }, { newCount: 1 }]);
});
