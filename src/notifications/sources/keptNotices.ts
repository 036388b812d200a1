/*
 * Keeps the server's notices in the notification store in two ways: gateway events change single
 * ones, and a full load compares the whole list at the start, for another user and after a
 * reconnection.
 */
import { NOTIFICATION_EVENT, NOTIFICATIONS } from "#protocol/api/notifications.ts";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { getGateway } from "#src/realtime/gateway.ts";
import { apiService } from "#src/services/api.ts";
import { latestOnly } from "#src/services/flow.ts";
import { createLogger } from "#src/services/log.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { useNotificationStore } from "../useNotificationStore.ts";

const log = createLogger("Notifications");
const loads = latestOnly();
const store = () => useNotificationStore.getState();

/** Has what the server keeps for the person stand in the bell of each of their windows. */
export function followKeptNotices(): void {
  const gateway = getGateway();
  gateway.on(NOTIFICATION_EVENT.CREATED, ({ notification, replaces }) => {
    if (replaces) store().drop([replaces]);
    store().takeIn([notification]);
  });
  gateway.on(NOTIFICATION_EVENT.READ, ({ ids }) => store().readElsewhere(ids));
  gateway.on(NOTIFICATION_EVENT.GONE, ({ ids }) => store().drop(ids));

  // a failure mends itself with the next connection
  const begin = () => void load().catch((error: unknown) => log.warn("could not be loaded:", error));
  useAuthStore.subscribe(({ user }, before) => {
    if (user && user.id !== before.user?.id) begin();
  });
  // The subscription tells only of later changes, so the first load is begun here.
  begin();
}

// Registered without the catch above, so a failed load rejects to whoever runs the action.
registerResetAction("notifications", "reconnected", load);

async function load(): Promise<void> {
  const isLatest = loads.start();
  // Taken before the request: a notice that arrives meanwhile is not among these, so an answer
  // without it can't drop it.
  const known = store().notifications.filter(({ metadata }) => metadata);
  const { notifications } = await apiService.call(NOTIFICATIONS.LIST, { query: { limit: 100 } });
  // A later load has begun, and its answer counts.
  if (!isLatest()) return;
  const kept = new Set(notifications.map(({ id }) => id));
  store().drop(known.map(({ id }) => id).filter((id) => !kept.has(id)));
  store().takeIn(notifications);
}
