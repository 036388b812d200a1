import type { ChatSession } from "#protocol/api/chat.ts";
import { inSessionOrder } from "#src/chat/runtime/sessionOrder.ts";
import { mergeSessionRecord } from "#src/chat/runtime/sessionRecord.ts";

export interface ServerPage {
  /** The sessions in the list's order, the latest first. */
  sessions: readonly ChatSession[];
  /**
   * The last session of the page: below it only pinned ones came along, and others may exist. Without it, these are
   * all.
   */
  end: ChatSession | undefined;
}

/**
 * The newest page of a space's list over what the window shows. Sessions that should stand on the page and don't are
 * gone; older ones, which were loaded further down, stay unless they are pinned: those come with each page.
 */
export function mergeServerSessionList(
  local: readonly ChatSession[],
  { sessions, end }: ServerPage,
  isKept: (session: ChatSession) => boolean,
): ChatSession[] {
  const known = new Map(local.map((session) => [session.id, session]));
  const listed = sessions.map((session) => mergeSessionRecord(known.get(session.id), session));
  const ids = new Set(sessions.map(({ id }) => id));
  const isBelowPage = (session: ChatSession) =>
    end !== undefined && !session.is_pinned && inSessionOrder([session, end])[0] === end;
  const others = local.filter((session) => !ids.has(session.id) && (isKept(session) || isBelowPage(session)));
  return inSessionOrder([...listed, ...others]);
}
