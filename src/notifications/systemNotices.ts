import { announceFocus, showSystemNotice } from "#src/ui/systemNotice.ts";
import { useNotificationStore } from "./useNotificationStore.ts";

/** Whoever works in another program hears from the system that an agent waits for them, or has come to its end. */
export function followWithSystemNotices(): void {
  announceFocus();
  useNotificationStore.subscribe(({ notifications, navigateToNotification }, before) => {
    const [latest] = notifications;
    if (!latest || latest.isRead || before.notifications.includes(latest)) return;
    if (latest.target.type !== "chat-session") return;
    void showSystemNotice({
      key: `${latest.type}:${latest.target.id}`,
      content: latest.title,
      description: latest.body,
      onOpen: () => navigateToNotification(latest),
    });
  });
}
