import { CircleCheckBig, type LucideIcon } from "lucide-react";
import { useTranslation } from "react-i18next";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { useWaitingSessions } from "#src/chat/runtime/waitingSessions.ts";
import { type Domain as RegisteredDomain, registeredDomains } from "#src/shell/domains.ts";
import { PROJECTS, useMainNavStore } from "#src/shell/navigation.ts";
import { useSettingsSpaceStore } from "#src/shell/useSettingsSpaceStore.ts";
import { UserAvatar } from "#src/ui/avatar.tsx";
import { Badge } from "#src/ui/badge.tsx";
import { cx } from "#src/ui/className.ts";
import { Tooltip } from "#src/ui/tooltip.tsx";
import {
  leaveProjectConversation,
  useIsInProjectConversation,
  useWaitingInProjects,
} from "../projects/projectConversations.ts";
import { NotificationBell } from "./notificationBell.tsx";
import { OrganizationSwitcher } from "./organizationSwitcher.tsx";

const MOST_COUNTED = 99;

/** At the window's edge: the organisation, what the window can show, and what is the person's own. */
export function ActivityRail() {
  const { t } = useTranslation("sidebar");
  const { currentTab, setCurrentTab } = useMainNavStore();
  const closeSettings = useSettingsSpaceStore((state) => state.closeSettings);
  const isInProject = useIsInProjectConversation();
  const shown = isInProject ? PROJECTS : currentTab;
  const open = (id: string) => {
    if (id === "agent") leaveProjectConversation();
    closeSettings();
    setCurrentTab(id);
  };
  const waiting = useWaitingSessions().length - useWaitingInProjects();
  return (
    <div className="flex w-(--rail-width) shrink-0 flex-col items-center gap-1 border-r border-line pt-1 pb-3 select-none">
      <OrganizationSwitcher />
      <nav aria-label={t("rail.navigation", "主导航")}>
        <Domain
          icon={CircleCheckBig}
          label={t("rail.domains.tasks", "任务")}
          isCurrent={shown === "agent"}
          count={waiting}
          countLabel={t("rail.waiting", "等你处理：{{count}}", { count: waiting })}
          onClick={() => open("agent")}
        />
        {registeredDomains().map((domain) => (
          <DomainOfRoom
            key={domain.id}
            domain={domain}
            isCurrent={shown === domain.id}
            onClick={() => open(domain.id)}
          />
        ))}
      </nav>
      <span className="flex-1" />
      <NotificationBell />
      <ProfileButton />
    </div>
  );
}

interface RegisteredDomainProps {
  domain: RegisteredDomain;
  isCurrent: boolean;
  onClick: () => void;
}

function DomainOfRoom({ domain, ...rest }: RegisteredDomainProps) {
  const { t, i18n } = useTranslation("sidebar");
  const { icon, useUnread = useNothing, useWaiting = useNothing } = domain;
  const label = i18n.t(domain.label);
  const count = useUnread();
  const waiting = useWaiting();
  return (
    <Domain
      icon={icon}
      label={label}
      count={count + waiting}
      countLabel={[
        count > 0 && t("mainNav.unreadLabel", "{{label}}，{{count}} 条未读", { label, count }),
        waiting > 0 && t("rail.waiting", "等你处理：{{count}}", { count: waiting }),
      ]
        .filter(Boolean)
        .join(" ")}
      {...rest}
    />
  );
}

const useNothing = () => 0;

interface DomainProps {
  icon: LucideIcon;
  label: string;
  isCurrent: boolean;
  /** Of what waits there for the person. */
  count: number;
  countLabel: string;
  onClick: () => void;
}

function Domain({ icon: Icon, label, isCurrent, count, countLabel, onClick }: DomainProps) {
  return (
    <button
      type="button"
      aria-current={isCurrent ? "page" : undefined}
      onClick={onClick}
      className={cx(
        // kana stand closer together: six of them fit
        "flex h-12 w-14 flex-col items-center justify-center gap-0.5 rounded-card text-2xs [font-feature-settings:'palt'] focus-visible:outline-2 focus-visible:outline-ring",
        isCurrent ? "bg-surface font-semibold shadow-raised" : "text-muted hover:bg-hover",
      )}
    >
      <span className="relative">
        <Icon size={20} strokeWidth={1.6} aria-hidden />
        {count > 0 && (
          <span className="absolute -top-1.5 left-3 flex">
            <Badge tone="count">
              <span aria-hidden>{count > MOST_COUNTED ? `${MOST_COUNTED}+` : count}</span>
            </Badge>
          </span>
        )}
      </span>
      {label}
      {count > 0 && <span className="sr-only">{countLabel}</span>}
    </button>
  );
}

/** Leads to everything of the person's own, and back. */
function ProfileButton() {
  const { t } = useTranslation("sidebar");
  const user = useAuthStore((state) => state.user);
  const { currentTab, setCurrentTab } = useMainNavStore();
  const label = t("rail.profileSettings", "个人资料");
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
