import { create } from "zustand";
import type { NotificationItem } from "#protocol/api/notifications.ts";
import { registerResetAction, registerStoreReset } from "#src/services/resets.ts";
import { reportRead } from "./reportRead.ts";

interface NotificationTarget {
  type: string;
  id: string;
  organizationId?: string;
}

export interface LocalNotification {
  id: string;
  type: string;
  title: string;
  body: string;
  priority: "low" | "normal" | "high";
  target: NotificationTarget;
  isRead: boolean;
  createdAt: string;
  /** What the server keeps for all of the person's devices, only with its notices. */
  metadata?: Record<string, unknown>;
}

interface NotificationState {
  /** The notifications, the newest first. */
  notifications: readonly LocalNotification[];
  /** Takes in notices from the server, which may name some again. */
  takeIn(records: readonly NotificationItem[]): void;
  add(notification: Pick<LocalNotification, "type" | "title" | "body" | "priority" | "target">): void;
  markRead(notificationId: string): void;
  /** Takes notices off that another device has shown; without ids, all that the server keeps. */
  readElsewhere(ids?: readonly string[]): void;
  /** Forgets notices that the server keeps no longer. */
  drop(ids: readonly string[]): void;
  /** Withdraws a notice that is no longer true. */
  withdraw(type: string, targetId: string): void;
  /** Opens what the notification is about. */
  navigateToNotification(notification: LocalNotification): void;
}

const KEPT_NOTIFICATIONS = 200;

type Opener = (target: NotificationTarget, notification: LocalNotification) => void;

const openers = new Map<string, Opener>();

/** A room says how a target of its kind is opened. What the server keeps has its own type as that of its target. */
export function registerNotificationTarget(type: string, open: Opener): void {
  openers.set(type, open);
}

/** What happened in this window while the user looked elsewhere, and what the server keeps for them. */
export const useNotificationStore = create<NotificationState>()((set, get) => ({
  notifications: [],
  add: (notification) =>
    set((state) => ({
      notifications: [
        {
          ...notification,
          id: crypto.randomUUID(),
          isRead: false,
          createdAt: new Date().toISOString(),
        },
        ...state.notifications,
      ].slice(0, KEPT_NOTIFICATIONS),
    })),
  takeIn(records) {
    const known = new Set(records.map(({ id }) => id));
    const others = get().notifications.filter(({ id }) => !known.has(id));
    const all = [...records.map(fromServer), ...others];
    // the server's clock and this one's may differ by moments, which nobody minds
    all.sort((a, b) => b.createdAt.localeCompare(a.createdAt));
    set({ notifications: all.slice(0, KEPT_NOTIFICATIONS) });
  },
  markRead(notificationId) {
    const { notifications } = get();
    const read = notifications.find(({ id, isRead }) => id === notificationId && !isRead);
    if (!read) return;
    set({ notifications: notifications.map((one) => (one === read ? { ...one, isRead: true } : one)) });
    if (read.metadata) reportRead(read.id);
  },
  readElsewhere: (ids) =>
    set(({ notifications }) => ({
      notifications: notifications.map((one) =>
        one.metadata && !one.isRead && (ids?.includes(one.id) ?? true) ? { ...one, isRead: true } : one,
      ),
    })),
  drop: (ids) =>
    set(({ notifications }) => ({ notifications: notifications.filter(({ id }) => !ids.includes(id)) })),
  withdraw(type, targetId) {
    const { notifications } = get();
    const isMeant = (one: LocalNotification) => one.type === type && one.target.id === targetId;
    if (notifications.some(isMeant))
      set({ notifications: notifications.filter((notification) => !isMeant(notification)) });
  },
  navigateToNotification(notification) {
    const { id, target } = notification;
    openers.get(target.type)?.(target, notification);
    get().markRead(id);
  },
}));

function fromServer(record: NotificationItem): LocalNotification {
  const { id, type, title, body, metadata, is_read, created_at, organization_id } = record;
  const target = { type, id, ...(organization_id && { organizationId: organization_id }) };
  return {
    id,
    type,
    title,
    body,
    metadata,
    priority: "high",
    target,
    isRead: is_read,
    createdAt: created_at,
  };
}

registerStoreReset("notifications", useNotificationStore);
// what tells of the loss itself stays
registerResetAction("notifications", "organizationLost", (organizationId) =>
  useNotificationStore.setState(({ notifications }) => ({
    notifications: notifications.filter(
      ({ target }) => target.organizationId !== organizationId || target.type === "organization",
    ),
  })),
);
