/*
 * Draws invitations as rows, one kind for links and one for people who were invited personally.
 * Both show the role and the expiry in the same row layout and end in a button that cancels. The
 * rows keep no state and send no cancellation themselves: they hand the invitation's id to the
 * parent, which says through a prop whether cancelling is under way.
 */
import { Copy, Link, Mail, Send } from "lucide-react";
import { useTranslation } from "react-i18next";
import { getInvitationDisplayLabel, type OrganizationInvitation } from "#src/accounts/invitationApi.ts";
import { Badge } from "#src/ui/badge.tsx";
import { Button } from "#src/ui/button.tsx";
import { copyInvitationLink } from "./copyLink.ts";
import { CancelInvitationButton, Expiry, Row, RowIcon } from "./parts.tsx";

export interface InvitationRowProps {
  invitation: OrganizationInvitation;
  isCancelling: boolean;
  onCancel: (invitationId: string) => void;
}

/** A link that lets people in. */
export function LinkInvitationRow({ invitation, isCancelling, onCancel }: InvitationRowProps) {
  const { t } = useTranslation("organization");
  // A missing count is taken as 0, so the link is shown as active; a count of 3 gives the green
  // badge with that number instead.
  const { id, role, use_count: count = 0, token, expires_at } = invitation;
  // The copy button needs the token, since the link is built from it. Without one the invitation
  // can still be cancelled.
  return (
    <Row
      picture={<RowIcon Icon={Link} />}
      title={t("members.linkInvitation")}
      badges={
        <>
          <Badge>{t(`members.roles.${role}`)}</Badge>
          {count > 0 ? (
            <Badge tone="success">{t("members.linkInvitationUsed", { count })}</Badge>
          ) : (
            <Badge>{t("members.linkInvitationActive")}</Badge>
          )}
        </>
      }
      detail={<Expiry at={expires_at} />}
      actions={
        <>
          {token && (
            <Button
              size="small"
              variant="ghost"
              icon={<Copy size={13} />}
              onClick={() => void copyInvitationLink(token)}
            >
              {t("members.copyLinkInvitation")}
            </Button>
          )}
          <CancelInvitationButton isCancelling={isCancelling} onCancel={() => onCancel(id)} />
        </>
      }
    />
  );
}

/** Somebody who has not answered yet. */
export function PendingInvitationRow({ invitation, isCancelling, onCancel }: InvitationRowProps) {
  const { t } = useTranslation("organization");
  // The detail may be missing. Its dot is then left out as well, so that the expiry stands alone.
  const { title, detail } = getInvitationDisplayLabel(invitation, t);
  // Only email invitations get the envelope; any other type gets the Send icon.
  return (
    <Row
      picture={<RowIcon Icon={invitation.invite_type === "email" ? Mail : Send} />}
      title={title}
      badges={
        <>
          <Badge>{t(`members.roles.${invitation.role}`)}</Badge>
          <Badge tone="warning">{t("members.statusPending")}</Badge>
        </>
      }
      detail={
        <>
          {detail && (
            <>
              <span className="truncate">{detail}</span>
              <span aria-hidden>·</span>
            </>
          )}
          <Expiry at={invitation.expires_at} />
        </>
      }
      actions={
        <CancelInvitationButton isCancelling={isCancelling} onCancel={() => onCancel(invitation.id)} />
      }
    />
  );
}
