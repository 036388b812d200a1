import type { ToolNotice, ToolProgressNotice } from "#protocol/agent/events.ts";
import { noteToolEnd, noteToolStart } from "../run/runPhase.ts";
import type { ToolEvent } from "../types.ts";
import { changeRuntime, runtimeState } from "../useChatRuntimeStore.ts";

/** What a session's tool calls are at: each from its start to its end. */

/** The cards of older ones read their results from the messages. */
const KEPT_EVENTS = 200;

const PHASES = { tool_started: "start", tool_completed: "end", tool_failed: "error" } as const;

export function handleToolLifecycleNotice(sessionId: string, notice: ToolNotice): void {
  const known = getEffectiveToolEventForSession(sessionId, notice.tool_call_id);
  const phase = PHASES[notice.notice_type];
  const { tool_name: toolName, run_id: runId, input, intent } = notice;
  const described = {
    toolName,
    runId,
    ...(input && { input }),
    ...(intent && { intent }),
  };
  // a late word on the beginning never opens a call again
  if (phase === "start" && known && hasEnded(known))
    return upsertToolEventForSession(sessionId, { ...known, ...described });

  const now = Date.now();
  const { progress: _over, ...kept } = known ?? { id: notice.tool_call_id };
  const startedAt = known?.startedAt ?? now - (notice.duration_ms ?? 0);
  upsertToolEventForSession(sessionId, {
    ...kept,
    ...described,
    phase,
    startedAt,
    timestamp: now,
    ...(phase !== "start" && { output: notice.output, durationMs: notice.duration_ms ?? now - startedAt }),
    ...(phase === "error" && { error: notice.error_message ?? null, errorKind: notice.error_kind }),
  });
  if (phase === "start") noteToolStart(sessionId);
  // its end may be told twice
  else if (!known || !hasEnded(known)) noteToolEnd(sessionId);
}

export function handleToolProgress(sessionId: string, notice: ToolProgressNotice): void {
  const known = getEffectiveToolEventForSession(sessionId, notice.tool_call_id);
  if (known && hasEnded(known)) return;
  const { captured_at: capturedAt } = notice;
  upsertToolEventForSession(sessionId, {
    startedAt: capturedAt,
    ...known,
    id: notice.tool_call_id,
    toolName: notice.tool_name,
    phase: "start",
    timestamp: capturedAt,
    progress: {
      stdout: notice.stdout,
      outputBytes: notice.output_bytes,
      truncated: notice.truncated,
      capturedAt,
      sessionId: notice.session_id,
      pid: notice.pid,
      outputFile: notice.output_file,
      command: notice.command,
      keepsFiles: notice.keeps_files,
    },
  });
}

/** Ends the calls whose end nobody told, because their run is over. */
export function finalizeInFlightToolEventsForSession(sessionId: string): void {
  const now = Date.now();
  for (const event of toolEvents(sessionId).filter(({ phase }) => phase === "start")) {
    const { progress: _over, ...kept } = event;
    upsertToolEventForSession(sessionId, {
      ...kept,
      phase: "error",
      errorKind: "aborted_by_user",
      error: event.error ?? "Tool execution aborted",
      timestamp: now,
      ...(event.startedAt !== undefined && { durationMs: now - event.startedAt }),
    });
  }
}

/** Calls whose end this window has missed: what came of them stands in their messages. */
export function forgetRunningTools(sessionId: string): void {
  const events = toolEvents(sessionId);
  const ended = events.filter(hasEnded);
  if (ended.length < events.length) writeEvents(sessionId, ended);
}

/** Notes a change of a tool's call. Whichever call changed last comes last. */
function upsertToolEventForSession(sessionId: string, event: ToolEvent): void {
  const others = toolEvents(sessionId).filter(({ id }) => id !== event.id);
  writeEvents(sessionId, [...others, event].slice(-KEPT_EVENTS));
}

function writeEvents(sessionId: string, events: readonly ToolEvent[]): void {
  changeRuntime(({ toolEventsBySessionId }) => ({
    toolEventsBySessionId: { ...toolEventsBySessionId, [sessionId]: events },
  }));
}

const getEffectiveToolEventForSession = (sessionId: string, callId: string) =>
  toolEvents(sessionId).findLast(({ id }) => id === callId);

const toolEvents = (sessionId: string) => runtimeState().toolEventsBySessionId[sessionId] ?? [];

const hasEnded = ({ phase }: ToolEvent) => phase !== "start";
