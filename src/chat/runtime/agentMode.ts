import { type AgentMode, isFreerMode } from "#protocol/agent/operations.ts";
import { CHAT } from "#protocol/api/chat.ts";
import { apiService } from "#src/services/api.ts";
import { watchAccount } from "#src/services/watchAccount.ts";
import { askAgent, useBelongsElsewhere } from "./elsewhere.ts";
import { useChatStore } from "./useChatStore.ts";

/**
 * The person has chosen another mode. Whoever works in the conversation goes by it before anybody reads it, so that what
 * windows show holds. Fails with a sentence where that device can't be reached, or allows less.
 */
export async function switchAgentMode(sessionId: string, toMode: AgentMode): Promise<void> {
  const before = useChatStore.getState().getSessionById(sessionId)?.agent_mode ?? "agent";
  await askAgent(sessionId, "notifyModeSwitched", { toMode });
  try {
    await noteAgentMode(sessionId, toMode);
  } catch (error) {
    await askAgent(sessionId, "notifyModeSwitched", { toMode: before }).catch(() => undefined);
    throw error;
  }
}

/** Whether only the device on which its agent works can give the conversation this mode: it may do more there than now. */
export function useIsFreedThere(sessionId: string | null): (mode: AgentMode) => boolean {
  const session = useChatStore((state) => (sessionId ? state.getSessionById(sessionId) : undefined));
  const isElsewhere = useBelongsElsewhere(sessionId);
  // what nobody has begun yet begins as is chosen here
  const isBound = isElsewhere && Boolean(session?.message_count);
  return (mode) => isBound && isFreerMode(mode, session?.agent_mode ?? "agent");
}

/** Notes what a conversation's agent may do at all: for its next message, and for the person's other windows. */
export async function noteAgentMode(sessionId: string, agent_mode: AgentMode): Promise<void> {
  const { getSessionById } = useChatStore.getState();
  if (getSessionById(sessionId)?.agent_mode === agent_mode) return;
  const isSameAccount = watchAccount();
  await apiService.call(CHAT.UPDATE(sessionId), { method: "PUT", body: { agent_mode } });
  if (isSameAccount()) useChatStore.getState().updateSessionInCaches(sessionId, { agent_mode });
}
