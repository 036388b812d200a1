import { isBlock, isQuestion, runsOfTurn } from "#protocol/agent/messages.ts";
import type { RewindKeep } from "#protocol/agent/timeline.ts";
import { getToolCardDefinition } from "#src/chat/runtime/toolCards.tsx";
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

/** Automations and other helpers that agents have made here, by their names: no rewind ends them. */
export function namesOfOutlasting(messages: readonly ChatMessage[]): string[] {
  const blocks = messages.flatMap(({ content_blocks_json: blocks = [] }) => blocks);
  const made = new Set(
    blocks.flatMap((block) => (isBlock(block, "tool_result") && !block.is_error ? block.tool_use_id : [])),
  );
  const names = blocks.flatMap((block) => {
    if (!isBlock(block, "tool_use") || !made.has(block.id)) return [];
    const card = getToolCardDefinition(block.name);
    return (card?.outlastsRewind && card.compactSummary?.(block.input, {})) || [];
  });
  return [...new Set(names)];
}

/** What people themselves have written. */
export const isOwnWord = (message: ChatMessage): boolean =>
  isQuestion(message) &&
  message.message_kind !== "hitl_interaction" &&
  message.message_kind !== "compaction_summary";
