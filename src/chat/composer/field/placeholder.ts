import type { AgentMode } from "#protocol/agent/operations.ts";

interface Circumstances {
  isApprovalPending: boolean;
  isQuestionPending: boolean;
  /** Its workspace lies on another device, which alone takes messages. */
  isElsewhere: boolean;
  isBusy: boolean;
  agentMode: AgentMode;
}

/** What an empty composer says: the first that holds. */
export function placeholderKey(circumstances: Circumstances) {
  const { isApprovalPending, isQuestionPending, isElsewhere, isBusy, agentMode } = circumstances;
  if (isElsewhere) return "chat:input.placeholderElsewhere";
  if (isApprovalPending) return "chat:input.placeholderPending";
  if (isQuestionPending) return "chat:input.placeholderAskUserPending";
  if (isBusy) return "chat:input.placeholderStreaming";
  return MODES[agentMode] ?? "chat:input.placeholderDefault";
}

const MODES = {
  ask: "chat:input.placeholderAsk",
  plan: "chat:input.placeholderPlan",
  group: "chat:input.placeholderGroup",
  agent: undefined,
} as const;
