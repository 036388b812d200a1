/*
 * Asks for a role, has an invitation link made for it and then shows that link for copying. The
 * token decides which of the two is shown: while it is null there are the role field and the
 * button that makes a link, afterwards the finished link. There is no way back within the
 * component, so another link needs a fresh mount. A failure keeps the first state, and the user
 * can try again.
 */
import { Copy, Link } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { OrganizationInvitationApi } from "#src/accounts/invitationApi.ts";
import { createInviteLink } from "#src/services/apiConfig.ts";
import { RefusalNotice } from "#src/shell/refusalNotice.tsx";
import { Button } from "#src/ui/button.tsx";
import { DialogFooter } from "#src/ui/dialog.tsx";
import { Field, Input } from "#src/ui/input.tsx";
import { copyInvitationLink } from "./copyLink.ts";
import { RoleField, type RoleFieldProps } from "./roleField.tsx";

/**
 * The inherited props belong to the role field and are passed on to it as a whole; only the role
 * itself is also read here.
 */
export interface InviteByLinkProps extends RoleFieldProps {
  organizationId: string;
  /**
   * Called once the request has succeeded. It doesn't close anything, as the link has yet to be
   * copied.
   */
  onInvited: () => void;
  onClose: () => void;
}

/** Makes a link that lets in whoever gets it. */
export function InviteByLink({ organizationId, onInvited, onClose, ...roleField }: InviteByLinkProps) {
  const { t } = useTranslation(["settings", "organization"]);
  const [token, setToken] = useState<string | null>(null);
  const [isBusy, setIsBusy] = useState(false);
  // Keeps whatever was thrown as it is, for the notice to put into words; null means that nothing
  // failed.
  const [failure, setFailure] = useState<unknown>(null);

  const create = async () => {
    setIsBusy(true);
    setFailure(null);
    try {
      // The link gets the role chosen at this moment. The role field disappears once there is a
      // token, so the role can't seem to change afterwards.
      const { token } = await OrganizationInvitationApi.createLinkInvitation(organizationId, roleField.role);
      setToken(token ?? null);
      onInvited();
    } catch (error) {
      setFailure(error);
    }
    // Runs after a failure, too, because the catch keeps the error to itself; otherwise the button
    // would go on loading.
    setIsBusy(false);
  };

  return (
    <div className="flex flex-col gap-4">
      {token ? (
        <Field
          label={t("organization:members.linkInvitation")}
          hint={t("organization:members.linkInvitationDetailsHint")}
        >
          <Input readOnly value={createInviteLink(token)} onFocus={({ target }) => target.select()} />
        </Field>
      ) : (
        <RoleField {...roleField} disabled={isBusy} />
      )}
      {failure !== null && (
        <RefusalNotice failure={failure} otherwise={t("invite.createLinkFailed")} onLeave={onClose} />
      )}
      <DialogFooter>
        <Button onClick={onClose}>{token ? t("invite.done") : t("invite.cancel")}</Button>
        {token ? (
          <Button variant="primary" icon={<Copy size={14} />} onClick={() => void copyInvitationLink(token)}>
            {t("organization:members.copyLinkInvitation")}
          </Button>
        ) : (
          <Button variant="primary" icon={<Link size={14} />} loading={isBusy} onClick={() => void create()}>
            {t("invite.generateLink")}
          </Button>
        )}
      </DialogFooter>
    </div>
  );
}
