/*
 * Folds the events of an agent's run into the small projection that a card shows. Each event goes
 * through `applySharedTaskLiveEvent`, which hands it to a helper by its type and returns a new
 * projection, or the same object where the event has nothing to tell. Payloads are unchecked, so
 * each helper tests what it reads. Steps and tool blocks meet in `withStep`, which alone adds or
 * changes steps. Order matters: a tool's result finds its step only after the call has been
 * applied.
 */
import { ACTIVE_RUN_STATUSES, ENDED_RUN_STATUSES, type RunStatus } from "../api/chat.ts";
import { isRecord, text } from "../values.ts";

/** A block by which a colleague points the agent to something that the task has made or was given. */
export const SHARED_MATERIAL = "shared_material";

/** What a colleague's card shows of a task that an agent works on. */
export interface SharedTaskLiveProjection {
  run_state: {
    run_id: string;
    status: RunStatus;
    started_at: string | null;
    state_changed_at: string | null;
    ended_at: string | null;
    stop_reason: string | null;
    error_class: string | null;
  } | null;
  /**
   * Stays as it was until an event tells an end; a lifecycle start sets it to 0.
   */
  duration_ms: number;
  current_step: SharedTaskStep | null;
  /** The last few. */
  recent_steps: SharedTaskStep[];
  /** How often the model has spoken. */
  step_count: number;
}

interface SharedTaskStep {
  /**
   * A tool's result names this id, and a second step with the same id replaces the first.
   */
  id: string;
  title: string;
  status: "running" | "done" | "error";
}

export const EMPTY_SHARED_TASK: SharedTaskLiveProjection = {
  run_state: null,
  duration_ms: 0,
  current_step: null,
  recent_steps: [],
  step_count: 0,
};

/**
 * A step pushed out is forgotten: after calls 1 to 6 the list holds 2 to 6, and a late result for
 * 1 changes nothing.
 */
const MOST_STEPS = 5;
/** The title of a step that has no name of its own; screens say it in their language. */
export const STEP_TITLE = "执行任务";
const STATUSES: readonly string[] = [...ACTIVE_RUN_STATUSES, ...ENDED_RUN_STATUSES];
const ENDS = { end: "completed", error: "failed", terminated: "interrupted" } as const;

type Payload = Record<string, unknown>;

/** The backend makes the first projection with it, and the card each further one. Others' events change nothing. */
export function applySharedTaskLiveEvent(
  live: SharedTaskLiveProjection,
  { type, payload = {} }: { type: string; payload?: Payload },
): SharedTaskLiveProjection {
  switch (type) {
    case "chat.session.run_state.updated":
      return withRunState(live, payload["run_state"]);
    case "agent.stream.lifecycle":
      return withLifecycle(live, payload);
    case "agent.stream.step": {
      if (payload["step_type"] === "thinking") return live;
      // Only makes an id for a step without one: with a count of 2 and run "r" it is "r:3". The
      // count itself rises with committed messages, not with steps.
      const next = live.step_count + 1;
      const status = payload["status"];
      return withStep(live, {
        id: text(payload["step_id"]) ?? `${text(payload["run_id"]) ?? "run"}:${next}`,
        title: text(payload["title"]) ?? STEP_TITLE,
        status: status === "error" || status === "done" ? status : "running",
      });
    }
    case "agent.stream.content_block_start":
      return withBlock(live, payload);
    case "agent.stream.message_committed": {
      const { role, message_kind: kind = "llm", run_id: runId } = payload;
      const known = live.run_state?.run_id;
      // A message is kept out only when both runs are known and differ.
      const isOfRun = !text(runId) || !known || runId === known;
      const counts = role === "assistant" && kind === "llm" && isOfRun;
      return counts ? { ...live, step_count: live.step_count + 1 } : live;
    }
    default:
      return live;
  }
}

