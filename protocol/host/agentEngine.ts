import type { ModelRequestOperations } from "../agent/modelRequests.ts";
import type { AgentRunOperations, InteractionAnswer } from "../agent/operations.ts";
import type { SubagentOperations } from "../agent/subagents.ts";
import type { TimelineOperations } from "../agent/timeline.ts";

export interface HostTurnState {
  agent?: { id: string; detail?: Record<string, unknown> };
  workspace?: { id: string };
}

/** The host's agent engine: its runs, and what it has to know of the person and the place they work in. */
export interface AgentEngineOperations
  extends AgentRunOperations, TimelineOperations, SubagentOperations, ModelRequestOperations {
  initCapabilityIdentity(request: { reason: string; organizationId?: string }): Promise<{ success: boolean }>;
  upsertHostTurnState(state: HostTurnState): Promise<{ success: boolean }>;
  /** Answers the agent's proposal to go on in another mode, and switches when the person agrees. */
  executeModeSwitch(request: {
    sessionId: string;
    proposalId: string;
    outcome: "approved" | "cancelled";
  }): Promise<InteractionAnswer>;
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
