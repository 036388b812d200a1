import i18n from "#src/services/i18n.ts";
import { announceFocus, showSystemNotice } from "#src/ui/systemNotice.ts";
import { useNotificationStore } from "../useNotificationStore.ts";
import { wordsOf } from "../wording.ts";

/** Agents that wait or have come to an end, messages, and being mentioned in one. */
const TOLD = ["chat-session", "im-conversation", "im_mention"];

/** Tells people who work in another program, by the system, what they may not want to wait for. */
export function followWithSystemNotices(): void {
  announceFocus();
  useNotificationStore.subscribe(({ notifications, navigateToNotification }, before) => {
    const [latest] = notifications;
    if (!latest || latest.isRead || before.notifications.some(({ id }) => id === latest.id)) return;
    if (!TOLD.includes(latest.target.type)) return;
    const { title, body } = wordsOf(latest, i18n.t);
    void showSystemNotice({
      key: `${latest.type}:${latest.target.id}`,
      content: title,
      description: body,
      onOpen: () => navigateToNotification(latest),
    });
  });
}
