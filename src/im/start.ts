import { registerNotificationTarget } from "#src/notifications/useNotificationStore.ts";
import { fillConversationsPort } from "#src/spaces/conversationsPort.ts";
import { followMessages } from "./followMessages.ts";
import { useIMStore } from "./useIMStore.ts";

const im = useIMStore.getState;

/** Called once, when the window starts. */
export function start(): void {
  fillConversationsPort({
    getConversations: () => im().conversations,
    getUnreadCounts: () => im().unreadCounts,
    isLoading: () => im().isLoadingConversations,
    getError: () => im().loadError,
    openIM: () => im().openIM(),
    closeIM: () => im().closeIM(),
    setCurrentConversation: (conversationId) => im().setCurrentConversation(conversationId),
    isIMActive: () => im().isIMActive,
    isContactsViewActive: () => im().imSidebarView === "contacts",
    getCurrentConversationId: () => im().currentConversationId,
  });
  registerNotificationTarget("im-conversation", ({ id }) => {
    im().openIM();
    im().setCurrentConversation(id);
  });
  followMessages();
}
