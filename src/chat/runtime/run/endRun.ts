import type { RunState } from "#protocol/api/chat.ts";
import { closeOpenMessages } from "../events/openMessages.ts";
import { finalizeInFlightToolEventsForSession, forgetRunningTools } from "../events/toolEvents.ts";
import { overrideRun, projectionOf } from "../runState.ts";
import { closeSessionQuestions, forgetSessionQuestions } from "../sessionQuestions.ts";
import { removeRunningLine } from "../statusLine.ts";
import { inOneWrite } from "../useChatRuntimeStore.ts";
import { endPhases } from "./runPhase.ts";

export interface RunEnd {
  status: "done" | "error" | "cancelled";
  errorMessage?: string | undefined;
}

const CUT_BY = {
  done: "message_stop_fallback",
  error: "stream_interrupted",
  cancelled: "aborted",
} as const;

/** Leaves nothing of a run open, however its end came to be known. */
export function endSessionRun(sessionId: string, { status, errorMessage }: RunEnd): void {
  const run = projectionOf(sessionId);
  inOneWrite(() => {
    removeRunningLine(sessionId);
    closeOpenMessages(sessionId, CUT_BY[status]);
    if (status === "done") forgetRunningTools(sessionId);
    else finalizeInFlightToolEventsForSession(sessionId);
    closeSessionQuestions(sessionId);
    // the next turn in line is on its way: the session never looks idle in between
    if (run?.busy && run.localStatus !== "queued")
      overrideRun(sessionId, { runId: run.localRunId, busy: false, queuedRunIds: run.queuedRunIds });
    endPhases(sessionId, status, errorMessage);
  });
}

/** How a run ended, as the server knows it. */
export function endOf(state: RunState | null): RunEnd["status"] {
  if (state?.status === "failed") return "error";
  return state?.status === "cancelled" || state?.status === "interrupted" ? "cancelled" : "done";
}

/** Events were lost: what is still open is told anew, the rest stands in the stored messages. */
export function forgetOpenParts(sessionId: string): void {
  inOneWrite(() => {
    removeRunningLine(sessionId);
    closeOpenMessages(sessionId, "message_stop_fallback");
    forgetRunningTools(sessionId);
    forgetSessionQuestions(sessionId);
  });
}
