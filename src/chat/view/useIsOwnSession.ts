import { useSharedSessionAccessStore } from "#src/chat/runtime/sharedSessionAccess.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";

/**
 * Whether a session is the person's own. Only in these does a button send something or take something back: a guest
 * reads along or writes, and a subagent's transcript belongs to its parent's.
 */
export function useIsOwnSession(sessionId: string): boolean {
  const isKnown = useChatStore(({ getSessionById }) => getSessionById(sessionId) !== undefined);
  const isGuest = useSharedSessionAccessStore(
    ({ bySessionId }) => bySessionId[sessionId]?.role === "grantee",
  );
  return isKnown && !isGuest;
}
