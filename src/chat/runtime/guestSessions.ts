import { CHAT, isActiveRun } from "#protocol/api/chat.ts";
import { GUEST_TOPIC_PREFIX, type SessionShareEvents } from "#protocol/api/sessionShare.ts";
import type { Unsubscribe } from "#protocol/host/envelope.ts";
import { subscribeGatewayTopic } from "#src/realtime/topics.ts";
import { apiService } from "#src/services/api.ts";
import { createLogger } from "#src/services/log.ts";
import { watchAccount } from "#src/services/watchAccount.ts";
import { getMessagesEpoch } from "./messageWriteGate.ts";
import { applySessionRunSnapshot } from "./serverRunState.ts";
import { reconcileServerMessages } from "./serverMessages.ts";
import { reconcileSessionMessages } from "./sessionMessages.ts";
import { guestShareOf } from "./sharedSessionAccess.ts";
import { useChatStore } from "./useChatStore.ts";

/** Tasks of colleagues that this person follows: the server alone tells of them. */

const log = createLogger("SharedTask");

/** The query by which whoever reads a shared session names their right to it. */
export function sharedQuery(sessionId: string): { share_id?: string } {
  const shareId = guestShareOf(sessionId);
  return shareId ? { share_id: shareId } : {};
}

/** Keeps a shared task on screen level with its owner's, until the answer is called. */
export function followGuestSession(sessionId: string, shareId: string): Unsubscribe {
  /** The revision that the window has read. */
  let revision = -1;
  const readNews = async (upTo = revision) => {
    try {
      await reconcileSessionMessages(sessionId, { force: true, reason: "shared-task" });
      revision = Math.max(revision, upTo);
    } catch (error) {
      log.info("news of a shared task can't be read:", sessionId.slice(0, 8), error);
    }
  };
  // no list of this window has the session: only this says that its agent works, or waits
  const readRun = async () => {
    const isSameAccount = watchAccount();
    try {
      const { run_state } = await apiService.call(CHAT.SESSION(sessionId), { query: { share_id: shareId } });
      if (isSameAccount()) applySessionRunSnapshot(sessionId, run_state);
    } catch (error) {
      log.info("how a shared task's agent is can't be read:", sessionId.slice(0, 8), error);
    }
  };
  void readRun();
  return subscribeGatewayTopic(`${GUEST_TOPIC_PREFIX}.${shareId}`, {
    onReconnected() {
      void readRun();
      void readNews();
    },
    onEvent({ type, payload }) {
      if (type === "session.guest.edited") {
        const { message_id } = payload as unknown as SessionShareEvents["session.guest.edited"];
        reconcileSharedMessageEdit(sessionId, message_id);
      }
      if (type !== "session.guest.changed") return;
      const news = payload as unknown as SessionShareEvents["session.guest.changed"];
      useChatStore.getState().updateSessionInCaches(sessionId, { run_state: news.run_state });
      applySessionRunSnapshot(sessionId, news.run_state);
      // the end of a run leaves nothing out, whatever was missed while it went on
      if (news.revision > revision || !news.run_state || !isActiveRun(news.run_state))
        void readNews(news.revision);
    },
  });
}

/**
 * Takes over an edited message of a shared session, also while the agent works, which says nothing of it, and far above
 * the newest messages.
 */
export function reconcileSharedMessageEdit(sessionId: string, messageId: string): void {
  const messages = useChatStore.getState().messagesBySessionId[sessionId];
  if (!messages?.some(({ id }) => id === messageId)) return;
  reconcileEditedMessage(sessionId, messageId).catch((error) =>
    log.info("a changed message can't be read:", sessionId.slice(0, 8), error),
  );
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
