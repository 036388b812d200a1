import { fillIMPort, reconnectCentrifugo } from "#src/realtime/imClient.ts";
import { accounts, onOrganizationChange } from "#src/services/accountsPort.ts";
import { useIMStore } from "../useIMStore.ts";
import { handleChatPublication } from "./chat.ts";
import { log } from "./log.ts";
import { handlePersonalPublication } from "./personal.ts";

const im = useIMStore.getState;

fillIMPort({
  onChatPublication: handleChatPublication,
  onPersonalPublication: (publication) => void handlePersonalPublication(publication),
  onChatSubscribed(conversationId) {
    void im().loadMessages(conversationId);
    void im().loadAgentReplies(conversationId);
    // people may have come and gone while the connection was away
    if (im().conversationMembers[conversationId])
      im()
        .refreshConversationMembers(conversationId)
        .catch(() => undefined);
  },
  onConnected() {
    im().sendWaitingMessages();
    const organizationId = accounts().organizationId();
    if (organizationId) void im().loadConversations(organizationId);
  },
});

/** Opens the connection of the signed-in user, and loads the conversations of their organisation. */
export async function connectMessages(): Promise<void> {
  im().sendWaitingMessages();
  followOrganization();
  await reconnectCentrifugo().catch((error) => log.error("the messaging client did not load:", error));
}

let loadedOrganization: string | null = null;

function followOrganization(): void {
  const organizationId = accounts().organizationId();
  if (organizationId === loadedOrganization) return;
  loadedOrganization = organizationId;
  if (!organizationId) return;
  const { conversations, currentConversationId, lastOpenedConversationIdByOrganization: last } = im();
  const current = conversations.find(({ id }) => id === currentConversationId);
  if (current?.organization_id !== organizationId) im().setCurrentConversation(last[organizationId] ?? null);
  void im().loadConversations(organizationId);
}

onOrganizationChange(followOrganization);
