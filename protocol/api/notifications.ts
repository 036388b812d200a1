import { get, patch, post } from "./path.ts";

/** What concerns a person and waits in the bell of all their devices. */
export const NOTIFICATIONS = {
  LIST: get<NotificationList, { before?: string | undefined; limit?: number | undefined }>`/notifications`,
  DETAIL: (notificationId: string) =>
    patch<NotificationItem, { is_read: boolean }>`/notifications/${notificationId}`,
  /** Marks these notices as read, or all. */
  READ: post<{ unread_count: number }, { ids?: readonly string[] }>`/notifications/read`,
} as const;

/** Newest first; `before` is the id of the last one known. */
export interface NotificationList {
  notifications: NotificationItem[];
  unread_count: number;
}

export interface NotificationItem {
  id: string;
  organization_id: string | null;
  /** Such as "resource_shared"; says what is in the metadata. */
  type: string;
  title: string;
  body: string;
  metadata: Record<string, unknown>;
  is_read: boolean;
  created_at: string;
}

/** Told to all windows of the person. */
export const NOTIFICATION_EVENT = {
  CREATED: "notification.created",
  /** Read on one device; without ids, all are. */
  READ: "notification.read",
  /** No longer true, or done. */
  GONE: "notification.gone",
} as const;

export type NotificationCreatedPayload = {
  notification: NotificationItem;
  /** An earlier one whose place it takes. */
  replaces?: string;
};
export type NotificationReadPayload = { ids?: string[] };
export type NotificationGonePayload = { ids: string[] };
