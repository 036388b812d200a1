import type { RunState } from "#protocol/api/chat.ts";
import { createLogger } from "#src/services/log.ts";
import { endOf, endSessionRun } from "./run/endRun.ts";
import { isValidRunState } from "./run/runProjection.ts";
import { applyRunUpdate, isSessionBusy } from "./runState.ts";

const log = createLogger("RunState");

/** What the server tells of a run as it happens. */
export function applySessionRunStateEvent(sessionId: string, runState: unknown): boolean {
  if (isValidRunState(runState)) return apply(sessionId, "server-event", runState);
  log.warn("ignored invalid run_state event", sessionId.slice(0, 8));
  return false;
}

/** What a session's record says of its run; null when there was none. */
export function applySessionRunSnapshot(sessionId: string, runState: RunState | null | undefined): boolean {
  if (runState && !isValidRunState(runState)) return false;
  return apply(sessionId, "server-snapshot", runState ?? null);
}

/** A run whose end only the server knows leaves nothing open here either. */
function apply(
  sessionId: string,
  kind: "server-event" | "server-snapshot",
  runState: RunState | null,
): boolean {
  const wasBusy = isSessionBusy(sessionId);
  const isChanged = applyRunUpdate(sessionId, { kind, runState, now: Date.now() });
  if (wasBusy && !isSessionBusy(sessionId)) endSessionRun(sessionId, { status: endOf(runState) });
  return isChanged;
}
