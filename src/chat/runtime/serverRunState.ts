import type { ChatSession, RunState } from "#protocol/api/chat.ts";
import { createLogger } from "#src/services/log.ts";
import { endOf, endSessionRun } from "./run/endRun.ts";
import { isValidRunState } from "./run/runProjection.ts";
import { applyRunUpdates, isSessionBusy } from "./runState.ts";

const log = createLogger("RunState");

/** What the server tells of a run as it happens. */
export function applySessionRunStateEvent(sessionId: string, runState: unknown): boolean {
  if (isValidRunState(runState)) return apply("server-event", [[sessionId, runState]]);
  log.warn("ignored invalid run_state event", sessionId.slice(0, 8));
  return false;
}

/** What a session's record says of its run; null when there was none. */
export const applySessionRunSnapshot = (sessionId: string, run_state: ChatSession["run_state"]): boolean =>
  applySessionRunSnapshots([{ id: sessionId, run_state }]);

/** The same of whole lists. */
export function applySessionRunSnapshots(
  sessions: readonly Pick<ChatSession, "id" | "run_state">[],
): boolean {
  const known = sessions.filter(({ run_state }) => !run_state || isValidRunState(run_state));
  return apply(
    "server-snapshot",
    known.map(({ id, run_state = null }) => [id, run_state]),
  );
}

/** A run whose end only the server knows leaves nothing open here either. */
function apply(
  kind: "server-event" | "server-snapshot",
  states: readonly (readonly [sessionId: string, RunState | null])[],
): boolean {
  const busy = states.filter(([sessionId]) => isSessionBusy(sessionId));
  const now = Date.now();
  const isChanged = applyRunUpdates(
    states.map(([sessionId, runState]) => [sessionId, { kind, runState, now }]),
  );
  for (const [sessionId, runState] of busy)
    if (!isSessionBusy(sessionId)) endSessionRun(sessionId, { status: endOf(runState) });
  return isChanged;
}
