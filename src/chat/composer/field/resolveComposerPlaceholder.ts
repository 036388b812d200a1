import { isBlock } from "#protocol/agent/messages.ts";
import type { AgentMode } from "#protocol/agent/operations.ts";
import type { ChatMessage } from "#src/chat/runtime/types.ts";

interface Circumstances {
  isApprovalPending: boolean;
  isQuestionPending: boolean;
  isBusy: boolean;
  agentMode: AgentMode;
  /** Whether the newest answer sets out a plan. */
  hasPlan: boolean;
}

/** What an empty composer says: the first that holds. */
export function resolveComposerPlaceholder(circumstances: Circumstances) {
  const { isApprovalPending, isQuestionPending, isBusy, agentMode, hasPlan } = circumstances;
  if (isApprovalPending) return "chat:input.placeholderPending";
  if (isQuestionPending) return "chat:input.placeholderAskUserPending";
  if (isBusy) return "chat:input.placeholderStreaming";
  if (agentMode === "plan" && hasPlan) return "chat:input.placeholderPlanOpen";
  return MODES[agentMode] ?? "chat:input.placeholderDefault";
}

export const endsWithPlan = (messages: readonly ChatMessage[] = []): boolean =>
  messages
    .slice(messages.findLastIndex(({ role }) => role === "user") + 1)
    .some(({ content_blocks_json: blocks }) =>
      blocks?.some((block) => isBlock(block, "tool_use") && block.name === "propose_plan"),
    );

const MODES = {
  ask: "chat:input.placeholderAsk",
  plan: "chat:input.placeholderPlan",
  group: "chat:input.placeholderGroup",
  agent: undefined,
} as const;
