import { UserRound } from "lucide-react";
import { useTranslation } from "react-i18next";
import { shownNameOf } from "#src/accounts/organizationName.ts";
import type { Organization } from "#src/accounts/organizationStore.ts";
import { UserAvatar } from "#src/ui/avatar.tsx";

/** An organisation's logo and name. */
export function OrganizationBadge({ organization }: { organization: Organization }) {
  const { t } = useTranslation("settings");
  const { id, name, type, icon, settings } = organization;
  const isPersonal = type === "personal";
  const logo = typeof settings?.["logo_url"] === "string" ? settings["logo_url"] : icon;
  return (
    <span className="flex min-w-0 items-center gap-1.5">
      {isPersonal ? (
        <UserRound size={16} aria-hidden className="shrink-0 text-muted" />
      ) : (
        <UserAvatar name={name} avatarUrl={logo} seed={id} size={16} decorative className="rounded-[4px]" />
      )}
      <span className="truncate">{shownNameOf(t, organization)}</span>
    </span>
  );
}
