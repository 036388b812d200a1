import type { RunSync } from "#protocol/agent/events.ts";
import { isRecord, strings } from "#src/bridge/values.ts";
import { createLogger } from "#src/services/log.ts";
import { reduceRunProjection, type RunUpdate } from "./run/runProjection.ts";
import type { RunProjection } from "./types.ts";
import { changeRuntime, runtimeState, useChatRuntimeStore } from "./useChatRuntimeStore.ts";

const log = createLogger("RunState");

export const isSessionBusy = (sessionId: string) => projectionOf(sessionId)?.busy === true;

export const useSessionBusy = (sessionId: string | null) =>
  useChatRuntimeStore(({ runProjectionBySessionId }) =>
    sessionId ? runProjectionBySessionId[sessionId]?.busy === true : false,
  );

/** Settles when nobody works in the session any more, as far as this window has heard. */
export function whenIdle(sessionId: string): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>();
  const look = () => void (isSessionBusy(sessionId) || resolve());
  const end = useChatRuntimeStore.subscribe(look);
  look();
  return promise.finally(end);
}

/** All sessions in which an agent works. */
export function getStreamingSessionIds(): string[] {
  const projections = runtimeState().runProjectionBySessionId;
  return Object.keys(projections).filter((sessionId) => projections[sessionId]!.busy);
}

export const projectionOf = (sessionId: string): RunProjection | undefined =>
  runtimeState().runProjectionBySessionId[sessionId];

/** What this computer's engine says of the session's runs. */
export function applyRunSyncPayload(sessionId: string, payload: Partial<RunSync>): boolean {
  const { session_id, run_id, status, seq, queued_run_ids } = payload;
  const isKnown = status === "queued" || status === "running" || status === "completed";
  if (!isRecord(payload) || !isKnown || typeof seq !== "number") {
    log.warn("ignored invalid run_sync payload", short(sessionId), { status, seq });
    return false;
  }
  if (session_id && session_id !== sessionId) {
    log.warn("run_sync session_id mismatch", short(sessionId), { payloadSession: session_id });
    return false;
  }
  const queuedRunIds = strings(queued_run_ids);
  const runId = run_id ?? null;
  return applyRunProjectionUpdate(sessionId, {
    kind: "runtime-sync",
    runId,
    status,
    seq,
    queuedRunIds,
    now: Date.now(),
  });
}

/** The engine has taken a turn. What it has already told of this run counts more. */
export function addStreamingSession(sessionId: string, runId: string): void {
  const known = projectionOf(sessionId);
  if (known?.localRunId === runId) return;
  overrideRun(sessionId, { runId, busy: true, queuedRunIds: known?.queuedRunIds ?? [] });
}

/** Sets a session's run to what the engine or the server said when somebody asked how it really is. */
export function overrideRun(
  sessionId: string,
  run: { runId: string | null; busy: boolean; queuedRunIds: readonly string[] },
): void {
  applyRunProjectionUpdate(sessionId, { kind: "reconcile", ...run, now: Date.now() });
}

export const applyRunProjectionUpdate = (sessionId: string, update: RunUpdate): boolean =>
  applyRunUpdates([[sessionId, update]]);

/** However many sessions there are, what is known of all is written once. False when nothing of it is new. */
export function applyRunUpdates(updates: readonly (readonly [sessionId: string, RunUpdate])[]): boolean {
  const changed = new Map<string, RunProjection>();
  for (const [sessionId, update] of updates) {
    const before = changed.get(sessionId) ?? projectionOf(sessionId);
    const after = reduceRunProjection(before, update);
    if (sessionId && after && after !== before) changed.set(sessionId, after);
  }
  if (changed.size === 0) return false;
  changeRuntime(({ runProjectionBySessionId }) => ({
    runProjectionBySessionId: { ...runProjectionBySessionId, ...Object.fromEntries(changed) },
  }));
  return true;
}

/** The beginning of an id, as ids in the log are only to be told apart. */
const short = (id: string) => id.slice(0, 8);
