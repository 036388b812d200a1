import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { ApiError } from "#src/services/api.ts";
import { createLogger } from "#src/services/log.ts";

const log = createLogger("Chat");

/** The server has no such session for this person any more: nothing of it stays in this window. */
export function forgetSession(sessionId: string): void {
  const { sessionsBySpaceId, removeSessionFromSpace, forgetSessions } = useChatStore.getState();
  for (const spaceId of Object.keys(sessionsBySpaceId)) removeSessionFromSpace(spaceId, sessionId);
  useChatStore.setState(({ currentSessionIdBySpaceId: current }) => ({
    currentSessionIdBySpaceId: Object.fromEntries(
      Object.entries(current).map(([spaceId, id]) => [spaceId, id === sessionId ? null : id]),
    ),
  }));
  forgetSessions([sessionId]);
  log.info("forgot a session that is gone", sessionId.slice(0, 8));
}

/** The server doesn't know the session, or not for this person. */
export const isUnauthorizedSessionError = (error: unknown): boolean =>
  error instanceof ApiError && (error.status === 404 || error.status === 403);
