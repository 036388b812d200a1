import { useAgentStore } from "#src/spaces/useAgentStore.ts";
import { useConnections } from "./data/queries.ts";

/** Whether the agent at work can search the web by one of its connectors. */
export function useHasSearchConnector(): boolean {
  const agentId = useAgentStore((state) => state.selectedAgent?.id);
  const { data = [] } = useConnections();
  return data.some(
    ({ enabled, attachedAgentIds, lastProbe }) =>
      enabled &&
      attachedAgentIds.some((id) => id === agentId) &&
      lastProbe?.tools.some(({ name }) => /search/i.test(name)),
  );
}
