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
import { recoverStaleCurrentSession } from "./staleSession.ts";
import { followGatewayOutages } from "./suspension.ts";
import { useChatStore } from "./useChatStore.ts";

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, "warn").mockReturnValue();
});
afterEach(() => {
  vi.useRealTimers();
});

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
  expect(suspended()).toEqual(["s"]);
  end();
});

test("the open chat is brought level with the server once it may be old, and not for the next user", async () => {
  const fetched = vi.fn(async (_sessionId: string) => ({ newCount: 1, changed: true }));
  setSessionMessageSource(fetched);
  useChatStore.setState({ currentSessionId: "s" });
  await recoverStaleCurrentSession();
  await recoverStaleCurrentSession();
  expect(fetched.mock.calls).toEqual([["s"]]);
  vi.advanceTimersByTime(31_000);
  await recoverStaleCurrentSession();
  expect(fetched).toHaveBeenCalledTimes(2);

  const late = Promise.withResolvers<{ newCount: number; changed: boolean }>();
  setSessionMessageSource(() => late.promise);
  const load = reconcileSessionMessages("s", { force: true });
  await runAllResetActions("logout");
  late.resolve({ newCount: 1, changed: true });
  await load;
  expect(useSessionFreshnessStore.getState().syncedAt).toEqual({});
});
