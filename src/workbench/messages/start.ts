import { MessagesSquare } from "lucide-react";
import { MESSAGES } from "#src/im/openMessages.ts";
import { useUnreadMessages } from "#src/im/unread.ts";
import { registerDomain } from "#src/shell/domains.ts";
import { preloadable } from "#src/ui/preloadable.tsx";

/** Called once, when the window starts. */
export function start(): void {
  registerDomain({
    id: MESSAGES,
    order: 10,
    icon: MessagesSquare,
    label: "sidebar:rail.domains.messages",
    Page: preloadable(() => import("./messagesPage.tsx")),
    useUnread: useUnreadMessages,
  });
}
