import type { AgentMode } from "#protocol/agent/operations.ts";
import { CHAT } from "#protocol/api/chat.ts";
import { apiService } from "#src/services/api.ts";
import { watchAccount } from "#src/services/watchAccount.ts";
import { useChatStore } from "./useChatStore.ts";

/** Notes what a conversation's agent may do at all: for its next message, and for the person's other windows. */
export async function noteAgentMode(sessionId: string, agent_mode: AgentMode): Promise<void> {
  const { getSessionById } = useChatStore.getState();
  if (getSessionById(sessionId)?.agent_mode === agent_mode) return;
  const isSameAccount = watchAccount();
  await apiService.call(CHAT.UPDATE(sessionId), { method: "PUT", body: { agent_mode } });
  if (isSameAccount()) useChatStore.getState().updateSessionInCaches(sessionId, { agent_mode });
}
