import { useEffect, useMemo } from "react";
import { create } from "zustand";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import type { ById } from "#src/services/byId.ts";
import { latestOnly } from "#src/services/flow.ts";
import { keptDrafts } from "#src/services/keptDrafts.ts";
import { createLogger } from "#src/services/log.ts";
import { queryClient } from "#src/services/queryClient.ts";
import { registerStoreReset } from "#src/services/resets.ts";
import { useAgentMemoryFocusRequest } from "#src/spaces/agentMemoryFocus.ts";
import { type Agent, agentsOf, useAgentStore } from "#src/spaces/useAgentStore.ts";

/** Rules that wait to be saved. */
export interface RulesDraft {
  text: string;
  /** The rules that stood there when the person began to write. */
  base: string;
}

interface AgentsWorkbenchState {
  organizationId: string | null;
  loading: boolean;
  loadError: boolean;
  selectedAgentId: string | null;
  /** Whether the agents that rest take the place of the profile. */
  showDeactivated: boolean;
  newAgentOpen: boolean;
  /** What the person has written and not saved. */
  rulesDraftByAgentId: ById<RulesDraft | null>;
  /** The note that somebody wants to see. */
  focusMemoryId: string | null;
  /** The request's number: another one each time that somebody wants to see a note, also the same. */
  focusNonce: number;

  setOrganizationId(organizationId: string | null): void;
  setSelectedAgentId(agentId: string | null): void;
  setShowDeactivated(showDeactivated: boolean): void;
  setNewAgentOpen(newAgentOpen: boolean): void;
  setRulesDraft(agentId: string, draft: RulesDraft | null): void;
  /** What the window knows shows meanwhile. Never fails: a failure stands in `loadError`. */
  loadAgents(): Promise<void>;
  applyMemoryFocus(): void;
}

/** The first part of the key under which queries keep what an agent did lately. */
export const ACTIVITIES = "agent-activities";

const log = createLogger("AgentsWorkbench");
const loads = latestOnly();
const drafts = keptDrafts<RulesDraft>("agent-rules");

/** What the page with the organisation's agents shows. The agents themselves are in `useAgentStore`. */
export const useAgentsWorkbenchStore = create<AgentsWorkbenchState>()((set, get) => ({
  organizationId: null,
  loading: false,
  loadError: false,
  selectedAgentId: null,
  showDeactivated: false,
  newAgentOpen: false,
  rulesDraftByAgentId: {},
  focusMemoryId: null,
  focusNonce: 0,

  setOrganizationId(organizationId) {
    if (organizationId === get().organizationId) return;
    loads.cancel();
    set({ ...get(), ...EMPTY, organizationId, loading: organizationId !== null });
  },

  setSelectedAgentId: (selectedAgentId) =>
    set({ selectedAgentId, showDeactivated: false, focusMemoryId: null }),
  setShowDeactivated: (showDeactivated) => set({ showDeactivated }),
  setNewAgentOpen: (newAgentOpen) => set({ newAgentOpen }),

  setRulesDraft(agentId, draft) {
    drafts.keep(agentId, draft);
    set(({ rulesDraftByAgentId }) => ({ rulesDraftByAgentId: { ...rulesDraftByAgentId, [agentId]: draft } }));
  },

  async loadAgents() {
    const { organizationId } = get();
    const isLatest = loads.start();
    if (!organizationId) return set({ loading: false, loadError: false });
    set({ loading: true, loadError: false });
    try {
      await useAgentStore.getState().loadAgents(organizationId);
      if (isLatest()) set({ loading: false });
    } catch (error) {
      if (!isLatest()) return;
      log.warn("AI分身列表加载失败", organizationId, error);
      set({ loading: false, loadError: agentsOf(organizationId).length === 0 });
    }
  },

  applyMemoryFocus() {
    const { nonce, agentId, memoryId, clear } = useAgentMemoryFocusRequest.getState();
    if (nonce === 0) return;
    if (agentId) {
      // one that isn't known yet may be with the next load
      if (!agentsOf(get().organizationId).some(({ id }) => id === agentId)) return;
      get().setSelectedAgentId(agentId);
    }
    set({ focusMemoryId: agentId ? memoryId : null, focusNonce: nonce });
    clear();
  },
}));

const EMPTY = {
  loadError: false,
  selectedAgentId: null,
  showDeactivated: false,
  newAgentOpen: false,
  rulesDraftByAgentId: {},
  focusMemoryId: null,
};

registerStoreReset("agents-workbench", useAgentsWorkbenchStore);

/** Brings the page to the organisation that the window works in, and to the note that somebody wants to see. */
export function useFollowedAgents(isInSight: boolean): void {
  const organizationId = useOrganizationStore((state) => state.getEffectiveOrganizationId());
  const agents = useAgentList();
  const nonce = useAgentMemoryFocusRequest((state) => state.nonce);
  useEffect(() => {
    if (!isInSight) return;
    const { setOrganizationId, loadAgents } = useAgentsWorkbenchStore.getState();
    setOrganizationId(organizationId);
    void loadAgents();
    // the person has worked elsewhere meanwhile
    void queryClient.invalidateQueries({ queryKey: [ACTIVITIES] });
  }, [organizationId, isInSight]);
  useEffect(() => useAgentsWorkbenchStore.getState().applyMemoryFocus(), [agents, nonce]);
}

/** The agents in service, the organisation's own first. */
export function useAgentList(): readonly Agent[] {
  const organizationId = useAgentsWorkbenchStore((state) => state.organizationId);
  const known = useAgentStore((state) => state.agents);
  return useMemo(() => agentsOf(organizationId, known), [organizationId, known]);
}

/** The one that the person has chosen, while it is there, else the first. */
export function useSelectedAgent(): Agent | undefined {
  const agents = useAgentList();
  const selectedId = useAgentsWorkbenchStore((state) => state.selectedAgentId);
  return agents.find(({ id }) => id === selectedId) ?? agents[0];
}

/** The draft of what one person asks of the agent. */
export const personalDraftId = (agentId: string) => `personal:${agentId}`;

/** The rules that wait to be saved, also from an earlier time; null where there are none. */
export const useRulesDraft = (agentId: string): RulesDraft | null =>
  useAgentsWorkbenchStore(({ rulesDraftByAgentId }) =>
    agentId in rulesDraftByAgentId ? rulesDraftByAgentId[agentId]! : (drafts.read(agentId) ?? null),
  );
