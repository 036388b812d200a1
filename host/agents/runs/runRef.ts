import { randomUUID } from "node:crypto";
import type { AgentMode } from "#protocol/agent/operations.ts";
import type { ChildRef, RunRef, SessionRef } from "../contracts.ts";
import type { RunRecord } from "./journal.ts";

/** A run as the rest of the engine knows it. Without a signal, nobody can stop it. */
export const runRefOf = (
  session: SessionRef,
  { runId, options }: Pick<RunRecord, "runId" | "options">,
  agentMode: AgentMode,
  signal = new AbortController().signal,
  child?: ChildRef,
): RunRef => ({
  session,
  runId,
  messageId: options.clientMessageId,
  traceId: randomUUID(),
  options,
  agentMode,
  signal,
  ...(child && { child }),
});
