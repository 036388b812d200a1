import { AGENT, type AgentRecord, type CreateAgentRequest, ORGANIZATION_AGENT } from "#protocol/api/agent.ts";
import { apiService } from "#src/services/api.ts";

export const AgentApiService = {
  listAgents: async (organizationId: string): Promise<AgentRecord[]> =>
    (await apiService.call(ORGANIZATION_AGENT.LIST(organizationId))).agents,

  getAgent: (agentId: string): Promise<AgentRecord> => apiService.call(AGENT.DETAIL(agentId)),

  createAgent: (agent: CreateAgentRequest): Promise<AgentRecord> =>
    apiService.call(AGENT.CREATE, { body: agent }),

  /** Of the person who asks, for this agent. */
  updatePreferredModel: (agentId: string, modelId: string): Promise<AgentRecord> =>
    apiService.call(AGENT.PREFERRED_MODEL(agentId), { method: "PATCH", body: { model_id: modelId } }),
};
