import { type ChatSession, isNewerRunState, type ReadPosition } from "#protocol/api/chat.ts";
import {
  getLatestCompletedRun,
  hasReadState,
  mergeSessionReadState,
} from "#src/services/sessionReadState.ts";

/**
 * A session's newer record over the known one. Lists, single answers and live updates arrive in any order: what only
 * ever grows (the state of its run, how far it was read, its messages) never goes back.
 */
export function mergeSessionRecord(known: ChatSession | undefined, record: ChatSession): ChatSession {
  if (!known) return record;
  const merged = { ...known, ...record };
  if (known.run_state && !(record.run_state && isNewerRunState(record.run_state, known.run_state)))
    merged.run_state = known.run_state;
  if (hasReadState(known)) {
    const { read_state, has_unread_reply } = mergeSessionReadState(known, record);
    Object.assign(merged, { read_state, has_unread_reply });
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

/** An agent's work was cut off, and its person hasn't looked at the session since. */
export function isCutOffUnseen({ run_state: run, read_state: read }: ChatSession): boolean {
  if (run?.status !== "interrupted") return false;
  if (!read) return true;
  const runs = run.sequence - read.last_read_run_sequence;
  return runs === 0 ? run.revision > read.last_read_terminal_revision : runs > 0;
}

/** The end that the person sees when they look at the session now; null when the server knows that they did. */
export function unseenEndOf(session: ChatSession): ReadPosition | null {
  const { run_state, read_state, has_unread_reply } = session;
  if (isCutOffUnseen(session))
    return { run_sequence: run_state!.sequence, terminal_revision: run_state!.revision };
  const end = has_unread_reply && read_state ? getLatestCompletedRun(read_state) : null;
  return end && { run_sequence: end.sequence, terminal_revision: end.revision };
}
