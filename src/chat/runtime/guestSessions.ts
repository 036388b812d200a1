import { CHAT } from "#protocol/api/chat.ts";
import { GUEST_TOPIC_PREFIX, type SessionShareEvents } from "#protocol/api/sessionShare.ts";
import type { Unsubscribe } from "#protocol/host/envelope.ts";
import { subscribeGatewayTopic } from "#src/realtime/topics.ts";
import { apiService } from "#src/services/api.ts";
import { getMessagesEpoch } from "./messageWriteGate.ts";
import { applySessionRunSnapshot } from "./serverRunState.ts";
import { reconcileServerMessages } from "./serverMessages.ts";
import { reconcileSessionMessages } from "./sessionMessages.ts";
import { guestShareOf } from "./sharedSessionAccess.ts";
import { useChatStore } from "./useChatStore.ts";

/** Tasks of colleagues that this person follows: the server alone tells of them. */

/** By which whoever reads the session names their right to it. */
export function sharedQuery(sessionId: string): { share_id?: string } {
  const shareId = guestShareOf(sessionId);
  return shareId ? { share_id: shareId } : {};
}

/** Keeps a shared task on screen level with its owner's, until the answer is called. */
export function followGuestSession(sessionId: string, shareId: string): Unsubscribe {
  const readNews = () =>
    void reconcileSessionMessages(sessionId, { force: true, silentOnError: true, reason: "shared-task" });
  let revision = 0;
  return subscribeGatewayTopic(`${GUEST_TOPIC_PREFIX}.${shareId}`, {
    onReconnected: readNews,
    onEvent({ type, payload }) {
      if (type !== "session.guest.changed") return;
      const news = payload as unknown as SessionShareEvents["session.guest.changed"];
      useChatStore.getState().updateSessionInCaches(sessionId, { run_state: news.run_state });
      applySessionRunSnapshot(sessionId, news.run_state);
      if (news.revision === revision) return;
      revision = news.revision;
      readNews();
    },
  });
}

/** A message of the session was changed in its place. Fails where it can't be read any more. */
export async function reconcileEditedMessage(sessionId: string, messageId: string): Promise<void> {
  const epoch = getMessagesEpoch(sessionId);
  const query = { around: messageId, limit: 3, ...sharedQuery(sessionId) };
  const page = await apiService.call(CHAT.MESSAGES(sessionId), { query });
  const messages = page.messages.filter(({ id }) => id === messageId);
  if (messages.length === 0) throw new Error("Edited message is no longer accessible");
  const has_more = useChatStore.getState().hasMoreBySessionId[sessionId] ?? false;
  const { dropped } = reconcileServerMessages(sessionId, epoch, { ...page, messages, has_more });
  if (dropped) throw new Error("Message history changed while saving; reopen the message");
}
