import {
  ACTIVE_RUN_STATUSES,
  type ReadAnswer,
  type ReadPosition,
  type RunState,
} from "#protocol/api/chat.ts";
import type { Backend } from "../core/backend.ts";
import { isoTime } from "../core/time.ts";
import { readSession } from "./records.ts";

/** Takes what a host says of a run, and answers whether that was news: reports can come late and twice. */
export function putRunState(
  { db }: Pick<Backend, "db">,
  sessionId: string,
  state: RunState,
  deviceId: string | null,
): boolean {
  return db.transaction(() => {
    const { run_state: last } = readSession({ db }, sessionId);
    if (last && !isNewer(state, last)) return false;
    const text = JSON.stringify(state);
    const completed = state.status === "completed" ? text : null;
    db.run`UPDATE chat_sessions SET run_state = ${text}, run_device_id = ${deviceId},
      latest_completed_run = coalesce(${completed}, latest_completed_run) WHERE id = ${sessionId}`;
    return true;
  });
}

/** Two devices that count from the same run on give the next ones the same number: then the later one holds. */
export function isNewer(state: RunState, last: RunState): boolean {
  const [next, before] =
    state.run_id === last.run_id ? [state.revision, last.revision] : [state.sequence, last.sequence];
  return next === before ? state.state_changed_at > last.state_changed_at : next > before;
}

/**
 * A device that has gone silent, as after a power cut, can't say that its runs have ended. Should it have slept only,
 * its next word holds again. Answers the sessions.
 */
export function interruptRunsOf({ db, now }: Pick<Backend, "db" | "now">, deviceId: string): string[] {
  const rows = db.all<{ id: string; run_state: string }>`SELECT id, run_state FROM chat_sessions
    WHERE run_device_id = ${deviceId}`;
  return rows.flatMap(({ id, run_state }) => {
    const last = JSON.parse(run_state) as RunState;
    if (!(ACTIVE_RUN_STATUSES as readonly string[]).includes(last.status)) return [];
    const time = isoTime(now());
    const state: RunState = {
      ...last,
      status: "interrupted",
      revision: last.revision + 1,
      state_changed_at: time,
      ended_at: time,
      waiting_interaction_id: null,
    };
    db.run`UPDATE chat_sessions SET run_state = ${JSON.stringify(state)} WHERE id = ${id}`;
    return [id];
  });
}

/** Only ever moves forward. Answers whether it did. */
export function markRead(
  { db, now }: Pick<Backend, "db" | "now">,
  sessionId: string,
  { run_sequence: sequence, terminal_revision: revision }: ReadPosition,
): boolean {
  return (
    db.run`UPDATE chat_sessions SET read_run_sequence = ${sequence}, read_terminal_revision = ${revision},
        read_at = ${isoTime(now())}
      WHERE id = ${sessionId} AND (read_run_sequence, read_terminal_revision) < (${sequence}, ${revision})` >
    0
  );
}

export function readAnswerOf(backend: Pick<Backend, "db">, sessionId: string): ReadAnswer {
  const { read_state, has_unread_reply } = readSession(backend, sessionId);
  return { read_state: read_state!, has_unread_reply: has_unread_reply! };
}
