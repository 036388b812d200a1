import { path } from "./path.ts";

export const NOTIFICATIONS = {
  LIST: "/notifications",
  DETAIL: (notificationId: string) => path`/notifications/${notificationId}`,
} as const;
