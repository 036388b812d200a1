import type { RunState } from "#protocol/api/chat.ts";
import { closeOpenMessages } from "../events/openMessages.ts";
import { closeToolEvents } from "../events/toolEvents.ts";
import { overrideRun, projectionOf } from "../runState.ts";
import { closeSessionQuestions } from "../sessionQuestions.ts";
import type { RunPhase } from "../types.ts";
import { changeRuntime, inOneWrite } from "../useChatRuntimeStore.ts";

export interface RunEnd {
  sessionId: string;
  /** Which run it was, where that is known: an end that comes late does nothing to the next one. */
  runId?: string | null;
  status: "done" | "error" | "cancelled";
  errorMessage?: string;
}

const CUT_BY = {
  done: "message_stop_fallback",
  error: "stream_interrupted",
  cancelled: "aborted",
} as const;

/** Leaves nothing of a run open, however its end came to be known. */
export function endSessionRun({ sessionId, runId, status, errorMessage }: RunEnd): boolean {
  const current = projectionOf(sessionId);
  if (runId && current?.localRunId && current.localRunId !== runId) return false;
  inOneWrite(() => {
    closeOpenMessages(sessionId, CUT_BY[status]);
    closeToolEvents(sessionId);
    closeSessionQuestions(sessionId);
    // the next turn in line is on its way: the session never looks idle in between
    if (current?.busy && current.localStatus !== "queued")
      overrideRun(sessionId, { runId: current.localRunId, busy: false, queuedRunIds: current.queuedRunIds });
    enterPhase(sessionId, { phase: status, endedAt: Date.now(), lastError: errorMessage });
  });
  return true;
}

export function endOf(state: RunState | null): RunEnd["status"] {
  if (state?.status === "failed") return "error";
  return state?.status === "cancelled" || state?.status === "interrupted" ? "cancelled" : "done";
}

export function beginRunPhase(sessionId: string, startedAt: number): void {
  enterPhase(sessionId, {
    phase: "planning",
    completedToolCalls: 0,
    startedAt,
    endedAt: null,
    lastError: undefined,
  });
}

function enterPhase(sessionId: string, patch: Partial<RunPhase>): void {
  changeRuntime(({ runStateBySessionId }) => {
    const known = runStateBySessionId[sessionId] ?? {
      phase: "idle",
      completedToolCalls: 0,
      startedAt: null,
      endedAt: null,
    };
    return { runStateBySessionId: { ...runStateBySessionId, [sessionId]: { ...known, ...patch } } };
  });
}
