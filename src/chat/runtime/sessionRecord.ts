import {
  type ChatSession,
  isNewerRunState,
  type ReadPosition,
  type SessionReadState,
} from "#protocol/api/chat.ts";

/**
 * A session's newer record over the known one. Lists, single answers and live updates arrive in any order: what only
 * ever grows (the state of its run, how far it was read, its messages) never goes back.
 */
export function mergeSessionRecord(known: ChatSession | undefined, record: ChatSession): ChatSession {
  if (!known) return record;
  const merged = { ...known, ...record };
  if (known.run_state && !(record.run_state && isNewerRunState(record.run_state, known.run_state)))
    merged.run_state = known.run_state;
  if (known.read_state && record.read_state) {
    merged.read_state = mergeReadState(known.read_state, record.read_state);
    merged.has_unread_reply = isUnread(merged.read_state);
  }
  if ((known.revision ?? 0) > (record.revision ?? 0))
    Object.assign(merged, {
      revision: known.revision,
      message_count: known.message_count,
      last_message_id: known.last_message_id,
      last_message_at: known.last_message_at,
      last_message_preview: known.last_message_preview,
    });
  return merged;
}

/** Up to where the person has read, and how far the agent has come, each from whoever knows more. */
export function mergeReadState(one: SessionReadState, other: SessionReadState): SessionReadState {
  const reader = isLater(readUpTo(one), readUpTo(other)) ? one : other;
  const run = isLater(completedUpTo(one), completedUpTo(other)) ? one : other;
  return {
    last_read_run_sequence: reader.last_read_run_sequence,
    last_read_terminal_revision: reader.last_read_terminal_revision,
    read_at: reader.read_at,
    latest_completed_run_id: run.latest_completed_run_id,
    latest_completed_run_sequence: run.latest_completed_run_sequence,
    latest_completed_terminal_revision: run.latest_completed_terminal_revision,
  };
}

export const isUnread = (state: SessionReadState) => isLater(completedUpTo(state), readUpTo(state));

type Position = readonly [sequence: number, revision: number];
const NOWHERE: Position = [-1, -1];

const readUpTo = (state: SessionReadState): Position => [
  state.last_read_run_sequence,
  state.last_read_terminal_revision,
];

const completedUpTo = (state: SessionReadState): Position => {
  const { latest_completed_run_sequence: sequence, latest_completed_terminal_revision: revision } = state;
  return sequence === null || revision === null ? NOWHERE : [sequence, revision];
};

const isLater = (one: Position, other: Position) =>
  one[0] === other[0] ? one[1] > other[1] : one[0] > other[0];

/** An agent's work was cut off, and its person hasn't looked at the session since. */
export const isCutOffUnseen = ({ run_state, read_state }: Pick<ChatSession, "run_state" | "read_state">) =>
  run_state?.status === "interrupted" &&
  (!read_state || isLater([run_state.sequence, run_state.revision], readUpTo(read_state)));

/** The end that the person sees when they look at the session now; null when the server knows that they did. */
export function unseenEndOf(session: ChatSession): ReadPosition | null {
  const { run_state, read_state, has_unread_reply } = session;
  if (isCutOffUnseen(session))
    return { run_sequence: run_state!.sequence, terminal_revision: run_state!.revision };
  if (!has_unread_reply || !read_state) return null;
  const [run_sequence, terminal_revision] = completedUpTo(read_state);
  return run_sequence < 0 ? null : { run_sequence, terminal_revision };
}
