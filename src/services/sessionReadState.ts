/*
 * Validates read states of unknown shape and merges two records of a session so that neither
 * position moves back. A state holds two positions, the last read and the latest completed, each a
 * run sequence with a revision. A merge parses both sides, takes each position from the side that
 * is further on, and derives the unread flag from the result.
 */
import type { SessionReadState } from "#protocol/api/chat.ts";
import { isCount } from "#protocol/values.ts";

export type { SessionReadState };

/** A record without the key `read_state` says nothing about reading. */
export interface ReadableSession {
  read_state?: unknown;
  has_unread_reply?: boolean;
}

/**
 * The revision decides only between equal sequences: [3, 0] is beyond [2, 5].
 */
type Position = readonly [sequence: number, revision: number];

export function parseSessionReadState(value: unknown): SessionReadState | null {
  if (typeof value !== "object" || value === null) return null;
  const state = value as SessionReadState;
  const completed = [state.latest_completed_run_sequence, state.latest_completed_terminal_revision];
  const hasCompleted = Boolean(state.latest_completed_run_id) && completed.every(isCount);
  // The completed fields are all filled or all null; an empty id fits neither case and makes the
  // state invalid.
  const hasNone = state.latest_completed_run_id === null && completed.every((part) => part === null);
  const isValid =
    isCount(state.last_read_run_sequence) &&
    isCount(state.last_read_terminal_revision) &&
    (state.read_at === null || typeof state.read_at === "string") &&
    (hasNone || (hasCompleted && typeof state.latest_completed_run_id === "string"));
  return isValid ? { ...pickLastRead(state), ...pickCompleted(state) } : null;
}

export function hasReadState(session: ReadableSession): boolean {
  return Object.hasOwn(session, "read_state");
}

function compareLastRead(a: SessionReadState, b: SessionReadState): number {
  return comparePositions(lastReadOf(a), lastReadOf(b));
}

function compareLatestCompleted(a: SessionReadState, b: SessionReadState): number {
  return comparePositions(completedOf(a), completedOf(b));
}

export function getLatestCompletedRun(
  state: SessionReadState,
): { runId: string; sequence: number; revision: number } | null {
  const completed = completedOf(state);
  if (!state.latest_completed_run_id || !completed) return null;
  return { runId: state.latest_completed_run_id, sequence: completed[0], revision: completed[1] };
}

/** The existing record with what both know about reading; on a tie the newer answer counts. */
export function mergeSessionReadState<Session extends ReadableSession>(
  existing: Session,
  incoming: ReadableSession | null | undefined,
): Session {
  if (!incoming || !hasReadState(incoming)) return existing;
  // With nothing to compare against, both values are taken as they came, unparsed.
  if (!hasReadState(existing))
    return { ...existing, has_unread_reply: incoming.has_unread_reply, read_state: incoming.read_state };

  const state = mergeStates(
    parseSessionReadState(existing.read_state),
    parseSessionReadState(incoming.read_state),
  );
  // If neither side parses, the flag can't be derived: the existing one stays, and the incoming
  // one counts only where that is null or undefined.
  return {
    ...existing,
    has_unread_reply: state ? isUnread(state) : (existing.has_unread_reply ?? incoming.has_unread_reply),
    read_state: state,
  };
}

function mergeStates(a: SessionReadState | null, b: SessionReadState | null): SessionReadState | null {
  // A single valid side is taken whole, so an invalid answer can't erase a known state.
  if (!a || !b) return a ?? b;
  // The first side must be strictly ahead to win; on equal positions the second supplies the
  // fields, and with them its `read_at`.
  return {
    ...pickLastRead(compareLastRead(a, b) > 0 ? a : b),
    ...pickCompleted(compareLatestCompleted(a, b) > 0 ? a : b),
  };
}

/** Whether something in a session has finished since the last look. */
function isUnread(state: SessionReadState): boolean {
  // Equal positions count as read, and so does a session without a completed run, since null ranks
  // below the read position.
  return comparePositions(completedOf(state), lastReadOf(state)) > 0;
}

const lastReadOf = (state: SessionReadState): Position => [
  state.last_read_run_sequence,
  state.last_read_terminal_revision,
];

function completedOf(state: SessionReadState): Position | null {
  const { latest_completed_run_sequence: sequence, latest_completed_terminal_revision: revision } = state;
  return sequence === null || revision === null ? null : [sequence, revision];
}

/** Compares how far two readers are. No position is below any. */
function comparePositions(a: Position | null, b: Position | null): number {
  // Gives 1 or -1 when one position is missing and 0 when both are.
  if (!a || !b) return Number(Boolean(a)) - Number(Boolean(b));
  return a[0] - b[0] || a[1] - b[1];
}

const pickLastRead = (state: SessionReadState) => ({
  last_read_run_sequence: state.last_read_run_sequence,
  last_read_terminal_revision: state.last_read_terminal_revision,
  read_at: state.read_at,
});

/**
 * These three describe one run and are picked together, so an id never meets another run's
 * sequence.
 */
const pickCompleted = (state: SessionReadState) => ({
  latest_completed_run_id: state.latest_completed_run_id,
  latest_completed_run_sequence: state.latest_completed_run_sequence,
  latest_completed_terminal_revision: state.latest_completed_terminal_revision,
});
