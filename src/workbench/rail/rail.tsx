/*
 * Draws the window's main navigation and marks the place that is shown. Each entry gets its place,
 * click handler, drag events and moves from one PlaceProps object, built from useRailOrder. The
 * tasks entry goes straight to Domain; a registered domain passes through DomainOfRoom, which
 * reads its counts first. Dragging and the context menu change the same order, and CSS order shows
 * it during a drag while the elements stay where they are in the document.
 */
import { ArrowDown, ArrowUp, CircleCheckBig, type LucideIcon } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { useWaitingSessions } from "#src/chat/runtime/waitingSessions.ts";
import { type Domain as RegisteredDomain, registeredDomains } from "#src/shell/domains.ts";
import { PROJECTS, useMainNavStore } from "#src/shell/navigation.ts";
import { useSettingsSpaceStore } from "#src/shell/useSettingsSpaceStore.ts";
import { UserAvatar } from "#src/ui/avatar.tsx";
import { Badge } from "#src/ui/badge.tsx";
import { cx } from "#src/ui/className.ts";
import { ContextMenu } from "#src/ui/contextMenu.tsx";
import { ContextMenuEntries } from "#src/ui/menuEntries.tsx";
import { Spoken } from "#src/ui/spoken.tsx";
import { Tooltip } from "#src/ui/tooltip.tsx";
import {
  leaveProjectConversation,
  useIsInProjectConversation,
  useWaitingInProjects,
} from "../projects/projectConversations.ts";
import { CustomerSupportButton } from "./customerSupportButton.tsx";
import { NotificationBellButton } from "./notificationBellButton.tsx";
import { OrganizationSwitcher } from "./organizationSwitcher.tsx";
import { useRailOrder } from "./useRailOrder.ts";

/**
 * 99 is still shown as 99, and 100 becomes "99+". The spoken text isn't cut and gets the full
 * count.
 */
const MOST_COUNTED = 99;

/** The rail at the window's edge: the organisation, what the window can show, and what is the person's own. */
export function ActivityRail() {
  const { t, i18n } = useTranslation("sidebar");
  const { currentTab, setCurrentTab } = useMainNavStore();
  const closeSettings = useSettingsSpaceStore((state) => state.closeSettings);
  const isInProject = useIsInProjectConversation();
  // A conversation inside a project outranks the tab, so the projects entry is marked even while
  // currentTab names another place.
  const shown = isInProject ? PROJECTS : currentTab;
  const open = (id: string) => {
    // While isInProject holds, shown stays on PROJECTS whatever the tab is. Setting the tab alone
    // would therefore not bring the mark to the tasks.
    if (id === TASKS) leaveProjectConversation();
    // Happens on each press, also on the entry that is already current, so that pressing it leads
    // out of the settings.
    closeSettings();
    setCurrentTab(id);
  };
  // What waits in projects is taken out of the tasks' number: with 5 waiting sessions, 2 of them
  // in projects, the tasks entry shows 3.
  const waiting = useWaitingSessions().length - useWaitingInProjects();
  const domains = registeredDomains();
  // The tasks lead the list that is passed in, and that order holds until the person moves
  // something. With only "drive" kept, the ids "agent", "im", "drive" come out as "drive",
  // "agent", "im".
  const order = useRailOrder([TASKS, ...domains.map(({ id }) => id)]);
  const placeIn = (id: string): PlaceProps => ({
    isCurrent: shown === id,
    onClick: () => open(id),
    drag: order.dragOf(id),
    moveUp: order.mover(id, -1),
    moveDown: order.mover(id, 1),
  });
  // Undefined for the tasks and for "me", which aren't among the registered domains; shownName
  // speaks for these.
  const shownDomain = domains.find(({ id }) => id === shown);
  // the button of the settings says by itself that they are open
  const shownName = shown === "me" ? "" : t("rail.domains.tasks", "任务");
  return (
    // in a low or much enlarged window it scrolls
    <div className="flex w-(--rail-width) shrink-0 flex-col items-center gap-1 overflow-y-auto border-r border-line pt-1 pb-3 select-none [scrollbar-width:none] *:shrink-0">
      {/* whoever presses here stays here, and sees the page beside it change */}
      <Spoken words={shownDomain ? i18n.t(shownDomain.label) : shownName} />
      <OrganizationSwitcher />
      <nav aria-label={t("rail.navigation", "主导航")} className="flex flex-col gap-1">
        {order.order.map((id) => {
          // The order holds nothing but TASKS and the ids of the domains, because useRailOrder
          // drops kept ids that aren't passed in. An id without a domain is therefore the tasks
          // entry.
          const domain = domains.find((each) => each.id === id);
          if (domain) return <DomainOfRoom key={id} domain={domain} {...placeIn(id)} />;
          const label = t("rail.domains.tasks", "任务");
          return (
            <Domain
              key={id}
              icon={CircleCheckBig}
              label={label}
              count={waiting}
              spoken={`${label} ${t("rail.waiting", "等你处理：{{count}}", { count: waiting })}`}
              {...placeIn(id)}
            />
          );
        })}
      </nav>
      <span className="flex-1" />
      <CustomerSupportButton />
      <NotificationBellButton />
      <UserAvatarRailButton />
    </div>
  );
}

/** Where nothing else is current. */
const TASKS = "agent";

/**
 * What the rail decides for an entry of either kind. DomainOfRoom hands it on to Domain untouched.
 */
