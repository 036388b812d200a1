import type { AgentMode } from "#protocol/agent/operations.ts";
import type { SliceAccess } from "./slice.ts";

/** What agents may do at all. How much of it without asking: useApprovalModeStore.ts. */
export interface ModesSlice {
  /** For sessions without a mode of their own. */
  agentMode: AgentMode;
  writeAgentMode(mode: AgentMode): void;
}

export const modesSlice = ({ set }: SliceAccess): ModesSlice => ({
  agentMode: "agent",
  writeAgentMode: (agentMode) => set({ agentMode }),
});
