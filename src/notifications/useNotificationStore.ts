import { create } from "zustand";
import { registerResetAction, registerStoreReset } from "#src/services/resets.ts";

export interface NotificationTarget {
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
}

interface NotificationState {
  /** Newest first. */
  notifications: readonly LocalNotification[];
  add(notification: Pick<LocalNotification, "type" | "title" | "body" | "priority" | "target">): void;
  markRead(notificationId: string): void;
  /** It is no longer true. */
  withdraw(type: string, targetId: string): void;
  /** Opens what the notification is about. */
  navigateToNotification(notification: LocalNotification): void;
}

const KEPT_NOTIFICATIONS = 200;

const openers = new Map<string, (target: NotificationTarget) => void>();

/** A room says how a target of its kind is opened. */
export function registerNotificationTarget(type: string, open: (target: NotificationTarget) => void): void {
  openers.set(type, open);
}

/** What happened in this window while the user looked elsewhere. */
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
  markRead: (notificationId) =>
    set((state) => ({
      notifications: state.notifications.map((notification) =>
        notification.id === notificationId ? { ...notification, isRead: true } : notification,
      ),
    })),
  withdraw(type, targetId) {
    const { notifications } = get();
    const isMeant = (one: LocalNotification) => one.type === type && one.target.id === targetId;
    if (notifications.some(isMeant))
      set({ notifications: notifications.filter((notification) => !isMeant(notification)) });
  },
  navigateToNotification({ id, target }) {
    openers.get(target.type)?.(target);
    get().markRead(id);
  },
}));

registerStoreReset("notifications", useNotificationStore);
// what tells of the loss itself stays
registerResetAction("notifications", "organizationLost", (organizationId) =>
  useNotificationStore.setState(({ notifications }) => ({
    notifications: notifications.filter(
      ({ target }) => target.organizationId !== organizationId || target.type === "organization",
    ),
  })),
);
