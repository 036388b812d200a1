import type { ChatSession } from "#protocol/api/chat.ts";

/** The order of every list of sessions: whichever was spoken in last comes first. */
export function inSessionOrder(sessions: readonly ChatSession[]): ChatSession[] {
  return sessions.toSorted(
    (one, other) => lastActive(other) - lastActive(one) || (one.id < other.id ? -1 : 1),
  );
}

const lastActive = ({ last_message_at, created_at }: ChatSession) =>
  Date.parse(last_message_at ?? created_at) || 0;
