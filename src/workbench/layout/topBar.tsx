import { useTranslation } from "react-i18next";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { ConnectionStatusIndicator } from "#src/accounts/connectionIndicator.tsx";
import { useMainNavStore } from "#src/shell/navigation.ts";
import { UserAvatar } from "#src/ui/avatar.tsx";
import { Tooltip } from "#src/ui/tooltip.tsx";
import { InvitationsButton } from "./invitationsButton.tsx";
import { OrganizationSwitcher } from "./organizationSwitcher.tsx";

export function TopBar() {
  return (
    <header className="flex h-(--bar-height) shrink-0 items-center gap-1 px-2 select-none">
      <AccountButton />
      <OrganizationSwitcher />
      <div className="ml-auto flex min-w-0 items-center gap-1">
        <InvitationsButton />
        <ConnectionStatusIndicator />
      </div>
    </header>
  );
}

/** Leads to everything of the person's own, and back. */
function AccountButton() {
  const { t } = useTranslation("sidebar");
  const user = useAuthStore((state) => state.user);
  const { currentTab, setCurrentTab } = useMainNavStore();
  const label = t("rail.profileSettings", "个人资料");
  const isOpen = currentTab === "me";
  return (
    <Tooltip content={label}>
      <button
        type="button"
        aria-label={label}
        aria-pressed={isOpen}
        data-onboarding-target="new-user-organization-me-entry"
        onClick={() => setCurrentTab(isOpen ? "agent" : "me")}
        className="flex size-8 items-center justify-center rounded-control hover:bg-hover aria-pressed:bg-selected"
      >
        <UserAvatar
          name={user?.nickname || user?.username || ""}
          avatarUrl={user?.avatar}
          seed={user?.id}
          size={24}
          decorative
        />
      </button>
    </Tooltip>
  );
}
