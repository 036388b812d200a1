import { reconcileSessionMessages, useSessionFreshnessStore } from "../sessionMessages.ts";
import { useChatStore } from "../useChatStore.ts";

/** Brings the chat session that the user has open level with the server, if it has not been for a while. */
export async function recoverStaleCurrentSession(): Promise<void> {
  const { currentSessionId } = useChatStore.getState();
  if (!navigator.onLine || !currentSessionId) return;
  if (!useSessionFreshnessStore.getState().isStale(currentSessionId)) return;
  await reconcileSessionMessages(currentSessionId, {
    retry: true,
    silentOnError: true,
    reason: "stale-session-recovery",
  });
}
