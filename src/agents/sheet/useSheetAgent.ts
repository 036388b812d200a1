import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { useAgentSettingsSheetStore } from "#src/spaces/useAgentSettingsSheetStore.ts";
import { type Agent, useAgentStore } from "#src/spaces/useAgentStore.ts";

/** Who works in the conversation from which the sheet was opened; elsewhere the one that the person has chosen. */
export function useSheetAgent(): Agent | null {
  const sessionId = useAgentSettingsSheetStore((state) => state.sessionId);
  const agentId = useChatStore((state) => state.getSessionById(sessionId ?? "")?.agent_id);
  return useAgentStore(({ agents, selectedAgent }) => agents[agentId ?? ""] ?? selectedAgent);
}
