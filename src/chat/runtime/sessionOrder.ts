import type { ChatSession } from "#protocol/api/chat.ts";

/** The order of every list of sessions: whichever was spoken in last comes first. */
export function inSessionOrder(sessions: readonly ChatSession[]): ChatSession[] {
  // reading a time takes longer than comparing two
  const times = new Map(sessions.map((session) => [session, lastActivity(session)]));
  return sessions.toSorted(
    (one, other) => times.get(other)! - times.get(one)! || (one.id < other.id ? -1 : 1),
  );
}

/** The first of them in that order: of thousands, only these are sorted. */
export function latestSessions(sessions: readonly ChatSession[], count: number): ChatSession[] {
  let latest: ChatSession[] = [];
  let oldest = -Infinity;
  for (const session of sessions) {
    const time = lastActivity(session);
    if (latest.length >= count && time < oldest) continue;
    latest = inSessionOrder([...latest, session]).slice(0, count);
    oldest = lastActivity(latest.at(-1)!);
  }
  return latest;
}

/** When somebody last said something in it, in milliseconds. */
export const lastActivity = ({ last_message_at, created_at }: ChatSession): number =>
  Date.parse(last_message_at ?? created_at) || 0;