function withRunState(live: SharedTaskLiveProjection, state: unknown): SharedTaskLiveProjection {
  // A status outside the list drops the whole state, so that the last good one stays.
  if (!isRecord(state) || !STATUSES.includes(String(state["status"]))) return live;
  const status = state["status"] as RunStatus;
  // The new state replaces the old one entirely: a field that it lacks becomes null and isn't
  // carried over.
  const textOf = (field: string) => text(state[field]) ?? null;
  const run_state = {
    run_id: textOf("run_id") ?? "",
    status,
    started_at: textOf("started_at"),
    state_changed_at: textOf("state_changed_at"),
    ended_at: textOf("ended_at"),
    stop_reason: textOf("stop_reason"),
    error_class: textOf("error_class"),
  };
  // While a run is "running", its last change is no end; in any other status it stands in for a
  // missing `ended_at`.
  const end = run_state.ended_at ?? (status === "running" ? null : run_state.state_changed_at);
  // An end before the start gives 0. A missing or unreadable time gives NaN, and then the earlier
  // duration is kept.
  const duration =
    end && run_state.started_at ? Math.max(0, Date.parse(end) - Date.parse(run_state.started_at)) : NaN;
  return {
    ...live,
    run_state,
    duration_ms: Number.isFinite(duration) ? duration : live.duration_ms,
    current_step: status === "running" ? live.current_step : null,
  };
}

function withLifecycle(live: SharedTaskLiveProjection, payload: Payload): SharedTaskLiveProjection {
  const { phase } = payload;
  // A new start clears the steps and the duration, but `step_count` goes on from its earlier
  // value.
  if (phase === "start") {
    const startedAt = timeOf(payload["started_at"]);
    return {
      ...live,
      run_state: {
        run_id: text(payload["run_id"]) ?? "",
        status: "running",
        started_at: startedAt,
        state_changed_at: startedAt,
        ended_at: null,
        stop_reason: null,
        error_class: null,
      },
      duration_ms: 0,
      current_step: null,
      recent_steps: [],
    };
  }
  if (phase !== "end" && phase !== "error" && phase !== "terminated") return live;
  const endedAt = timeOf(payload["ended_at"]);
  // Without a known run the state stays null, though the duration is still taken over. It comes
  // from the payload and isn't computed from the times.
  return {
    ...live,
    run_state: live.run_state && {
      ...live.run_state,
      status: ENDS[phase],
      state_changed_at: endedAt,
      ended_at: endedAt,
    },
    duration_ms: milliseconds(payload["duration_ms"]) ?? live.duration_ms,
    current_step: null,
  };
}

function withBlock(live: SharedTaskLiveProjection, payload: Payload): SharedTaskLiveProjection {
  const { block } = payload;
  if (!isRecord(block)) return live;
  if (block["type"] === "tool_use")
    return withStep(live, {
      id: text(block["id"]) ?? text(payload["block_id"]) ?? `tool:${live.step_count + 1}`,
      title: text(block["title"]) ?? text(block["name"]) ?? STEP_TITLE,
      status: "running",
    });
  // The step found keeps its id and title; only its status changes.
  const answered =
    block["type"] === "tool_result" && live.recent_steps.find(({ id }) => id === block["tool_use_id"]);
  return answered ? withStep(live, { ...answered, status: block["is_error"] ? "error" : "done" }) : live;
}

/** What runs now is the newest step that hasn't ended. */
function withStep(live: SharedTaskLiveProjection, step: SharedTaskStep): SharedTaskLiveProjection {
  const isKnown = live.recent_steps.some(({ id }) => id === step.id);
  // A known step is replaced where it stands, so the order remains that of first appearance. That
  // lets `findLast` below return to an older step still running when a newer one ends.
  const steps = isKnown
    ? live.recent_steps.map((known) => (known.id === step.id ? step : known))
    : [...live.recent_steps, step].slice(-MOST_STEPS);
  return {
    ...live,
    recent_steps: steps,
    current_step: steps.findLast(({ status }) => status === "running") ?? null,
  };
}

/**
 * Gives undefined instead of null or NaN, so that `??` can fall back; 0 is kept as a number.
 */
const milliseconds = (value: unknown): number | undefined =>
  typeof value === "number" && Number.isFinite(value) ? value : undefined;
const timeOf = (value: unknown): string => new Date(milliseconds(value) ?? Date.now()).toISOString();
