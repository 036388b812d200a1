/*
 * Shows the waiting invitations as a list of buttons and passes the chosen one to the caller. It
 * keeps no state and sends nothing: the caller supplies the list, decides what a choice leads to
 * and takes the dialog away. Each row names the organisation, who invited (if known), the role on
 * offer and the moment of expiry.
 */
import { Building2, ChevronRight } from "lucide-react";
import { useTranslation } from "react-i18next";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogScrollBody,
  DialogTitle,
} from "#src/ui/dialog.tsx";
import { formatMoment } from "#src/ui/times.ts";
import type { OrganizationInvitation } from "../invitationApi.ts";

export interface InvitationListDialogProps {
  /**
   * Shown in the order given. The ids serve as React keys, so they must be unique within the list.
   */
  invitations: readonly OrganizationInvitation[];
  /**
   * Receives the whole invitation, not just its id, so the caller needn't look it up again.
   */
  onSelect: (invitation: OrganizationInvitation) => void;
  /**
   * The dialog is rendered as permanently open, so it goes only when the caller stops rendering it
   * in response to this call.
   */
  onClose: () => void;
}

/** Several invitations wait: which one first? */
export function InvitationListDialog({ invitations, onSelect, onClose }: InvitationListDialogProps) {
  // Keys without a prefix are looked up in "workspace", the first namespace. The i18n object
  // supplies the language in which the expiry is written.
  const { t, i18n } = useTranslation(["workspace", "common"]);
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent className="max-w-[440px]">
        <DialogHeader icon={<Building2 />}>
          <DialogTitle>{t("invitationList.title")}</DialogTitle>
          <DialogDescription>
            {t("invitationList.description", { count: invitations.length })}
          </DialogDescription>
        </DialogHeader>
        <DialogScrollBody className="flex flex-col gap-2">
          {invitations.map((invitation) => (
            <button
              key={invitation.id}
              type="button"
              onClick={() => onSelect(invitation)}
              className="flex items-center gap-3 rounded-card border border-line px-3 py-2 text-left transition-colors hover:border-line-strong hover:bg-hover"
            >
              <span className="flex min-w-0 flex-1 flex-col">
                <span className="truncate font-semibold">{invitation.organization_name}</span>
                <span className="truncate text-sm text-muted">
                  {invitation.invited_by_name && (
                    <>{t("invitationList.from", { name: invitation.invited_by_name })} · </>
                  )}
                  {t(`members.roles.${invitation.role}`)}
                </span>
                <span className="text-sm text-faint">
                  {t("members.expiresAt", { date: formatMoment(invitation.expires_at, i18n.language) })}
                </span>
              </span>
              <ChevronRight size={14} aria-hidden className="shrink-0 text-faint" />
            </button>
          ))}
        </DialogScrollBody>
      </DialogContent>
    </Dialog>
  );
}
