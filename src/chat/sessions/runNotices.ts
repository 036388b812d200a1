import type { RunState } from "#protocol/api/chat.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { notificationEmitter } from "#src/notifications/notificationEmitter.ts";
import i18n from "#src/services/i18n.ts";

/** Tells of an agent that has come to an end while the person looked elsewhere. What they stopped, they know of. */
export function tellRunEnd(sessionId: string, { status }: RunState): void {
  const title = titleOf(status);
  const { currentSessionId, getSessionById } = useChatStore.getState();
  if (!title || (currentSessionId === sessionId && document.hasFocus())) return;
  const session = getSessionById(sessionId);
  notificationEmitter.agentEnded({
    title,
    body: session?.title ?? "",
    sessionId,
    organizationId: session?.organization_id,
  });
}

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
