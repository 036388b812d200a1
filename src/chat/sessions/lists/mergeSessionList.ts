import type { ChatSession } from "#protocol/api/chat.ts";
import { inSessionOrder } from "#src/chat/runtime/sessionOrder.ts";
import { mergeSessionRecord } from "#src/chat/runtime/sessionRecord.ts";

export interface ServerPage {
  /** In the list's order, the latest first. */
  sessions: readonly ChatSession[];
  /** Older ones exist. */
  hasMore: boolean;
}

/**
 * The newest page of a space's list over what the window shows. Sessions that should stand on the page and don't are
 * gone; older ones, which were loaded further down, stay.
 */
export function mergeSessionList(
  local: readonly ChatSession[],
  { sessions, hasMore }: ServerPage,
  isKept: (session: ChatSession) => boolean,
): ChatSession[] {
  const known = new Map(local.map((session) => [session.id, session]));
  const listed = sessions.map((session) => mergeSessionRecord(known.get(session.id), session));
  const ids = new Set(sessions.map(({ id }) => id));
  const last = hasMore ? sessions.at(-1) : undefined;
  const isBelowPage = (session: ChatSession) =>
    last !== undefined && inSessionOrder([session, last])[0] === last;
  const others = local.filter((session) => !ids.has(session.id) && (isKept(session) || isBelowPage(session)));
  return inSessionOrder([...listed, ...others]);
}
