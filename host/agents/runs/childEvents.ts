/*
 * Builds the events that tell how a subagent stands, out of its kept record and the live figures
 * beside it; sending them is left to the caller. Those about queueing, start, progress and end
 * carry the subagent's run id and the id of the parent's call, which ties them to that call.
 * `runSync` is meant for the subagent's own stream instead. Which ends count as completed is
 * decided in `endReason` alone.
 */
import type { EngineEvent } from "#protocol/agent/events.ts";
import { type SubagentEnd, type SubagentRun, subagentSessionId } from "#protocol/agent/subagents.ts";
import type { RunRef } from "../contracts.ts";
import type { ChildRecord } from "./childRecords.ts";
import { nextNumber } from "./clock.ts";

/** What windows hear of a subagent. */

export interface ToldWork {
  record: ChildRecord;
  parent: RunRef;
  latest: { tool: string; subject: string };
  /** How many calls of the subagent wait for the person, with those of its own subagents. */
  asking: number;
}

const idsOf = ({ record }: ToldWork) => ({
  subagent_run_id: record.run.subagentRunId,
  parent_tool_call_id: record.callId,
});

/**
 * Without a role the key is left out, rather than sent as undefined.
 */
const nameOf = ({ label, role }: SubagentRun) => ({ label, ...(role && { role }) });

export function queuedEvent(work: ToldWork, position: number): EngineEvent {
  const { run, task, isBackground: background } = work.record;
  return {
    type: "agent.stream.subagent_queued",
    payload: { ...idsOf(work), ...nameOf(run), task, position, background },
  };
}

/**
 * Reads `started_at` from the record, so the caller has to replace the time of queueing with that
 * of the real start first.
 */
export function startedEvent(work: ToldWork): EngineEvent {
  const { run, task, isBackground: background } = work.record;
  return {
    type: "agent.stream.subagent_started",
    payload: {
      ...idsOf(work),
      parent_run_id: work.parent.runId,
      ...nameOf(run),
      task,
      model_name: run.model,
      background,
      started_at: run.started_at,
    },
  };
}

export function progressEvent(work: ToldWork): EngineEvent {
  const { record, latest } = work;
  return {
    type: "agent.stream.subagent_progress",
    payload: {
      ...idsOf(work),
      step_count: record.run.steps,
      latest_tool: latest.tool,
      latest_subject: latest.subject,
      tokens: record.run.tokens,
      is_asking: work.asking > 0,
    },
  };
}

/** Tells whoever started a subagent how it ended. */
export function endedEvent(
  work: ToldWork,
  { status, started_at, ended_at = Date.now(), steps, tokens, summary = "" }: SubagentRun,
): EngineEvent {
  // With `started_at` 1000 and `ended_at` 4500, `duration_ms` is 3500. The exact status goes
  // along, because the event's type knows only two outcomes.
  const end = {
    ...idsOf(work),
    status: status as SubagentEnd,
    ended_at,
    duration_ms: ended_at - started_at,
    step_count: steps,
    tokens,
  };
  // A cancelled subagent is told as failed too, with its summary as the error; `status` still
  // tells the two apart.
  return endReason(status) === "completed"
    ? { type: "agent.stream.subagent_completed", payload: { ...end, summary } }
    : { type: "agent.stream.subagent_failed", payload: { ...end, error: summary } };
}

/** How a subagent's end is called in its own stream of events. */
export function endReason(status: SubagentRun["status"]): "completed" | "errored" | "aborted" {
  // One that reached its limits has still been asked for its findings, so its end counts as an
  // answer.
  if (status === "completed" || status === "limited") return "completed";
  return status === "failed" ? "errored" : "aborted";
}

/** Tells the windows that show a subagent itself how its run stands. */
export function runSync({ record }: ToldWork, status: "running" | "completed"): EngineEvent {
  const { subagentRunId: id } = record.run;
  const payload = {
    session_id: subagentSessionId(id),
    run_id: id,
    status,
    seq: nextNumber(),
    queued_run_ids: [],
  };
  return { type: "agent.stream.run_sync", payload };
}
