import { CHAT, isActiveRun, type RunState } from "#protocol/api/chat.ts";
import { subagentOf } from "#protocol/agent/subagents.ts";
import { norvane } from "#src/bridge/host.ts";
import { apiService } from "#src/services/api.ts";
import { singleFlight } from "#src/services/flow.ts";
import { createLogger } from "#src/services/log.ts";
import { watchAccount } from "#src/services/watchAccount.ts";
import { RUN_CHECK_INTERVAL_MS } from "../constants.ts";
import { sharedQuery } from "../guestSessions.ts";
import { applyRunProjectionUpdate, overrideRun, projectionOf } from "../runState.ts";
import { applySessionRunSnapshot } from "../serverRunState.ts";
import { reconcileSessionMessages } from "../sessionMessages.ts";
import { useChatStore } from "../useChatStore.ts";
import { endOf, endSessionRun } from "./endRun.ts";

/** What the engine said before doesn't hold any more. */
const AFTER_LOSSES: ReadonlySet<string> = new Set(["host-back", "seq-gap"]);

const log = createLogger("RunReconcile");
const checks = singleFlight<void>();
const lastChecks = new Map<string, number>();

/**
 * Compares what this window believes of a session's run with the engine, or with the server when the run is
 * elsewhere, and mends it. False when somebody has just done so. Never fails.
 */
export async function requestRunStateReconcile(sessionId: string, reason = "manual"): Promise<boolean> {
  if (!sessionId || !norvane()?.agentEngine?.getState) return false;
  const isAnew = AFTER_LOSSES.has(reason);
  const sinceLast = Math.abs(Date.now() - (lastChecks.get(sessionId) ?? -Infinity));
  const isRecent = sinceLast < RUN_CHECK_INTERVAL_MS;
  if (!isAnew && (isRecent || checks.isRunning(sessionId))) return false;
  lastChecks.set(sessionId, Date.now());
  await checks[isAnew ? "runAnew" : "run"](sessionId, () =>
    reconcileRunStateWithRuntime(sessionId, reason).catch((error) =>
      log.warn("reconcile failed (non-blocking)", sessionId.slice(0, 8), reason, error),
    ),
  );
  return true;
}

async function reconcileRunStateWithRuntime(sessionId: string, reason: string): Promise<void> {
  const isSameAccount = watchAccount();
  const asked = projectionOf(sessionId);
  const state = await norvane()!.agentEngine!.getState!({ sessionId });
  const current = projectionOf(sessionId);
  // whatever was heard meanwhile is newer than this answer
  const isUnchanged = (["localRunId", "busy", "runtimeSyncSeq"] as const).every(
    (name) => current?.[name] === asked?.[name],
  );
  if (!isSameAccount() || !isUnchanged) return;

  const isHere = state.sessionId === sessionId;
  if (isHere && state.busy) {
    const queuedRunIds = state.queuedRunIds ?? [];
    if (!current?.busy)
      overrideRun(sessionId, { runId: current?.localRunId ?? null, busy: true, queuedRunIds });
    return;
  }
  if (!current?.busy) return;
  const server = await reconcileRunStateRemote(sessionId);
  const now = projectionOf(sessionId);
  const isNext = now?.busy === true && now.localRunId !== current.localRunId;
  if (!isSameAccount() || isNext) return;
  // a window that has just been loaded knows of the run by the server alone
  const isOwn = isHere && [current.localRunId, state.lastRunId].includes(server?.run_id);
  if (server && isActiveRun(server) && !isOwn) {
    // another device works in the session, or the host has yet to find out what became of the run
    if (!isHere) applyRunProjectionUpdate(sessionId, { kind: "forgotten", now: Date.now() });
    return;
  }

  log.warn("the run has ended without a word", sessionId.slice(0, 8), reason, server?.status);
  if (now?.busy) {
    overrideRun(sessionId, { runId: server?.run_id ?? now.localRunId, busy: false, queuedRunIds: [] });
    endSessionRun(sessionId, { status: endOf(server) });
  }
  await reconcileSessionMessages(sessionId, { force: true, silentOnError: true, reason: "run-ended-unseen" });
}

/** What the server knows of the session's last run. */
async function reconcileRunStateRemote(sessionId: string): Promise<RunState | null> {
  // subagents are known to their host alone
  if (subagentOf(sessionId)) return null;
  const session = await apiService
    .call(CHAT.SESSION(sessionId), { query: sharedQuery(sessionId) })
    .catch((error) => {
      log.warn("the session's run state can't be read", sessionId.slice(0, 8), error);
      return null;
    });
  if (!session) return null;
  const run_state = session.run_state ?? null;
  useChatStore.getState().updateSessionInCaches(sessionId, { run_state });
  applySessionRunSnapshot(sessionId, run_state);
  return run_state;
}
