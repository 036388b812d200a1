/*
 * Shows a bell with the number of unread notifications and pending invitations, and a popover that
 * lists them. Opening it refreshes the invitations; closing it marks the notifications as read, by
 * whichever way it closes, since all of them go through one function. Beside the popover, a part
 * that is mounted even while it is closed listens to the notification store and speaks what has
 * newly arrived.
 */
import { Bell, Mail } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { useInvitationInboxStore } from "#src/accounts/invitationInbox.tsx";
import { type LocalNotification, useNotificationStore } from "#src/notifications/useNotificationStore.ts";
import { wordsOf } from "#src/notifications/wording.ts";
import { labelled } from "#src/services/phrases.ts";
import { Age } from "#src/ui/age.tsx";
import { Badge } from "#src/ui/badge.tsx";
import { IconButton } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "#src/ui/popover.tsx";
import { Spoken, type SpokenProps } from "#src/ui/spoken.tsx";

/**
 * The badge shows 99 as it is, and 100 as "99+".
 */
const MOST_COUNTED = 99;

/** What happened while the person looked elsewhere, and the invitations that wait for an answer. */
export function NotificationBellButton() {
  const { t } = useTranslation("common");
  const [isOpen, setIsOpen] = useState(false);
  const { notifications, markRead } = useNotificationStore();
  const pending = useInvitationInboxStore((state) => state.pending);
  // Taken anew on each render, so one that arrives while the popover is open is also marked when
  // it closes.
  const unread = notifications.filter(({ isRead }) => !isRead);
  const count = unread.length + pending.length;

  // Marks on closing and not on opening, so that the dots of the unread ones stay visible while
  // the list is being read.
  const change = (opens: boolean) => {
    setIsOpen(opens);
    if (opens) void useInvitationInboxStore.getState().refreshPending();
    // they were in sight until now
    else for (const { id } of unread) markRead(id);
  };
  // Tells a close that leads to a notification from any other. It is a ref because the close
  // handler must read it at once, and nothing drawn depends on it.
  const isLeaving = useRef(false);
  // The flag has to be set before the popover closes, as the focus handler reads it then.
  const goTo = (notification: LocalNotification) => {
    isLeaving.current = true;
    change(false);
    useNotificationStore.getState().navigateToNotification(notification);
  };
  return (
    <Popover open={isOpen} onOpenChange={change}>
      <Arrival />
      <PopoverTrigger>
        <IconButton
          label={t("notification.title", "通知")}
          aria-describedby={count > 0 ? "notification-count" : undefined}
          tooltipSide="right"
          className="relative"
        >
          <Bell size={16} />
          {count > 0 && (
            <span id="notification-count" className="absolute -top-1 -right-1 flex">
              <Badge tone="count">{count > MOST_COUNTED ? `${MOST_COUNTED}+` : count}</Badge>
            </span>
          )}
        </IconButton>
      </PopoverTrigger>
      <PopoverContent
        side="right"
        align="end"
        className="w-80 p-1"
        onCloseAutoFocus={(event) => {
          // they go on in what they have opened
          if (isLeaving.current) event.preventDefault();
          // Reset after each close: otherwise the next ordinary one would also keep the focus from
          // returning.
          isLeaving.current = false;
        }}
      >
        <h2 className="px-2 py-1.5 font-semibold">{t("notification.title", "通知")}</h2>
        <Invitations onOpen={() => change(false)} />
        {notifications.map((notification) => (
          <Entry key={notification.id} notification={notification} onOpen={() => goTo(notification)} />
        ))}
        {notifications.length + pending.length === 0 && (
          <EmptyState
            className="py-6"
            title={t("notification.emptyPopoverTitle", "暂无新通知")}
            description={t("notification.emptyPopoverDescription", "新的通知会显示在这里")}
          />
        )}
      </PopoverContent>
    </Popover>
  );
}

/** What the server tells of at the start has happened long ago. */
const NEWS_MS = 60_000;

/** Tells those who hear the window what has just come: others see the number. */
function Arrival() {
  const { t } = useTranslation();
  const [told, setTold] = useState<SpokenProps>({ words: "" });
  useEffect(
    () =>
      useNotificationStore.subscribe(({ notifications: [newest] }, before) => {
        // Looks only at the first notification, so several that come in one update are announced
        // as one. Marking something read changes the store too, but its id was there before, and
        // nothing is said.
        if (!newest || newest.isRead || before.notifications.some(({ id }) => id === newest.id)) return;
        // One created 61 seconds ago is passed over, one from 59 seconds ago is spoken. A date
        // that can't be parsed gives NaN, which isn't greater, so that one is spoken too.
        if (Date.now() - Date.parse(newest.createdAt) > NEWS_MS) return;
        const { title, body } = wordsOf(newest, t);
        // Title and body are joined only if both have words; otherwise the one that has them
        // stands alone.
        setTold({ words: title && body ? labelled(title, body) : title || body, of: newest.id });
      }),
    [t],
  );
  return <Spoken {...told} />;
}

const ROW =
  "flex w-full gap-2 rounded-control px-2 py-1.5 text-left outline-none hover:bg-hover focus-visible:bg-hover";

/**
 * One row for all pending invitations, and none if there are none.
 */
function Invitations({ onOpen }: { onOpen: () => void }) {
  const { t } = useTranslation("workspace");
  const { pending, selectInvitation } = useInvitationInboxStore();
  const [first, ...others] = pending;
  if (!first) return null;
  // Closes the popover first. A single invitation then opens directly, while two or more open the
  // list to choose from.
  const open = () => {
    onOpen();
    if (others.length === 0) selectInvitation(first);
    else useInvitationInboxStore.setState({ listOpen: true });
  };
  return (
    <button type="button" onClick={open} className={ROW}>
      <Mail size={16} aria-hidden className="mt-0.5 shrink-0 text-mark" />
      {t("invitationList.description", { count: pending.length })}
    </button>
  );
}

/**
 * The dot's column keeps its width when the notification is read, so that titles stay aligned.
 */
function Entry({ notification, onOpen }: { notification: LocalNotification; onOpen: () => void }) {
  const { t } = useTranslation();
  const { isRead, createdAt } = notification;
  const { title, body } = wordsOf(notification, t);
  return (
    <button type="button" onClick={onOpen} className={ROW}>
      <span className="flex h-5 w-4 shrink-0 items-center justify-center">
        {!isRead && <span className="size-[7px] rounded-full bg-mark" />}
      </span>
      <span className="min-w-0 flex-1">
        <span className="flex items-baseline gap-2">
          <span className="line-clamp-2 min-w-0 flex-1 wrap-anywhere">{title}</span>
          <Age time={createdAt} />
        </span>
        {body && <span className="line-clamp-2 text-sm text-muted">{body}</span>}
      </span>
    </button>
  );
}
