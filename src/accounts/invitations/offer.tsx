/*
 * Renders the heading of an invitation: the organisation's avatar and name, who invites into which
 * role, and when the offer expires. It holds no state, and takes plain values instead of an
 * invitation record, so that callers can fill it from differently shaped data. Its title and
 * description are dialog parts, so it belongs inside a dialog's content.
 */
import { useTranslation } from "react-i18next";
import type { OrganizationRole } from "#protocol/api/organization.ts";
import { UserAvatar } from "#src/ui/avatar.tsx";
import { DialogDescription, DialogTitle } from "#src/ui/dialog.tsx";
import { formatMoment } from "#src/ui/times.ts";

export interface InvitationOfferProps {
  /**
   * Also the seed of the avatar, which thus doesn't depend on the name alone.
   */
  organizationId: string;
  organizationName: string;
  organizationIcon?: string | undefined;
  /**
   * When this is missing or empty, a general wording for an administrator takes its place.
   */
  inviter?: string | undefined;
  role: OrganizationRole;
  expiresAt: string;
}

/** Who invites into what: the head of the dialogs that answer an invitation. */
export function InvitationOffer({
  organizationId,
  organizationName,
  organizationIcon,
  inviter,
  role,
  expiresAt,
}: InvitationOfferProps) {
  // Keys without a prefix come from "common"; the role and the expiry name "organization"
  // explicitly.
  const { t, i18n } = useTranslation(["common", "organization"]);
  return (
    <header className="flex gap-3 pr-6">
      <UserAvatar
        name={organizationName}
        seed={organizationId}
        avatarUrl={organizationIcon}
        size={40}
        decorative
        className="rounded-card"
      />
      <div className="flex min-w-0 flex-col gap-1">
        <DialogTitle className="pr-0 break-words">
          {t("notification.invitation.receivedFromTitle", { organization: organizationName })}
        </DialogTitle>
        <DialogDescription>
          {t("notification.invitation.receivedByWithRole", {
            inviter: inviter || t("notification.invitation.adminFallback"),
            role: t(`organization:members.roles.${role}`),
          })}
        </DialogDescription>
        <p className="text-sm text-faint">
          {t("organization:members.expiresAt", { date: formatMoment(expiresAt, i18n.language) })}
        </p>
      </div>
    </header>
  );
}
