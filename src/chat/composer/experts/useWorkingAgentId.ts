import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { useDraftMessageStore } from "#src/chat/sessions/useDraftMessageStore.ts";
import { useAgentStore } from "#src/spaces/useAgentStore.ts";
import type { WritingPlace } from "../controls/turnModel.ts";

/** The agent to whom the next message goes. */
export function useWorkingAgentId({ scopeKey, sessionId }: WritingPlace): string | null {
  const ofSession = useChatStore((state) => state.getSessionById(sessionId ?? "")?.agent_id);
  const ofDraft = useDraftMessageStore((state) => state.draftMessages[scopeKey]?.agentId);
  const selected = useAgentStore((state) => state.selectedAgent?.id);
  return (sessionId ? ofSession : (ofDraft ?? selected)) ?? null;
}
