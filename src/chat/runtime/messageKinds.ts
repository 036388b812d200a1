import { isRecord } from "#src/bridge/values.ts";
import { blocksOf } from "./messageBlocks.ts";
import type { ChatMessage } from "./types.ts";

/** Which messages a person sees. Others travel in the same list, for the agent alone: the host says so, never their text. */

/** Tells the agent that work in the background has ended: the person reads one line of it. */
export const isPushNotification = ({ role, metadata }: ChatMessage): boolean =>
  role !== "assistant" && metadata?.triggered_by === "push-notification";

/** Whether older context was condensed in this message. */
export const isCompactionSummary = ({ message_kind }: ChatMessage): boolean =>
  message_kind === "compaction_summary";

export function isVisibleSystemMessage(message: ChatMessage): boolean {
  const { role, metadata = {} } = message;
  if (role !== "system" || isPushNotification(message) || isCompactionSummary(message)) return true;
  if (metadata.kind === "plan_proposal") return isRecord(metadata["plan_proposal"]);
  return metadata.source === "manual_compact_status" && metadata.status === "running";
}

/** The run was stopped before the agent had said anything. */
export function isEmptyInterruptedMessage(message: ChatMessage): boolean {
  const { role, content, stop_reason, error_info_json: error, metadata } = message;
  if (role !== "assistant" || content?.trim()) return false;
  const wasStopped = stop_reason === "aborted" || error?.aborted === true || metadata?.aborted === true;
  return wasStopped && blocksOf(message).length === 0;
}
