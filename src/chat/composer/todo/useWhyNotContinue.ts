/*
 * Weighs up the composer, the chat store, the waiting messages and the connection, and gives back
 * one translated sentence or null. A draft is reported before all else; the other hindrances share
 * one text.
 */
import { useTranslation } from "react-i18next";
import { isBlank, useComposerContent } from "#src/chat/runtime/composerState.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { useConnectionStateStore } from "#src/realtime/connectionState.ts";
import { useWaitingMessages } from "../queue/sendQueuePanel.tsx";

/** Why the agent can't go on with its tasks at a press; null when it can. */
export function useWhyNotContinue(scopeKey: string, sessionId: string | null): string | null {
  const { t } = useTranslation("chat");
  const id = sessionId ?? "";
  const hasDraft = !useComposerContent(scopeKey, isBlank);
  const isWaiting = useWaitingMessages(sessionId).length > 0;
  const isConnected = useConnectionStateStore(({ phase }) => phase === "connected");
  // The selector yields a plain boolean, so this subscription renders again only when the answer
  // flips, not when one approval replaces another.
  const isOccupied = useChatStore(
    (state) =>
      state.sendInFlightBySessionId[id] === true ||
      Boolean(state.pendingApprovalBySessionId[id] ?? state.pendingAskUserBySessionId[id]),
  );
  if (hasDraft) return t("card.todoContinueDraft", "输入框中有待发送内容，请先发送或清空后再继续任务");
  if (isOccupied || isWaiting || !isConnected)
    return t("card.todoContinueUnavailable", "请先处理当前等待事项，并确认连接正常后再继续任务");
  return null;
}
