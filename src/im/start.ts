import { MessageCirclePlus } from "lucide-react";
import { text } from "#src/bridge/values.ts";
import { registerToolCards } from "#src/chat/runtime/toolCards.tsx";
import { enterChatSession } from "#src/chat/sessions/enterSession.ts";
import { registerHistorySender } from "#src/chat/sessions/sentHistory.ts";
import { registerNotificationTarget } from "#src/notifications/useNotificationStore.ts";
import { registerResourceSender } from "#src/sharing/shareDialogHost.tsx";
import { registerProjectTab } from "#src/shell/projectTabs.ts";
import { preloadable } from "#src/ui/preloadable.tsx";
import { followMessages } from "./incoming/followMessages.ts";
import { openConversationOrTell } from "./openMessages.ts";
import { openContacts } from "./people/contactsView.ts";
import { codexSessionCard } from "./model/cards.ts";
import { canBeSent, openSendResourceTo, openSendTo } from "./sendToHost.tsx";
import { registerSharedTasks } from "./shares/registerSharedTasks.ts";

/** Makes this room ready. Called once, when the window starts. */
export function start(): void {
  registerNotificationTarget("im-conversation", ({ id }) => void openConversationOrTell(id));
  registerNotificationTarget("im_mention", (_target, { metadata = {} }) => {
    const conversationId = text(metadata["conversation_id"]);
    if (conversationId)
      void openConversationOrTell(conversationId, Number(metadata["message_id"]) || undefined);
  });
  const contacts = "organization.invitation.external_contact";
  registerNotificationTarget(contacts, () => void openContacts("incoming"));
  registerNotificationTarget(`${contacts}.rejected`, (target) => {
    void openContacts("outgoing", target.organizationId);
  });
  registerNotificationTarget(`${contacts}.accepted`, (target) => {
    void openContacts("external", target.organizationId);
  });
  registerNotificationTarget("im_agent_waiting", ({ organizationId }, { metadata = {} }) => {
    const sessionId = text(metadata["session_id"]);
    if (sessionId) void enterChatSession(null, sessionId, { organizationId, verifySessionExists: true });
  });
  registerResourceSender({ canSend: canBeSent, send: openSendResourceTo });
  registerHistorySender(({ organizationId, id, name, file }) =>
    openSendTo({ organizationId, title: name, card: codexSessionCard(id, name), file }),
  );
  registerProjectTab({
    id: "discussion",
    order: 30,
    label: "project:navigation.discussion",
    Page: preloadable(() => import("./panel/projectDiscussion.tsx")),
  });
  registerToolCards({
    suggest_task: { icon: MessageCirclePlus, labelKey: "kivchat:aiSuggestTaskTitle", isWholeInLine: true },
  });
  registerSharedTasks();
  followMessages();
}
