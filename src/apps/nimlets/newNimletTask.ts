/*
 * Starts a new chat session in a workspace and sends a ready-made prompt as its first message. The
 * order matters: the server creates the session, the chat store learns of it, the chat enters it,
 * and only then is the message sent.
 */
import { CHAT } from "#protocol/api/chat.ts";
import { chatActions } from "#src/chat/runtime/chatActions.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { apiService } from "#src/services/api.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { useAgentStore } from "#src/spaces/useAgentStore.ts";
import { toast } from "#src/ui/toast.tsx";

const log = createLogger("Nimlets");

/** Has the agent ask the person what a new Nimlet shall do, in a task of its own. */
export async function startNimletTaskSession(spaceId: string): Promise<void> {
  // Without a prompt or a selected organization nothing happens, and nothing is shown.
  const prompt = i18n.t("nimlets:empty.agentPrompt").trim();
  const organization = useOrganizationStore.getState().selectedOrganization;
  if (!prompt || !organization) return;
  // The selected agent may belong to another organization; then null is sent in its place.
  const { selectedAgent } = useAgentStore.getState();
  try {
    const session = await apiService.call(CHAT.QUICK_START, {
      body: {
        organization_id: organization.id,
        agent_id: selectedAgent?.organization_id === organization.id ? selectedAgent.id : null,
        workspace_id: spaceId,
        draft_message_id: crypto.randomUUID(),
      },
    });
    useChatStore.getState().upsertSessionInSpace(spaceId, session);
    await chatActions().enterSession(spaceId, session.id);
    // whatever stops it is told there
    await chatActions().sendMessage(session.id, { message: prompt });
  } catch (error) {
    // Errors end here, so a caller can await this function without a catch of its own.
    log.warn("createSession for nimlet task failed", error);
    toast.error(i18n.t("nimlets:empty.errorNoSession", "暂时无法发起对话，请稍后再试"));
  }
}
