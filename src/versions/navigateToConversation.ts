/*
 * Opens the chat at the message behind an agent run. The run is looked up first, but ids given by
 * the caller win over those it records. From both come a session, a message and a space; without a
 * session or a space the attempt ends with a log entry. A run hidden by a revert stops it earlier,
 * with a toast.
 */
import { type AgentRunRecord, CHAT } from "#protocol/api/chat.ts";
import { chatActions } from "#src/chat/runtime/chatActions.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { apiService } from "#src/services/api.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { conversationScopeKey } from "#src/shell/conversationScopes.ts";
import { chosenViewMode, useSpaceViewPrefsStore } from "#src/shell/useSpaceViewPrefsStore.ts";
import { toast } from "#src/ui/toast.tsx";

const log = createLogger("versionPanelConvNav");

/** Takes the person to the conversation in which an agent made something. */
export async function navigateToConversationFromVersionPanel(
  agentRunId: string,
  { sessionId: givenSession, messageId: givenMessage }: { sessionId?: string; messageId?: string } = {},
): Promise<void> {
  log.debug("start", { agentRunId, sessionId: givenSession, messageId: givenMessage });
  const run = await lookupAgentRun(agentRunId);
  if (run?.is_reverted_out) {
    log.warn("conversation anchor hidden by revert", { revertMessageId: run.revert_message_id });
    toast.error(i18n.t("collab:version.revertedHint", "请先取消回退，或从回退历史中查看当时的上下文。"), {
      title: i18n.t("collab:version.reverted", "这条对话已被回退隐藏"),
    });
    return;
  }
  const sessionId = givenSession ?? run?.session_id;
  if (!sessionId) return log.warn("no session resolved from agent run", agentRunId);
  // The run's space and organization hold for its own session alone. With a run of session "a" and
  // a given session "b", the space comes from the chat store and no organization is passed.
  const isOfRun = run?.session_id === sessionId;
  const messageId = givenMessage ?? run?.assistant_message_id ?? run?.user_message_id ?? undefined;
  const spaceId = (isOfRun && run.space_id) || useChatStore.getState().getSessionById(sessionId)?.space_id;
  if (!spaceId) return log.warn("no space resolved for session", sessionId);

  showConversation(sessionId);
  const isThere = await chatActions().enterSession(spaceId, sessionId, {
    organizationId: isOfRun ? run.organization_id : undefined,
    messageId,
  });
  if (!isThere) log.warn("enterChatSession failed", sessionId);
}

async function lookupAgentRun(runId: string): Promise<AgentRunRecord | undefined> {
  try {
    return await apiService.call(CHAT.AGENT_RUN(runId));
  } catch (error) {
    // A failed lookup isn't the end: with a given session id the caller can go on, provided the
    // chat store knows its space.
    log.warn("the agent run could not be looked up", error);
    return undefined;
  }
}

/** Shows a conversation, whose files may have the whole window: among them the document from which somebody comes. */
function showConversation(sessionId: string): void {
  const scopeKey = conversationScopeKey(sessionId);
  const views = useSpaceViewPrefsStore.getState();
  // Other modes stay as the person chose them.
  if (chosenViewMode(views, scopeKey) === "app-focus") views.setTaskViewMode(scopeKey, "split");
}
