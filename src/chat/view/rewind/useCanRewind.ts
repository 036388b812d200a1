import { useSharedSessionAccessStore } from "#src/chat/runtime/sharedSessionAccess.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";

/** Only people's own conversations go back; a guest reads along, and a subagent's transcript belongs to its parent's. */
export function useCanRewind(sessionId: string): boolean {
  const isKnown = useChatStore(({ getSessionById }) => getSessionById(sessionId) !== undefined);
  const isGuest = useSharedSessionAccessStore(
    ({ bySessionId }) => bySessionId[sessionId]?.role === "grantee",
  );
  return isKnown && !isGuest;
}
