import {
  isActiveRun,
  isNewerRunState,
  type ReadAnswer,
  type ReadPosition,
  type RunState,
} from "#protocol/api/chat.ts";
import type { Backend } from "../core/backend.ts";
import { isoTime } from "../core/time.ts";
import { readSession } from "./records.ts";

/** Takes what a host says of a run, and answers whether that was news: reports can come late and twice. */
export function putRunState(
  { db, hooks }: Pick<Backend, "db" | "hooks">,
  sessionId: string,
  state: RunState,
  deviceId: string | null,
): boolean {
  return db.transaction(() => {
    const { run_state: last } = readSession({ db }, sessionId);
    if (last && !isNewerRunState(state, last)) return false;
    if (isLeft({ db }, sessionId, state.run_id)) return false;
    const text = JSON.stringify(state);
    const completed = state.status === "completed" ? text : null;
    // only as long as it is under way does it hang on its device
    db.run`UPDATE chat_sessions SET run_state = ${text}, run_device_id = ${isActiveRun(state) ? deviceId : null},
      latest_completed_run = coalesce(${completed}, latest_completed_run) WHERE id = ${sessionId}`;
    hooks.run("runChanged", { sessionId, run: state });
    return true;
  });
}

/**
 * Devices that have gone silent, as after a power cut, can't say that their runs have ended. Should one have slept only,
 * its next word holds again. Answers the sessions.
 */
export function writeOffRuns(
  { db, hooks, now }: Pick<Backend, "db" | "hooks" | "now">,
  lastHeardBefore: string,
) {
  const rows = db.all<{ id: string; user_id: string; run_state: string }>`
    SELECT chat_sessions.id, chat_sessions.user_id, run_state
    FROM chat_sessions LEFT JOIN devices ON devices.id = run_device_id
    WHERE run_device_id IS NOT NULL AND coalesce(last_seen_at, '') < ${lastHeardBefore}`;
  for (const { id, run_state } of rows) interrupt({ db, hooks, now }, id, JSON.parse(run_state));
  return rows.map(({ id, user_id }) => ({ sessionId: id, userId: user_id }));
}

/**
 * The person goes on elsewhere. The run's own device may sleep: whatever it says of the run later doesn't hold, and
 * what it still brings of it stands with it. False when nobody was at work.
 */
export function leaveRun(backend: Pick<Backend, "db" | "hooks" | "now">, sessionId: string): boolean {
  const { run_state: run } = readSession(backend, sessionId);
  if (!run || !isActiveRun(run)) return false;
  interrupt(backend, sessionId, run);
  backend.db.run`UPDATE chat_sessions SET left_runs = json_insert(left_runs, '$[#]', ${run.run_id})
    WHERE id = ${sessionId}`;
  return true;
}

export const isLeft = ({ db }: Pick<Backend, "db">, sessionId: string, runId: string | undefined): boolean =>
  db.get`SELECT 1 FROM chat_sessions, json_each(left_runs) AS run
    WHERE chat_sessions.id = ${sessionId} AND run.value = ${runId ?? null}` !== undefined;

function interrupt(
  { db, hooks, now }: Pick<Backend, "db" | "hooks" | "now">,
  sessionId: string,
  last: RunState,
) {
  const time = isoTime(now());
  const state: RunState = {
    ...last,
    status: "interrupted",
    revision: last.revision + 1,
    state_changed_at: time,
    ended_at: time,
    waiting_interaction_id: null,
  };
  db.run`UPDATE chat_sessions SET run_state = ${JSON.stringify(state)}, run_device_id = NULL WHERE id = ${sessionId}`;
  hooks.run("runChanged", { sessionId, run: state });
}

/** Notes up to where somebody has read, which only ever moves forward. Answers whether it did. */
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
