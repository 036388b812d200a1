import { fillIMPort, reconnectCentrifugo } from "#src/realtime/imClient.ts";
import { useIMStatusStore } from "#src/realtime/imStatus.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { useIMStore } from "../useIMStore.ts";
import { receiveChatPublication } from "./chat.ts";
import { log } from "./log.ts";
import { receivePersonalPublication } from "./personal.ts";

const im = () => useIMStore.getState();

fillIMPort({
  onChatPublication: receiveChatPublication,
  onPersonalPublication: (publication) => void receivePersonalPublication(publication),
  onChatSubscribed: (conversationId) => void im().loadMessages(conversationId),
  onReconnected() {
    const organizationId = accounts().organizationId();
    if (organizationId) void im().loadConversations(organizationId);
  },
});
useIMStatusStore.subscribe(({ status }) => im().setConnectionStatus(status));

/** Opens the connection of the signed-in user. */
export const connectMessages = (): Promise<void> =>
  reconnectCentrifugo().catch((error) => log.error("the messaging client did not load:", error));
