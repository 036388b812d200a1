import { registerNotificationTarget } from "#src/notifications/useNotificationStore.ts";
import { useResourceAccessRequestStore } from "./useResourceAccessRequestStore.ts";

/** Makes this room ready. Called once, when the window starts. */
export function start(): void {
  registerNotificationTarget("resource_access_request", (_target, notification) =>
    useResourceAccessRequestStore.getState().openConfirm(notification),
  );
}
