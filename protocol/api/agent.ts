import type { ChatSession } from "./chat.ts";
import { get, patch, post, put, remove } from "./path.ts";
import type { ProjectTaskRecord } from "./projectTask.ts";
import type { AttachSkillRequest, CarriedSkill } from "./skills.ts";

/** Agents, what they may do by themselves, and the agents of an organisation. */
export const AGENT = {
  CREATE: post<AgentRecord, CreateAgentRequest>`/context/agents`,
  DETAIL: (agentId: string) => get<AgentRecord>`/context/agents/${agentId}`,
  UPDATE: (agentId: string) => put<AgentRecord, UpdateAgentRequest>`/context/agents/${agentId}`,
  /** Puts an agent out of service; it can come back. */
  DELETE: (agentId: string) => remove`/context/agents/${agentId}`,
  PERMANENT_DELETE: (agentId: string) => remove`/context/agents/${agentId}/permanent`,
  REACTIVATE: (agentId: string) => post<AgentRecord>`/context/agents/${agentId}/reactivate`,
  /** The model that the person who asks prefers for this agent. */
  PREFERRED_MODEL: (agentId: string) =>
    patch<AgentRecord, { model_id: string | null }>`/context/agents/${agentId}/preferred-model`,
  /**
   * The skills that the agent carries for the person who asks: who may change the agent decides for everybody who works
   * with it.
   */
  SKILLS: (agentId: string) => get<{ skills: CarriedSkill[] }>`/context/agents/${agentId}/skills`,
  ATTACH_SKILL: (agentId: string) =>
    post<CarriedSkill, AttachSkillRequest>`/context/agents/${agentId}/skills`,
  UPDATE_SKILL: (agentId: string, skillKey: string) =>
    patch<CarriedSkill, { enabled: boolean }>`/context/agents/${agentId}/skills/${skillKey}`,
  DETACH_SKILL: (agentId: string, skillKey: string) => remove`/context/agents/${agentId}/skills/${skillKey}`,
  /** What new agents can begin as. */
  TEMPLATES: get<{ templates: AgentTemplate[] }>`/context/agent-templates`,
  /** What the person who asks has done with the agent, the newest first. */
  ACTIVITIES: (agentId: string) =>
    get<{ activities: AgentActivity[] }, { limit?: number }>`/context/agents/${agentId}/activities`,
} as const;

/** Told to all members: an agent was made, changed, put to rest, woken or deleted. */
export const AGENT_EVENT = { CHANGED: "agents_changed" } as const;

export interface AgentsChangedPayload {
  organization_id: string;
  agent_id: string;
}

export const ORGANIZATION_AGENT = {
  /** The agents in service, the organisation's own first. */
  LIST: (organizationId: string) =>
    get<AgentList, AgentQuery>`/context/organizations/${organizationId}/agents`,
} as const;

export interface AgentRecord {
  id: string;
  organization_id: string;
  name: string;
  description: string;
  /** The agent's picture as "preset:<name>", or nothing. */
  avatar: string;
  /** The template of which the agent was made. */
  template_id: string | null;
  /** Who made the agent; null for the organisation's own. */
  user_id: string | null;
  /** Whether it is the agent that every organisation has, and that can't be taken away. */
  is_default: boolean;
  is_active: boolean;
  /** Free settings by area, such as "memory" or "capabilities". */
  agent_config: Record<string, unknown>;
  /** The agent's rules for everybody who works with it. */
  custom_rules: string;
  /** The rules that the person who asks has for the agent; this and the next belong to them alone. */
  personal_rules: string;
  preferred_model_id: string | null;
  created_at: string;
  updated_at: string;
}

/** Stands for the person's own name within a template's; no agent may be called so. */
export const NICKNAME_TOKEN = "{{nickname}}";

export interface AgentTemplate {
  id: string;
  /** May hold "{{nickname}}", in whose place the person's own stands. */
  name: string;
  avatar: string;
  description: string;
  custom_rules: string;
  skill_keys: string[];
}

/** A conversation, or a task of a project with all conversations about it. */
export type AgentActivity =
  | { kind: "chat"; session: AgentActivitySession }
  | { kind: "project_task"; task: ProjectTaskRecord; organization_id: string; project_name: string };

export type AgentActivitySession = Pick<
  ChatSession,
  | "id"
  | "title"
  | "status"
  | "organization_id"
  | "space_id"
  | "agent_id"
  | "created_at"
  | "last_message_at"
  | "message_count"
  | "last_message_preview"
  | "run_state"
  | "has_unread_reply"
> & { space_name: string | null };

export interface AgentList {
  agents: AgentRecord[];
  total: number;
}

export type AgentQuery = { page?: number; page_size?: number };

export interface CreateAgentRequest {
  organization_id: string;
  name: string;
  template_id?: string;
  description?: string;
  avatar?: string;
  agent_config?: Record<string, unknown>;
  custom_rules?: string;
}

export interface UpdateAgentRequest {
  name?: string;
  description?: string;
  avatar?: string;
  /** The areas of settings to replace; null takes one away. */
  agent_config?: Record<string, unknown>;
  custom_rules?: string;
  /** The rules as their writer last saw them. Where somebody else has written since, nothing is changed. */
  rules_before?: string;
  personal_rules?: string;
}
