/*
 * Turns the events of an agent's reply into updates of one message: each is built onto the message
 * held under the same reference, if there is one, and given to the store. A failed reply also
 * makes the store load the conversation's agent replies.
 */
import { type AgentReplyEvent, type AgentReplyStage, buildAgentReplyMessage } from "../model/agentReply.ts";
import { useIMStore } from "../useIMStore.ts";

const STAGES: Record<string, AgentReplyStage> = {
  "im.agent.message.progress": "progress",
  "im.agent.message.stream": "stream",
  "im.agent.message.final": "final",
  "im.agent.message.error": "error",
};

export const agentReplyStage = (type: string): AgentReplyStage | undefined => STAGES[type];

export function handleAgentReplyEvent(
  conversationId: string,
  stage: AgentReplyStage,
  event: AgentReplyEvent,
): void {
  const reference = typeof event.message_ref === "string" ? event.message_ref.trim() : "";
  // An event that names no conversation counts for the one it came by; one that names another is
  // dropped.
  if (!reference || (event.conversation_id && event.conversation_id !== conversationId)) return;

  const { messages, onAgentReply, loadAgentReplies } = useIMStore.getState();
  const held = messages[conversationId]?.find(({ metadata }) => metadata.message_ref === reference);
  const message = buildAgentReplyMessage(held, stage, event);
  if (!message) return;
  onAgentReply(message);
  if (stage === "error" || message.metadata.agent_progress?.stage === "failed")
    void loadAgentReplies(conversationId);
}
