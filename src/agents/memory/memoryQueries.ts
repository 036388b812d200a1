import { queryClient } from "#src/services/queryClient.ts";

/** Whose notes: those that one agent has of the person at this window. */
export interface MemoryScope {
  organizationId: string;
  agentId: string;
}

/** Everything about memory in an organisation stands below the first of these. */
export const memoryKeys = {
  organization: (organizationId: string) => ["agent-memory", organizationId] as const,
  enabled: (organizationId: string) => [...memoryKeys.organization(organizationId), "enabled"] as const,
  agent: ({ organizationId, agentId }: MemoryScope) =>
    [...memoryKeys.organization(organizationId), agentId] as const,
};

/** Reads the notes again, as another window, another device or an agent at work has changed something. */
export const reloadMemory = (organizationId: string): Promise<void> =>
  queryClient.invalidateQueries({ queryKey: memoryKeys.organization(organizationId) });
