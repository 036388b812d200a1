import { text } from "#src/bridge/values.ts";
import { enterChatSession } from "#src/chat/sessions/enterSession.ts";
import { registerNotificationTarget } from "#src/notifications/useNotificationStore.ts";
import { openContacts } from "./contactsView.ts";
import { registerResourceSender } from "#src/sharing/shareDialogHost.tsx";
import { registerProjectTab } from "#src/shell/projectTabs.ts";
import { preloadable } from "#src/ui/preloadable.tsx";
import { followMessages } from "./followMessages.ts";
import { openConversation } from "./openMessages.ts";
import { canBeSent, openSendTo } from "./sendToHost.tsx";
import { registerSharedTasks } from "./shares/registerSharedTasks.ts";

/** Called once, when the window starts. */
export function start(): void {
  registerNotificationTarget("im-conversation", ({ id }) => void openConversation(id));
  registerNotificationTarget("im_mention", (_target, { metadata = {} }) => {
    const conversationId = text(metadata["conversation_id"]);
    if (conversationId) void openConversation(conversationId, Number(metadata["message_id"]) || undefined);
  });
  const contacts = "organization.invitation.external_contact";
  registerNotificationTarget(contacts, () => void openContacts("incoming"));
  registerNotificationTarget(`${contacts}.rejected`, () => void openContacts("outgoing"));
  registerNotificationTarget(`${contacts}.accepted`, () => void openContacts("external"));
  registerNotificationTarget("im_agent_waiting", ({ organizationId }, { metadata = {} }) => {
    const sessionId = text(metadata["session_id"]);
    if (sessionId) void enterChatSession(null, sessionId, { organizationId, verifySessionExists: true });
  });
  registerResourceSender({ canSend: canBeSent, send: openSendTo });
  registerProjectTab({
    id: "discussion",
    order: 30,
    label: "project:navigation.discussion",
    Page: preloadable(() => import("./projectDiscussion.tsx")),
  });
  registerSharedTasks();
  followMessages();
}
