/*
 * Keeps one phase record per session in the runtime store, from planning through tool calls to an
 * end. A new turn starts from the resting record, which drops the last turn's count, end and
 * error. The later steps spread what is stored, so the start time survives them.
 */
import type { RunPhase } from "../types.ts";
import { changeRuntime, runtimeState } from "../useChatRuntimeStore.ts";

/** How far a session's turn is, for labels alone. */

const RESTING: RunPhase = { phase: "idle", completedToolCalls: 0, startedAt: null, endedAt: null };

export const beginPhases = (sessionId: string, startedAt: number): void =>
  writePhase(sessionId, { ...RESTING, phase: "planning", startedAt });

export const endPhases = (
  sessionId: string,
  phase: "done" | "error" | "cancelled",
  lastError?: string,
): void =>
  writePhase(sessionId, {
    ...phaseOf(sessionId),
    phase,
    endedAt: Date.now(),
    ...(lastError && { lastError }),
  });

export const hasRunEnded = (sessionId: string): boolean =>
  ["done", "error", "cancelled"].includes(phaseOf(sessionId).phase);

export const noteToolStart = (sessionId: string): void =>
  writePhase(sessionId, { ...phaseOf(sessionId), phase: "tool_calls" });

/**
 * The phase stays as it is: a finished tool raises the count alone.
 */
export function noteToolEnd(sessionId: string): void {
  const { completedToolCalls, ...others } = phaseOf(sessionId);
  writePhase(sessionId, { ...others, completedToolCalls: completedToolCalls + 1 });
}

/**
 * A session without a record reads as resting, so a tool's end can be counted there too, giving 1.
 */
const phaseOf = (sessionId: string) => runtimeState().runStateBySessionId[sessionId] ?? RESTING;

function writePhase(sessionId: string, phase: RunPhase): void {
  changeRuntime(({ runStateBySessionId }) => ({
    runStateBySessionId: { ...runStateBySessionId, [sessionId]: phase },
  }));
}
