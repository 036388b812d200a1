export interface HostTurnState {
  agent?: { id: string; detail?: Record<string, unknown> };
  workspace?: { id: string };
}

export type ApprovalMode = "always_ask" | "auto" | "full_access";

export interface AgentEngineOperations {
  initCapabilityIdentity(request: { reason: string; organizationId?: string }): Promise<{ success: boolean }>;
  upsertHostTurnState(state: HostTurnState): Promise<{ success: boolean }>;
  notifyApprovalModeChanged(change: {
    sessionId: string;
    approvalMode: string;
  }): Promise<{ success: boolean; applied?: boolean }>;
  executeModeSwitch(request: {
    sessionId: string;
    proposalId: string;
    outcome: "approved" | "cancelled";
  }): Promise<{ success: boolean }>;
  notifyModeSwitched(change: {
    sessionId: string;
    toMode: string;
    fromMode?: string;
  }): Promise<{ success: boolean }>;
  invalidateAgentConfigCache(scope?: {
    agentId?: string;
    workspaceId?: string;
  }): Promise<{ success: boolean }>;
  /** Removes what the engine keeps on disk for an account in an organisation. */
  resetAccountSync(owner: {
    userId: string;
    organizationId: string;
  }): Promise<{ success: boolean; clearedFiles?: number; error?: string }>;
}
