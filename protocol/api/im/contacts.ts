import { get, post } from "../path.ts";

/** People of other organisations. */
export const EXTERNAL_CONTACT = {
  LIST: get<
    { contacts: ExternalContactRecord[]; invitations: ExternalInvitationRecord[] },
    { organization_id: string }
  >`/im/external-contacts`,
  /** Whether somebody has this whole number, by an id that holds for 15 minutes. */
  DISCOVER: post<
    { user_id: string },
    { organization_id: string; phone: string }
  >`/im/external-contacts/discover`,
  INVITE: post<
    ExternalInvitationRecord,
    { organization_id: string; user_id: string; note?: string }
  >`/im/external-contacts/invitations`,
  RESOLVE: (invitationId: string, action: "accept" | "reject" | "cancel") =>
    post<null, { organization_id: string }>`/im/external-contacts/invitations/${invitationId}/${action}`,
  CHANGE: (contactId: string, action: "block" | "unblock" | "remove") =>
    post<null, { organization_id: string }>`/im/external-contacts/${contactId}/${action}`,
} as const;

export interface ExternalContactRecord {
  contact_id: string;
  peer_user_id: string;
  display_name: string;
  avatar_url: string;
  peer_organization_id: string;
  peer_organization_name: string;
  /** Whether this person has blocked the contact. */
  is_blocked: boolean;
}

export interface ExternalInvitationRecord {
  invitation_id: string;
  direction: "incoming" | "outgoing";
  /**
   * The other person's id. Of whoever was invited the sender knows only the number, which stands in the place of the
   * name, until they accept.
   */
  peer_user_id: string;
  peer_organization_id: string;
  peer_organization_name: string;
  display_name: string;
  avatar_url: string;
  note: string;
}
