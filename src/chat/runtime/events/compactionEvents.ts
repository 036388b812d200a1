import type { CompactionNotice } from "#protocol/agent/events.ts";
import i18n from "#src/services/i18n.ts";
import { removeStatusLine, writeStatusLine } from "../statusLine.ts";
import { useChatStore } from "../useChatStore.ts";

/** A summary takes the place of older messages, for the agent alone: people read on in all of them. */
export function handleCompactionEvent(sessionId: string, { phase, message }: CompactionNotice): void {
  if (phase === "start")
    return writeStatusLine(sessionId, {
      text: i18n.t("chat:agentSteps.compactionInProgress", "正在压缩对话…"),
      isRunning: true,
    });
  removeStatusLine(sessionId);
  const { messagesBySessionId, updateSessionMessages } = useChatStore.getState();
  const isKnown = messagesBySessionId[sessionId]?.some(({ id }) => id === message?.id) !== false;
  if (message && !isKnown) updateSessionMessages(sessionId, (messages) => [...messages, message]);
}
