import type { AgentMode, ApprovalMode } from "#protocol/agent/operations.ts";
import type { ById } from "#src/services/byId.ts";
import type { SliceAccess } from "./slice.ts";

/** What agents may do. Telling the host and the server is the matter of whoever lets people choose. */
export interface ModesSlice {
  agentMode: AgentMode;
  /** For sessions without a mode of their own. */
  approvalMode: ApprovalMode;
  approvalModeBySessionId: ById<ApprovalMode>;

  writeAgentMode(mode: AgentMode): void;
  writeApprovalMode(mode: ApprovalMode, sessionId?: string): void;
}

export function modesSlice({ set }: SliceAccess): ModesSlice {
  return {
    agentMode: "agent",
    approvalMode: "always_ask",
    approvalModeBySessionId: {},

    writeAgentMode: (agentMode) => set({ agentMode }),
    writeApprovalMode: (mode, sessionId) =>
      set(({ approvalModeBySessionId }) =>
        sessionId
          ? { approvalModeBySessionId: { ...approvalModeBySessionId, [sessionId]: mode } }
          : { approvalMode: mode },
      ),
  };
}
