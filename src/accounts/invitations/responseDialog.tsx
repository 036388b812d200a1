/*
 * Shows one invitation in a dialog and sends the user's answer to the server. The offer on top is
 * only for reading; the form below gets the shared answer state and the two requests, which differ
 * in the boolean they pass and in the join data that only acceptance carries. Both ways end in
 * onResponded, while leaving without an answer ends in onClose.
 */
import { useTranslation } from "react-i18next";
import { createLogger } from "#src/services/log.ts";
import { Dialog, DialogContent } from "#src/ui/dialog.tsx";
import { type OrganizationInvitation, OrganizationInvitationApi } from "../invitationApi.ts";
import { isInvitationOver, useAnswer } from "./answering.tsx";
import { JoinForm } from "./joinForm.tsx";
import { InvitationOffer } from "./offer.tsx";

export interface InvitationResponseDialogProps {
  invitation: OrganizationInvitation;
  onClose: () => void;
  /** Called when the invitation has its answer, or takes none any more. */
  onResponded: () => void;
}

const log = createLogger("InvitationResponseDialog");

/** Answers one invitation from the inbox. */
export function InvitationResponseDialog({
  invitation,
  onClose,
  onResponded,
}: InvitationResponseDialogProps) {
  const { t } = useTranslation("workspace");
  const answer = useAnswer(log);
  // Closing after an error that ended the invitation counts as answered, so the caller doesn't
  // keep offering something that can't be accepted any more.
  const close = isInvitationOver(answer.error) ? onResponded : onClose;
  return (
    <Dialog open onOpenChange={close}>
      <DialogContent className="max-w-[440px]">
        <InvitationOffer
          organizationId={invitation.organization_id}
          organizationName={invitation.organization_name ?? ""}
          inviter={invitation.invited_by_name}
          role={invitation.role}
          expiresAt={invitation.expires_at}
        />
        <JoinForm
          organizationId={invitation.organization_id}
          answer={answer}
          accept={(join) => OrganizationInvitationApi.respondToInvitation(invitation.id, true, join)}
          refusal={{
            label: t("invitation.accept.decline", "拒绝"),
            async run() {
              await OrganizationInvitationApi.respondToInvitation(invitation.id, false);
              // Reached only when the server took the refusal; a rejected request leaves the
              // dialog open.
              onResponded();
            },
          }}
          onDone={onResponded}
        />
      </DialogContent>
    </Dialog>
  );
}
