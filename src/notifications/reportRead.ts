import { NOTIFICATIONS } from "#protocol/api/notifications.ts";
import { apiService } from "#src/services/api.ts";
import { createLogger } from "#src/services/log.ts";

const log = createLogger("Notifications");
let waiting = new Set<string>();

/** Tells the server what the person has seen, so that their other devices show it as read: all of a moment at once. */
export function reportRead(notificationId: string): void {
  if (waiting.size === 0) queueMicrotask(() => void send());
  waiting.add(notificationId);
}

async function send(): Promise<void> {
  const ids = [...waiting];
  waiting = new Set();
  try {
    await apiService.call(NOTIFICATIONS.READ, { body: { ids } });
  } catch (error) {
    // they show as new once more after the next start
    log.warn("what was read could not be reported:", error);
  }
}
