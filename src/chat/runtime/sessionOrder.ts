import type { ChatSession } from "#protocol/api/chat.ts";

/** A session with its time as a number, as reading a time takes longer than comparing two. */
interface Dated {
  session: ChatSession;
  time: number;
}

const dated = (session: ChatSession): Dated => ({ session, time: lastActivity(session) });
/**
 * Puts the newest session first as the server does, also where two are as new: whoever stood on the wrong side of a
 * page's end would look gone.
 */
const newestFirst = (one: Dated, other: Dated) =>
  other.time - one.time || (one.session.id > other.session.id ? -1 : 1);

/** The order of every list of sessions: whichever was spoken in last comes first. */
export const inSessionOrder = (sessions: readonly ChatSession[]): ChatSession[] =>
  sessions
    .map(dated)
    .sort(newestFirst)
    .map(({ session }) => session);

/** The first of them in that order, without sorting thousands of others. */
export function latestSessions(sessions: readonly ChatSession[], count: number): ChatSession[] {
  const latest: Dated[] = [];
  for (const session of sessions) {
    const next = dated(session);
    const place = latest.findLastIndex((other) => newestFirst(other, next) < 0) + 1;
    if (place >= count) continue;
    latest.splice(place, 0, next);
    latest.length = Math.min(latest.length, count);
  }
  return latest.map(({ session }) => session);
}

/** When somebody last said something in a session, in milliseconds. */
export const lastActivity = ({ last_message_at, created_at }: ChatSession): number =>
  Date.parse(last_message_at ?? created_at) || 0;
