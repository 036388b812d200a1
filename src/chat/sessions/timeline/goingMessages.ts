import { isQuestion, runsOfTurn } from "#protocol/agent/messages.ts";
import type { RewindKeep } from "#protocol/agent/timeline.ts";
import type { ChatMessage } from "#src/chat/runtime/types.ts";

/** The messages that a rewind takes out of the conversation: with one of a turn the whole turn, as the server has it. */
export function goingMessages(
  messages: readonly ChatMessage[],
  targetId: string,
  keep: RewindKeep,
): readonly ChatMessage[] {
  const at = messages.findIndex(({ id }) => id === targetId);
  if (at < 0) return [];
  const runs = runsOfTurn(messages, messages[at]!.agent_run_id ?? "");
  const isOfTurn = ({ id, agent_run_id: run }: ChatMessage) => id === targetId || (run && runs.has(run));
  return messages.slice(
    keep === "before" ? messages.findIndex(isOfTurn) : messages.findLastIndex(isOfTurn) + 1,
  );
}

export const hasChangedFiles = ({ diff_summary: files }: ChatMessage): boolean => (files?.changed ?? 0) > 0;

/** What people themselves have written. */
export const isOwnWord = (message: ChatMessage): boolean =>
  isQuestion(message) &&
  message.message_kind !== "hitl_interaction" &&
  message.message_kind !== "compaction_summary";
