import type { SessionShareDetail } from "#protocol/api/sessionShare.ts";
import { useSharedSessionAccessStore } from "#src/chat/runtime/sharedSessionAccess.ts";
import { messagesScopeKey } from "#src/shell/conversationScopes.ts";
import { openTab } from "#src/shell/openTab.ts";
import { openConversation } from "../openMessages.ts";

/** A colleague's task, beside the conversation in which they have shared it. */
export const SHARED_TASK_TAB = "shared_session";

/** Called from anywhere, for a task that somebody shares with this person. False when it can't be shown. */
export async function openSharedTaskInIMWorkbench(share: SessionShareDetail): Promise<boolean> {
  const { id: shareId, session_id: sessionId, conversation_id: conversationId } = share;
  if (!share.actions.can_open || !(await openConversation(conversationId))) return false;
  useSharedSessionAccessStore.getState().setSharedAccess(sessionId, {
    role: "grantee",
    shareId,
    organizationId: share.organization_id,
    workspaceId: share.workspace_id,
    workspaceName: share.workspace_name,
    ownerUserId: share.owner_user_id,
    ownerDisplayName: share.owner_display_name,
  });
  openTab(messagesScopeKey(conversationId), {
    type: SHARED_TASK_TAB,
    id: sessionId,
    title: share.session_title,
    meta: { shareId, conversationId },
  });
  return true;
}
