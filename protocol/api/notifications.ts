import { get, patch, post } from "./path.ts";

/** What concerns a person and waits in the bell of all their devices. */
export const NOTIFICATIONS = {
  LIST: get<NotificationList, { before?: string | undefined; limit?: number | undefined }>`/notifications`,
  DETAIL: (notificationId: string) =>
    patch<NotificationItem, { is_read: boolean }>`/notifications/${notificationId}`,
  /** Marks these notices as read, or all. */
  READ: post<{ unread_count: number }, { ids?: readonly string[] }>`/notifications/read`,
} as const;

/** A person's notices, the newest first; `before` is the id of the last one known. */
export interface NotificationList {
  notifications: NotificationItem[];
  unread_count: number;
}

export interface NotificationItem {
  id: string;
  organization_id: string | null;
  /** The notice's kind, such as "resource_shared"; what it is about is in the metadata. */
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
  /** Notices were read on one device; without ids, all of them. */
  READ: "notification.read",
  /** Notices are no longer true, or what they ask for is done. */
  GONE: "notification.gone",
} as const;

export type NotificationCreatedPayload = {
  notification: NotificationItem;
  /** An earlier notice whose place this one takes. */
  replaces?: string;
};
export type NotificationReadPayload = { ids?: string[] };
export type NotificationGonePayload = { ids: string[] };
