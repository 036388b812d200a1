/*
 * Records on a conversation's messages how a failed or aborted run ended. It looks for the run's
 * last assistant message, creates one if a failure has none, and then merges the error details
 * into it. A result without an error, or a session whose messages aren't loaded, changes nothing.
 */
import type { RunResult } from "#protocol/agent/events.ts";
import type { MessageErrorInfo } from "#protocol/agent/messages.ts";
import type { ChatMessage } from "../types.ts";
import { useChatStore } from "../useChatStore.ts";

/**
 * A turn's last word on itself. Its failure stands on its last message, or on one of its own when the agent said
 * nothing.
 */
export function finalizeTurnOnDone(sessionId: string, result: RunResult): void {
  const { messagesBySessionId, ensureAssistantMessage, patchMessageById } = useChatStore.getState();
  const messages = messagesBySessionId[sessionId];
  if (!result.error || !messages) return;
  const isAborted = result.error_class === "ABORT";
  const last = messages.findLast((message) => isOfRun(message, result));
  // An abort before the agent said anything leaves no trace; only real failures get a message of
  // their own.
  if (!last && isAborted) return;

  const id = last?.id ?? result.message_id ?? crypto.randomUUID();
  if (!last)
    ensureAssistantMessage(sessionId, {
      id,
      role: "assistant",
      content: "",
      created_at: new Date().toISOString(),
      message_kind: "llm",
      agent_run_id: result.run_id,
    });
  const error = errorOf(result, isAborted);
  // The message's existing details are spread last, so they win over those of the result, which
  // only fill gaps.
  patchMessageById(sessionId, id, (message) => ({
    ...message,
    error_info_json: { ...error, ...message.error_info_json },
  }));
}

/**
 * Questions to the person are passed over, even when they belong to the same run.
 */
const isOfRun = (message: ChatMessage, { message_id, run_id }: RunResult) =>
  message.role === "assistant" &&
  message.message_kind !== "hitl_interaction" &&
  (message.id === message_id || message.agent_run_id === run_id);

/**
 * An aborted run keeps its class and category but not its error text.
 */
function errorOf(result: RunResult, isAborted: boolean): MessageErrorInfo {
  const { error_class, error_category, error_message, suggested_action, error_extras } = result;
  return {
    ...(error_class && { error_class }),
    ...(error_category && { category: error_category }),
    ...(error_message && !isAborted && { error_message }),
    ...(suggested_action && { suggested_action }),
    ...(error_extras && { error_extras }),
    ...(isAborted
      ? { aborted: true, partial_reason: "aborted" }
      : { partial_reason: "message_stop_fallback" }),
  };
}
