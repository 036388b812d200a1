import type { RunState } from "#protocol/api/chat.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { notificationEmitter } from "#src/notifications/notificationEmitter.ts";
import { delay } from "#src/services/flow.ts";
import i18n from "#src/services/i18n.ts";
import { READ_ELSEWHERE_MS } from "./constants.ts";

/**
 * Tells of an agent that has come to an end while the person looked elsewhere. What they stopped, they know of, and
 * what another window has on screen is read by now.
 */
export async function tellRunEnd(sessionId: string, { status }: RunState): Promise<void> {
  const title = titleOf(status);
  if (!title || isWatched(sessionId)) return;
  await delay(READ_ELSEWHERE_MS);
  const session = useChatStore.getState().getSessionById(sessionId);
  if (!session || isWatched(sessionId) || (status === "completed" && !session.has_unread_reply)) return;
  notificationEmitter.agentEnded({
    title,
    body: session.title,
    sessionId,
    organizationId: session.organization_id,
  });
}

const isWatched = (sessionId: string) =>
  useChatStore.getState().currentSessionId === sessionId && document.hasFocus();

function titleOf(status: RunState["status"]): string | null {
  switch (status) {
    case "completed":
      return i18n.t("chat:notification.runCompleted", "Agent 已完成任务");
    case "failed":
      return i18n.t("chat:notification.runFailed", "Agent 没能完成任务");
    case "interrupted":
      return i18n.t("chat:notification.runInterrupted", "Agent 的任务中断了");
    default:
      return null;
  }
}
