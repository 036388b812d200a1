/*
 * Turns calls about agents into requests through `apiService.call` and takes the lists out of
 * their replies. It keeps no state between calls. Failures reach the caller, except that of the
 * second template catalog, which counts as empty.
 */
import { APP } from "#protocol/api/app.ts";
import {
  AGENT,
  type AgentActivity,
  type AgentRecord,
  type AgentTemplate,
  type CreateAgentRequest,
  ORGANIZATION_AGENT,
  type UpdateAgentRequest,
} from "#protocol/api/agent.ts";
import { ORGANIZATION } from "#protocol/api/organization.ts";
import { apiService } from "#src/services/api.ts";

/** How long an agent's name may be for the server. */
export const AGENT_NAME_LENGTH = 100;
export const AGENT_RULES_LENGTH = 20_000;

/**
 * The server has to grant pages of this size: if it gave fewer, the first page would already pass
 * for the last.
 */
const PAGE_SIZE = 500;

export const AgentApiService = {
  /** All agents of an organisation, however many there are. */
  async listAgents(organizationId: string): Promise<AgentRecord[]> {
    const listed = new Array<AgentRecord>();
    for (let page = 1; ; page++) {
      const query = { page, page_size: PAGE_SIZE };
      const { agents } = await apiService.call(ORGANIZATION_AGENT.LIST(organizationId), { query });
      listed.push(...agents);
      // A page that isn't full is the last. 1,200 agents take three requests; exactly 1,000 take
      // three as well, the third being empty.
      if (agents.length < PAGE_SIZE) return listed;
    }
  },

  /** The agents that rest. */
  listDeactivated: async (organizationId: string): Promise<AgentRecord[]> =>
    (await apiService.call(ORGANIZATION.DEACTIVATED_AGENTS(organizationId))).agents,

  async listTemplates(): Promise<AgentTemplate[]> {
    // Both requests run at the same time. If the first fails, the whole call fails.
    const [own, others] = await Promise.all([
      apiService.call(AGENT.TEMPLATES),
      // a catalog that can't be reached takes nothing away
      apiService.call(APP.AGENT_TEMPLATES).catch(() => ({ templates: [] })),
    ]);
    // Nothing is merged: a template that both lists have appears twice.
    return [...own.templates, ...others.templates];
  },

  getAgent: (agentId: string): Promise<AgentRecord> => apiService.call(AGENT.DETAIL(agentId)),

  createAgent: (agent: CreateAgentRequest): Promise<AgentRecord> =>
    apiService.call(AGENT.CREATE, { body: agent }),

  updateAgent: (agentId: string, changes: UpdateAgentRequest): Promise<AgentRecord> =>
    apiService.call(AGENT.UPDATE(agentId), { method: "PUT", body: changes }),

  // Without options the skill isn't limited to the person who asks.
  attachSkill: (agentId: string, skill_canonical_key: string, { onlyForMe = false } = {}) =>
    apiService.call(AGENT.ATTACH_SKILL(agentId), {
      body: { skill_canonical_key, only_for_me: onlyForMe },
    }),

  // Despite the endpoint's name, the agent can come back through `reactivate`; `deletePermanently`
  // has an endpoint of its own.
  deactivate: (agentId: string) => apiService.call(AGENT.DELETE(agentId), { method: "DELETE" }),

  reactivate: (agentId: string): Promise<AgentRecord> =>
    apiService.call(AGENT.REACTIVATE(agentId), { method: "POST" }),

  deletePermanently: (agentId: string) =>
    apiService.call(AGENT.PERMANENT_DELETE(agentId), { method: "DELETE" }),

  listActivities: async (agentId: string, limit: number): Promise<AgentActivity[]> =>
    (await apiService.call(AGENT.ACTIVITIES(agentId), { query: { limit } })).activities,

  /** Sets the model that the person who asks prefers for this agent. */
  updatePreferredModel: (agentId: string, modelId: string): Promise<AgentRecord> =>
    apiService.call(AGENT.PREFERRED_MODEL(agentId), { method: "PATCH", body: { model_id: modelId } }),
};
