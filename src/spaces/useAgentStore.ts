import { create } from "zustand";
import { persist } from "zustand/middleware";
import type { AgentRecord, CreateAgentRequest, UpdateAgentRequest } from "#protocol/api/agent.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { ApiError } from "#src/services/api.ts";
import { type ById, keepEntries, without } from "#src/services/byId.ts";
import { keyedQueue, latestOnly } from "#src/services/flow.ts";
import { pushHostTurnState } from "#src/services/hostTurnPush.ts";
import { createLogger } from "#src/services/log.ts";
import { PERSIST_KEYS, shareBetweenWindows, withPersistSafety } from "#src/services/persist.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { watchAccount } from "#src/services/watchAccount.ts";
import { AgentApiService } from "./agentApi.ts";

export type Agent = AgentRecord;

interface AgentState {
  agents: ById<Agent>;
  /** The agent that works for the person now, and gets their next new task. */
  selectedAgent: Agent | null;
  /** The agents last used, by user and organisation: colleagues who share this computer each come back to their own. */
  lastUsedAgentIds: ById<string>;
  selectAgent(agent: Agent): void;
  /**
   * Reads an agent; nothing when it can't be read. What this window knows already is answered at once, unless forced.
   */
  loadAgent(agentId: string, options?: { force?: boolean }): Promise<Agent | null>;
  /** Loads the agents in service now: colleagues make new ones. Fails like the request. */
  loadAgents(organizationId: string): Promise<void>;
  /** Creates an agent. Fails like the request. */
  createAgent(request: CreateAgentRequest): Promise<Agent>;
  /** Changes an agent. Fails like the request. */
  updateAgent(agentId: string, changes: UpdateAgentRequest): Promise<Agent>;
  /** Reads an agent anew when somebody has changed it, put it to rest or deleted it. Never fails. */
  refreshAgent(agentId: string, organizationId: string): Promise<void>;
  /** Stays with the agent of this window, or chooses whom the person last worked with in this organisation. */
  selectDefaultAgent(organizationId: string): Promise<void>;
  /** The model that the person's next new task with this agent begins with. */
  setPreferredModel(agentId: string, modelId: string): void;
}

const log = createLogger("Agent");
const selections = latestOnly();
const preferenceWrites = keyedQueue();

