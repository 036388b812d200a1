import type { ModelRequestOperations } from "../agent/modelRequests.ts";
import type { AgentRunOperations, InteractionAnswer } from "../agent/operations.ts";
import type { PictureOperations } from "../agent/pictures.ts";
import type { SubagentOperations } from "../agent/subagents.ts";
import type { TimelineOperations } from "../agent/timeline.ts";

export interface HostTurnState {
  agent?: { id: string; detail?: Record<string, unknown> };
  workspace?: { id: string };
}

/** What a person agrees to when an agent shall work by itself. */
export interface ConfirmedAutomation {
  id: string;
  organizationId: string;
  workspaceId: string;
  agentId: string;
  instructions: string;
}

/** The host's agent engine: its runs, and what it has to know of the person and the place they work in. */
export interface AgentEngineOperations
  extends
    AgentRunOperations,
    TimelineOperations,
    SubagentOperations,
    ModelRequestOperations,
    PictureOperations {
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
  /**
   * Notes that the person has read an automation's words, and wants an agent to follow them on this computer without
   * asking at each step.
   */
  confirmAutomation(automation: ConfirmedAutomation): Promise<{ success: boolean }>;
  /**
   * Whether the person has confirmed an automation; false where something of it was changed since, or elsewhere: then
   * its agent asks first.
   */
  isAutomationConfirmed(automation: ConfirmedAutomation): Promise<{ isConfirmed: boolean }>;
  /** Removes what the engine keeps on disk for an account in an organisation. */
  resetAccountSync(owner: {
    userId: string;
    organizationId: string;
  }): Promise<{ success: boolean; clearedFiles?: number; error?: string }>;
}
