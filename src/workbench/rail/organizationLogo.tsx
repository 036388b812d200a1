/*
 * Picks the picture first and the form second: a personal account with no picture gets the plain
 * sign, and any other organisation goes to UserAvatar even without a logo, with its name and id.
 */
import { UserRound } from "lucide-react";
import type { Organization } from "#src/accounts/organizationStore.ts";
import { UserAvatar } from "#src/ui/avatar.tsx";
import { cx } from "#src/ui/className.ts";

/** An organisation's logo; a personal account without one has a person's sign. */
export function OrganizationLogo({
  organization: { id, name, type, icon, settings },
  size = 16,
}: {
  organization: Organization;
  size?: 16 | 32;
}) {
  const isLarge = size === 32;
  // A logo_url in the settings counts only if it is a string, and then it wins over icon.
  const logo = typeof settings?.["logo_url"] === "string" ? settings["logo_url"] : icon;
  if (type === "personal" && !logo)
    return (
      <span
        aria-hidden
        className={cx("flex shrink-0 text-muted", isLarge && "rounded-card bg-hover p-1.5 text-foreground")}
      >
        <UserRound size={isLarge ? 20 : 16} strokeWidth={isLarge ? 1.6 : undefined} />
      </span>
    );
  return (
    <UserAvatar
      name={name}
      avatarUrl={logo}
      seed={id}
      size={size}
      decorative
      className={isLarge ? "rounded-card" : "rounded-[4px]"}
    />
  );
}