/** The agents that this window has met. */
export const useAgentStore = create<AgentState>()(
  persist(
    (set, get) => {
      const keep = (fresh: readonly Agent[]) =>
        set(({ agents, selectedAgent }) => ({
          agents: { ...agents, ...Object.fromEntries(fresh.map((agent) => [agent.id, agent])) },
          selectedAgent: fresh.find(({ id }) => id === selectedAgent?.id) ?? selectedAgent,
        }));

      return {
        agents: {},
        selectedAgent: null,
        lastUsedAgentIds: {},

        selectAgent(agent) {
          selections.cancel();
          set(({ agents, lastUsedAgentIds }) => ({
            agents: { ...agents, [agent.id]: agent },
            selectedAgent: agent,
            lastUsedAgentIds: { ...lastUsedAgentIds, [placeOf(agent.organization_id)]: agent.id },
          }));
        },

        async loadAgent(agentId, { force = false } = {}) {
          const known = get().agents[agentId];
          if (known && !force) return known;
          const isSameAccount = watchAccount();
          try {
            const agent = await AgentApiService.getAgent(agentId);
            if (!isSameAccount()) return null;
            keep([agent]);
            return agent;
          } catch (error) {
            log.error("Failed to load Agent:", agentId, error);
            return null;
          }
        },

        async loadAgents(organizationId) {
          const isSameAccount = watchAccount();
          const listed = await AgentApiService.listAgents(organizationId);
          if (!isSameAccount()) return;
          // whoever isn't listed any more rests, or has gone
          const gone = agentsOf(organizationId).filter((known) => !listed.some(({ id }) => id === known.id));
          keep([...listed, ...gone.map((agent) => ({ ...agent, is_active: false }))]);
        },

        async createAgent(request) {
          const isSameAccount = watchAccount();
          const agent = await AgentApiService.createAgent(request);
          if (isSameAccount()) keep([agent]);
          return agent;
        },

        async updateAgent(agentId, changes) {
          const isSameAccount = watchAccount();
          const agent = await AgentApiService.updateAgent(agentId, changes);
          if (isSameAccount()) keep([agent]);
          return agent;
        },

        async refreshAgent(agentId, organizationId) {
          const isSameAccount = watchAccount();
          try {
            const agent = await AgentApiService.getAgent(agentId);
            if (!isSameAccount()) return;
            keep([agent]);
            if (agent.is_active || get().selectedAgent?.id !== agentId) return;
          } catch (error) {
            if (!isSameAccount()) return;
            if (!(error instanceof ApiError) || error.status !== 404)
              return log.warn("an agent stays as this window knows it:", agentId, error);
            set(({ agents }) => ({ agents: without(agents, agentId) }));
            if (get().selectedAgent?.id !== agentId) return;
          }
          // the next new task goes to somebody who works
          await get()
            .selectDefaultAgent(organizationId)
            .catch((error) => log.warn("nobody is chosen for the next task:", error));
        },

        async selectDefaultAgent(organizationId) {
          if (get().selectedAgent?.organization_id !== organizationId) set({ selectedAgent: null });
          const isLatest = selections.start();
          const agents = await AgentApiService.listAgents(organizationId);
          if (!isLatest()) return;
          keep(agents);
          // another window may have gone on with somebody else
          const wanted = [get().selectedAgent?.id, get().lastUsedAgentIds[placeOf(organizationId)]];
          const agent = wanted.map((id) => agents.find((one) => one.id === id)).find(Boolean) ?? agents[0];
          if (agent) set({ selectedAgent: agent });
        },

        setPreferredModel(agentId, modelId) {
          const agent = get().agents[agentId];
          if (!agent || agent.preferred_model_id === modelId) return;
          keep([{ ...agent, preferred_model_id: modelId }]);
          void preferenceWrites(agentId, async () => {
            // of several choices in a row only the last is worth a request
            if (get().agents[agentId]?.preferred_model_id !== modelId) return;
            await AgentApiService.updatePreferredModel(agentId, modelId);
          }).catch((error) => log.warn("Failed to persist preferred model:", error));
        },
      };
    },
    withPersistSafety<AgentState, Pick<AgentState, "lastUsedAgentIds">>({
      name: PERSIST_KEYS.agents,
      version: 1,
      partialize: ({ lastUsedAgentIds }) => ({ lastUsedAgentIds }),
    }),
  ),
);

shareBetweenWindows(useAgentStore);

/** An organisation's agents in service, as far as this window knows them; its own first. */
export function agentsOf(organizationId: string | null, known = useAgentStore.getState().agents): Agent[] {
  return Object.values(known)
    .filter((agent) => agent.organization_id === organizationId && agent.is_active)
    .sort(
      (one, other) =>
        Number(other.is_default) - Number(one.is_default) || one.created_at.localeCompare(other.created_at),
    );
}

// the host's agents read their rules and settings here
useAgentStore.subscribe(({ selectedAgent }, before) => {
  if (selectedAgent && selectedAgent !== before.selectedAgent)
    pushHostTurnState({ agent: { id: selectedAgent.id, detail: { ...selectedAgent } } });
});

registerResetAction("agents", "reset", () => {
  selections.cancel();
  useAgentStore.setState({ agents: {}, selectedAgent: null });
});
registerResetAction("agents", "organizationLost", (organizationId) => {
  useAgentStore.setState(({ agents, selectedAgent }) => ({
    agents: keepEntries(agents, (_id, agent) => agent.organization_id !== organizationId),
    selectedAgent: selectedAgent?.organization_id === organizationId ? null : selectedAgent,
  }));
});
registerResetAction("agents", "reconnected", (organizationId) =>
  useAgentStore.getState().selectDefaultAgent(organizationId),
);

const placeOf = (organizationId: string) => `${accounts().userId()}/${organizationId}`;
