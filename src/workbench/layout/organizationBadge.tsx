/*
 * Shows an organisation by its logo, alone or with its name beside it. Both parts take the whole
 * organisation, so callers needn't know where a logo comes from.
 */
import { UserRound } from "lucide-react";
import { useTranslation } from "react-i18next";
import { shownNameOf } from "#src/accounts/organizationName.ts";
import type { Organization } from "#src/accounts/organizationStore.ts";
import { UserAvatar } from "#src/ui/avatar.tsx";

/** An organisation's logo and name. */
export function OrganizationBadge({ organization }: { organization: Organization }) {
  const { t } = useTranslation("settings");
  return (
    <span className="flex min-w-0 items-center gap-2">
      <OrganizationLogo organization={organization} />
      <span className="truncate">{shownNameOf(t, organization)}</span>
    </span>
  );
}

export function OrganizationLogo({ organization }: { organization: Organization }) {
  const { id, name, type, icon, settings } = organization;
  // A logo in the settings wins over the icon. Settings may be absent or hold something other than
  // a string there, and then the icon is used.
  const logo = typeof settings?.["logo_url"] === "string" ? settings["logo_url"] : icon;
  // Comes before the logo is used, so a personal organisation shows the figure even if it has a
  // logo.
  if (type === "personal") return <UserRound size={16} aria-hidden className="shrink-0 text-muted" />;
  return <UserAvatar name={name} avatarUrl={logo} seed={id} size={16} decorative className="rounded-[4px]" />;
}
