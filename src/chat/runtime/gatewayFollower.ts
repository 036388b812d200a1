/*
 * Brings messages up to date after the connection was interrupted, on two separate paths. A
 * reconnect reads the suspended sessions and then lifts their suspension; a replay gap shows a
 * notice and, after a delay, reloads the sessions in use.
 */
import { GATEWAY_TOPIC } from "#protocol/gateway.ts";
import i18n, { loadTexts } from "#src/services/i18n.ts";
import { useConnectionStateStore } from "#src/realtime/connectionState.ts";
import { getGateway, onReplayGap } from "#src/realtime/gateway.ts";
import { toast } from "#src/ui/toast.tsx";
import { reconcileSessionMessages } from "./sessionMessages.ts";
import { getStreamingSessionIds } from "./runState.ts";
import { useChatStore } from "./useChatStore.ts";

const GAP_NOTICE_MS = 8_000;
/** The server has just let everybody in again. */
const GAP_RELOAD_DELAY_MS = 2_000;

/** Lets the chat catch up whenever the window's connection was gone for a while. */
export function followGateway(): void {
  getGateway().onReconnectedEvent(() => void wakeSuspendedSessions());
  onReplayGap((topics) => {
    // An empty id leaves just the prefix that session topics share, so gaps in other topics are
    // ignored.
    if (!topics.some((topic) => topic.startsWith(GATEWAY_TOPIC.agentSession("")))) return;
    void tellGap();
    setTimeout(reloadShownSessions, GAP_RELOAD_DELAY_MS);
  });
}

async function tellGap(): Promise<void> {
  await loadTexts(["chat"]);
  const text = i18n.t("chat:ws.resumeCursorExpired", "网络恢复，正在重新同步会话消息");
  toast.warning(text, { duration: GAP_NOTICE_MS });
}

async function wakeSuspendedSessions(): Promise<void> {
  const { suspendedSessionIds, setSessionsSuspended, setLastSyncCount } = useConnectionStateStore.getState();
  const results = await Promise.all(
    suspendedSessionIds.map((sessionId) =>
      reconcileSessionMessages(sessionId, { force: true, silentOnError: true, reason: "reconnect" }),
    ),
  );
  // Reached only once all reads have succeeded. The ids are those from before the wait, so a
  // session suspended meanwhile isn't released.
  setSessionsSuspended(suspendedSessionIds, false);
  setLastSyncCount(results.reduce((count, { newCount }) => count + newCount, 0));
}

function reloadShownSessions(): void {
  const streaming = getStreamingSessionIds();
  const current = useChatStore.getState().currentSessionId;
  // With two sessions streaming, just those two are read; the current one counts only when none
  // streams.
  for (const sessionId of streaming.length > 0 ? streaming : current ? [current] : [])
    void reconcileSessionMessages(sessionId, { force: true, silentOnError: true, reason: "replay-gap" });
}
