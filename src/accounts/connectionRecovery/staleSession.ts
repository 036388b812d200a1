import { log } from "./log.ts";

/** Brings the chat session that the user has open level with the server, if it has not been for a while. */
export async function recoverStaleCurrentSession(): Promise<void> {
  if (!navigator.onLine) return;
  try {
    const [{ useChatStore }, { reconcileSessionMessages, useSessionFreshnessStore }] = await Promise.all([
      import("#src/chat/runtime/useChatStore.ts"),
      import("#src/chat/runtime/sessionMessages.ts"),
    ]);
    const { currentSessionId } = useChatStore.getState();
    if (!currentSessionId || !useSessionFreshnessStore.getState().isStale(currentSessionId)) return;
    await reconcileSessionMessages(currentSessionId, {
      force: false,
      retry: true,
      silentOnError: true,
      reason: "stale-session-recovery",
    });
  } catch (error) {
    log.warn("the open session could not be brought up to date:", error);
  }
}
