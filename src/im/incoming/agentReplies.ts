import { registerResetAction } from "#src/services/resets.ts";
import { type AgentReplyEvent, type AgentReplyStage, buildAgentReplyMessage } from "../agentReply.ts";
import type { IMMessage } from "../messages.ts";
import { useIMStore } from "../useIMStore.ts";
import { attemptOf } from "./message.ts";

const STAGES: Record<string, AgentReplyStage> = {
  "im.agent.message.progress": "progress",
  "im.agent.message.stream": "stream",
  "im.agent.message.final": "final",
  "im.agent.message.error": "error",
};

/** By message reference: the last attempt that has ended. Pieces of it that arrive later are left out. */
const endedAttempts = new Map<string, number>();

export const agentReplyStage = (type: string): AgentReplyStage | undefined => STAGES[type];

export function receiveAgentReply(
  conversationId: string,
  stage: AgentReplyStage,
  event: AgentReplyEvent,
): void {
  const reference = typeof event.message_ref === "string" ? event.message_ref.trim() : "";
  if (!reference || (event.conversation_id && event.conversation_id !== conversationId)) return;
  const attempt = Number(event.attempt) || 0;
  const isUnderWay = stage === "progress" || stage === "stream";
  if (isUnderWay && attempt <= (endedAttempts.get(reference) ?? -1)) return;

  const { messages, onRealtimeMessage, loadAgentReplies } = useIMStore.getState();
  const held = messages[conversationId]?.find(({ metadata }) => metadata.message_ref === reference);
  const message = buildAgentReplyMessage(held, stage, event);
  if (!message) return;
  if (!isUnderWay) endedAttempts.set(reference, attempt);
  onRealtimeMessage(conversationId, message, { incrementUnread: false });
  if (stage === "error" || message.metadata.agent_progress?.stage === "failed")
    void loadAgentReplies(conversationId);
}

/** An agent's answer that came as a whole message. */
export function noteEndedReply(message: IMMessage): void {
  const { message_ref: reference, agent_session_ref: session } = message.metadata;
  if (reference && session && message.content) endedAttempts.set(reference, attemptOf(message));
}

registerResetAction("agent-replies", "reset", () => endedAttempts.clear());
