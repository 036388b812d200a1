import { registerNotificationTarget } from "#src/notifications/useNotificationStore.ts";
import { followMessages } from "./followMessages.ts";
import { openConversation } from "./openMessages.ts";

/** Called once, when the window starts. */
export function start(): void {
  registerNotificationTarget("im-conversation", ({ id }) => void openConversation(id));
  followMessages();
}
