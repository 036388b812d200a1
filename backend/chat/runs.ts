import type { ReadAnswer, ReadPosition, RunState } from "#protocol/api/chat.ts";
import type { Backend } from "../core/backend.ts";
import { isoTime } from "../core/time.ts";
import { readSession } from "./records.ts";

/** Takes what a host says of a run, and answers whether that was news: reports can come late and twice. */
export function putRunState({ db }: Pick<Backend, "db">, sessionId: string, state: RunState): boolean {
  return db.transaction(() => {
    const { run_state: last } = readSession({ db }, sessionId);
    if (last && !isNewer(state, last)) return false;
    const text = JSON.stringify(state);
    const completed = state.status === "completed" ? text : null;
    db.run`UPDATE chat_sessions SET run_state = ${text},
      latest_completed_run = coalesce(${completed}, latest_completed_run) WHERE id = ${sessionId}`;
    return true;
  });
}

/** Two devices that count from the same run on give the next ones the same number: then the later one holds. */
export function isNewer(state: RunState, last: RunState): boolean {
  if (state.run_id === last.run_id) return state.revision > last.revision;
  if (state.sequence !== last.sequence) return state.sequence > last.sequence;
  return state.state_changed_at > last.state_changed_at;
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
