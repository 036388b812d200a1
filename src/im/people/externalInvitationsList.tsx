/*
 * Draws the invitations that wait, one row each, or an empty state when there are none. It holds
 * no state of its own: the busy id and the map of chosen organisations come down from the parent,
 * and every press goes back up through onAction or setAcceptAs. An outgoing invitation can be
 * withdrawn; any other can be rejected, or accepted under an organisation picked in the row.
 */
import { useTranslation } from "react-i18next";
import type { ExternalInvitationRecord } from "#protocol/api/im.ts";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { Select } from "#src/ui/select.tsx";
import { eligibleOrganizations, organizationToAcceptAs } from "./acceptAs.ts";
import { ExternalRow } from "./externalContactsList.tsx";

export type InvitationAction = "accept" | "reject" | "cancel";

interface ExternalInvitationsListProps {
  invitations: readonly ExternalInvitationRecord[];
  /**
   * Empty while nothing runs. A non-empty id disables the controls of all rows, but only the
   * accept button of the row it names shows as loading.
   */
  busyId: string;
  organizations: readonly { id: string; name: string }[];
  /** Where the person is now. */
  organizationId: string;
  /** The organisation under which each invitation will be accepted. */
  acceptAs: Readonly<Record<string, string>>;
  /**
   * Takes the whole map, so a row copies the current one and replaces its own key: with {a: "x"},
   * picking "y" in row b hands over {a: "x", b: "y"}.
   */
  setAcceptAs: (chosen: Readonly<Record<string, string>>) => void;
  onAction: (invitation: ExternalInvitationRecord, action: InvitationAction) => void;
}

export function ExternalInvitationsList({ invitations, ...rest }: ExternalInvitationsListProps) {
  const { t } = useTranslation("kivchat");
  // Stands after the hook, which has to run on every render.
  if (invitations.length === 0)
    return <EmptyState className="mt-8" title={t("externalContacts.noInvitations", "没有待处理的邀请")} />;
  return invitations.map((invitation) => (
    <Invitation key={invitation.invitation_id} invitation={invitation} {...rest} />
  ));
}

/**
 * Whatever the list gets besides the array passes through rest unchanged, so a new prop reaches
 * the rows without further wiring.
 */
type InvitationProps = Omit<ExternalInvitationsListProps, "invitations"> & {
  invitation: ExternalInvitationRecord;
};

function Invitation({
  invitation,
  busyId,
  organizations,
  organizationId,
  acceptAs,
  setAcceptAs,
  onAction,
}: InvitationProps) {
  const { t } = useTranslation("kivchat");
  const { invitation_id: id, display_name: name, peer_organization_name: from, note } = invitation;
  const isBusy = Boolean(busyId);
  // May be undefined. Then the select and the accept button are disabled, while rejecting stays
  // possible, as it needs no organisation.
  const chosen = organizationToAcceptAs(invitation, organizations, organizationId, acceptAs[id]);
  const label = t("externalContacts.acceptAs", "选择以哪个组织接受");
  return (
    <ExternalRow
      seed={invitation.peer_user_id || id}
      name={name}
      avatar={invitation.avatar_url}
      line={[from, note].filter(Boolean).join(" · ")}
    >
      {invitation.direction === "outgoing" ? (
        <Button disabled={isBusy} onClick={() => onAction(invitation, "cancel")}>
          {t("externalContacts.cancel", "撤回邀请")}
        </Button>
      ) : (
        <>
          <Select
            aria-label={label}
            placeholder={label}
            value={chosen?.id}
            disabled={isBusy || !chosen}
            onValueChange={(organization) => setAcceptAs({ ...acceptAs, [id]: organization })}
            options={eligibleOrganizations(invitation, organizations).map((organization) => ({
              value: organization.id,
              label: organization.name,
            }))}
          />
          <Button disabled={isBusy} onClick={() => onAction(invitation, "reject")}>
            {t("externalContacts.reject", "拒绝")}
          </Button>
          <Button
            disabled={isBusy || !chosen}
            loading={busyId === id}
            onClick={() => onAction(invitation, "accept")}
          >
            {t("externalContacts.accept", "接受")}
          </Button>
        </>
      )}
    </ExternalRow>
  );
}