interface PlaceProps {
  isCurrent: boolean;
  onClick: () => void;
  drag: ReturnType<ReturnType<typeof useRailOrder>["dragOf"]>;
  /** Moves the entry up; missing where it can't get any further. */
  moveUp: (() => void) | undefined;
  /**
   * Missing for the last entry, which disables its menu item.
   */
  moveDown: (() => void) | undefined;
}

function DomainOfRoom({ domain, ...rest }: PlaceProps & { domain: RegisteredDomain }) {
  const { t, i18n } = useTranslation("sidebar");
  // The three hooks are optional in a domain, and the default keeps the calls below unconditional,
  // as React demands. A domain must not add or drop one while its entry is mounted; the key by id
  // gives each domain an instance of its own.
  const { icon, useUnread = useNothing, useInvited = useNothing, useWaiting = useNothing } = domain;
  const label = i18n.t(domain.label);
  const unread = useUnread();
  const invited = useInvited();
  const waiting = useWaiting();
  // With 3 unread and 2 waiting, the badge shows 5 and the spoken text is the label with its
  // unread count, then the waiting part. With only 2 waiting, the plain label comes first, since
  // neither of the two parts that contain it is there.
  return (
    <Domain
      icon={icon}
      label={label}
      count={unread + invited + waiting}
      spoken={[
        unread > 0 && t("mainNav.unreadLabel", "{{label}}（{{count}} 条未读）", { label, count: unread }),
        invited > 0 &&
          t("mainNav.pendingInviteLabel", "{{label}}（{{count}} 条待加入）", { label, count: invited }),
        unread + invited === 0 && label,
        waiting > 0 && t("rail.waiting", "等你处理：{{count}}", { count: waiting }),
      ]
        .filter(Boolean)
        .join(" ")}
      {...rest}
    />
  );
}

/**
 * Calls no React hook itself. Its 0 adds nothing to the sum and leaves the matching spoken part
 * out.
 */
const useNothing = () => 0;

interface DomainProps extends PlaceProps {
  icon: LucideIcon;
  /**
   * Already translated. Its length also sets the letter spacing: from 11 characters on, they stand
   * closer.
   */
  label: string;
  /** The number of things that wait there for the person. */
  count: number;
  /** The label with what waits there. */
  spoken: string;
}

/**
 * The rest, move, holds moveUp and moveDown, which only the context menu needs.
 */
function Domain({ icon: Icon, label, count, spoken, isCurrent, onClick, drag, ...move }: DomainProps) {
  const { t } = useTranslation("common");
  // Both the anchor of the menu and whether it is open: null means closed.
  const [menuAt, setMenuAt] = useState<HTMLElement | null>(null);
  return (
    <>
      <button
        type="button"
        aria-label={count > 0 ? spoken : undefined}
        aria-current={isCurrent ? "page" : undefined}
        onClick={onClick}
        onContextMenu={(event) => {
          // Without this the browser's own menu would open too.
          event.preventDefault();
          // The button itself, even if the press hit the icon or the badge inside it, so the menu
          // keeps the same anchor.
          setMenuAt(event.currentTarget);
        }}
        {...drag.events}
        style={{ order: drag.place }}
        className={cx(
          // kana stand closer together: six of them fit
          "flex h-12 w-[calc(var(--rail-width)-8px)] flex-col items-center justify-center gap-0.5 rounded-card text-2xs [font-feature-settings:'palt'] focus-visible:outline-2 focus-visible:outline-ring",
          isCurrent ? "bg-surface font-semibold shadow-raised" : "text-muted hover:bg-hover",
          drag.isDragged && "opacity-50",
          // the widest name of all languages would touch the edges
          label.length > 10 && "tracking-[-0.04em]",
        )}
      >
        <span className="relative">
          <Icon size={20} strokeWidth={1.6} aria-hidden />
          {count > 0 && (
            <span className="absolute -top-1.5 left-3 flex">
              <Badge tone="count">{count > MOST_COUNTED ? `${MOST_COUNTED}+` : count}</Badge>
            </span>
          )}
        </span>
        {label}
      </button>
      <ContextMenu
        open={menuAt !== null}
        anchorEl={menuAt}
        placement="right-start"
        onClose={() => setMenuAt(null)}
      >
        <ContextMenuEntries
          entries={[
            { label: t("up", "上移"), icon: <ArrowUp />, disabled: !move.moveUp, onSelect: move.moveUp },
            {
              label: t("down", "下移"),
              icon: <ArrowDown />,
              disabled: !move.moveDown,
              onSelect: move.moveDown,
            },
          ]}
        />
      </ContextMenu>
    </>
  );
}

/** Leads to everything of the person's own, and back. */
function UserAvatarRailButton() {
  const { t } = useTranslation("sidebar");
  const user = useAuthStore((state) => state.user);
  const { currentTab, setCurrentTab } = useMainNavStore();
  const label = t("rail.profileSettings", "个人资料");
  // A second press leads to the tasks, not to the tab that was current before "me".
  const isOpen = currentTab === "me";
  return (
    <Tooltip content={label} side="right">
      <button
        type="button"
        aria-label={label}
        aria-pressed={isOpen}
        data-onboarding-target="new-user-organization-me-entry"
        onClick={() => setCurrentTab(isOpen ? "agent" : "me")}
        className="flex size-10 items-center justify-center rounded-card hover:bg-hover focus-visible:outline-2 focus-visible:outline-ring aria-pressed:bg-surface aria-pressed:shadow-raised"
      >
        <UserAvatar
          name={user?.nickname || user?.username || ""}
          avatarUrl={user?.avatar}
          seed={user?.id}
          size={28}
          decorative
        />
      </button>
    </Tooltip>
  );
}
