import { MessagesSquare } from "lucide-react";
import { isRecord, text } from "#src/bridge/values.ts";
import { registerChannelSettings } from "#src/im/channelSettings.ts";
import { chooseConversation, MESSAGES } from "#src/im/openMessages.ts";
import { useMessagesSummary, useUnreadMessages } from "#src/im/summary.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { isMessagesScopeKey } from "#src/shell/conversationScopes.ts";
import { registerDomain } from "#src/shell/domains.ts";
import { preloadable } from "#src/ui/preloadable.tsx";

/** Makes this room ready. Called once, when the window starts. */
export function start(): void {
  registerChannelSettings();
  registerDomain({
    id: MESSAGES,
    order: 10,
    icon: MessagesSquare,
    label: "sidebar:rail.domains.messages",
    Page: preloadable(() => import("./messagesPage.tsx")),
    useUnread: useUnreadMessages,
    holdsScope: isMessagesScopeKey,
    place: {
      current: () => ({
        organizationId: accounts().organizationId(),
        conversationId: useMessagesSummary.getState().currentConversationId,
      }),
      subscribe: (listener) =>
        useMessagesSummary.subscribe((state, before) => {
          if (state.currentConversationId !== before.currentConversationId) listener();
        }),
      isThere: (place) => isRecord(place) && place["organizationId"] === accounts().organizationId(),
      goTo(place) {
        const conversationId = isRecord(place) && text(place["conversationId"]);
        if (conversationId) void chooseConversation(conversationId);
      },
    },
  });
}
