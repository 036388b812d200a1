import type { TFunction } from "i18next";
import {
  type InvitationAnswer,
  type InvitationInfo,
  type InvitationRecord,
  type JoinRequest,
  ORGANIZATION_INVITATION as INVITATION,
  type OrganizationRole,
} from "#protocol/api/organization.ts";
import { apiService } from "#src/services/api.ts";

export type OrganizationInvitation = InvitationRecord;
export type { InvitationAnswer, InvitationInfo };

/** Raised on the window when the server tells of an invitation to the user. */
export const INVITATION_RECEIVED_EVENT = "norvane:invitation-received";

export interface InvitationReceived {
  invitationId?: string;
  /** Whether the invitation was answered or withdrawn elsewhere. */
  isSync: boolean;
}

const PERSONAL_HOURS = 72;
const LINK_HOURS = 168;
const WITHOUT_LIMIT = -1;

/** Invitations to organisations on the server. */
export const OrganizationInvitationApi = {
  createEmailInvitation: (
    organizationId: string,
    email: string,
    role: OrganizationRole = "editor",
    expires_hours = PERSONAL_HOURS,
  ): Promise<OrganizationInvitation> =>
    apiService.call(INVITATION.CREATE_EMAIL(organizationId), { body: { email, role, expires_hours } }),

  createLinkInvitation: (
    organizationId: string,
    role: OrganizationRole = "editor",
    max_uses = WITHOUT_LIMIT,
    expires_hours = LINK_HOURS,
  ): Promise<OrganizationInvitation> =>
    apiService.call(INVITATION.CREATE_LINK(organizationId), { body: { role, max_uses, expires_hours } }),

  createDirectInvitation: (
    organizationId: string,
    user_id: string,
    role: OrganizationRole = "editor",
    expires_hours = PERSONAL_HOURS,
  ): Promise<OrganizationInvitation> =>
    apiService.call(INVITATION.CREATE_DIRECT(organizationId), { body: { user_id, role, expires_hours } }),

  createPhoneInvitation: (
    organizationId: string,
    phone: string,
    role: OrganizationRole = "editor",
    expires_hours = PERSONAL_HOURS,
  ): Promise<OrganizationInvitation> =>
    apiService.call(INVITATION.CREATE_PHONE(organizationId), { body: { phone, role, expires_hours } }),

  /** The invitations that wait for an answer, and the links that still let people in. */
  listInvitations: async (organizationId: string): Promise<OrganizationInvitation[]> =>
    (await apiService.call(INVITATION.LIST(organizationId)))?.invitations ?? [],

  async cancelInvitation(organizationId: string, invitationId: string): Promise<void> {
    await apiService.call(INVITATION.CANCEL(organizationId, invitationId), { method: "DELETE" });
  },

  /** What a link offers; also for people who are not signed in. */
  getInvitationInfo: (token: string): Promise<InvitationInfo> => apiService.call(INVITATION.INFO(token)),

  acceptInvitation: (token: string, join: JoinRequest = {}): Promise<InvitationAnswer> =>
    apiService.call(INVITATION.ACCEPT(token), { body: join }),

  /** The invitations that wait for the signed-in user. */
  listMyPendingInvitations: async (): Promise<OrganizationInvitation[]> =>
    (await apiService.call(INVITATION.MY_PENDING))?.invitations ?? [],

  respondToInvitation: (
    invitationId: string,
    accept: boolean,
    join?: JoinRequest,
  ): Promise<InvitationAnswer> =>
    apiService.call(INVITATION.RESPOND(invitationId), { body: { accept, ...join } }),
};

export interface InvitationLabel {
  title: string;
  detail?: string;
}

/** Whom a pending invitation is for, as far as it is known. `t` reads the organisation's texts. */
export function getInvitationDisplayLabel(
  invitation: OrganizationInvitation,
  t: TFunction<"organization">,
): InvitationLabel {
  const { invite_type, email, invite_phone, invited_user_id: userId = "" } = invitation;
  const nickname = invitation.invited_user_nickname?.trim();
  if (invite_type === "phone") {
    const detail = t("members.phoneInvitation", { phone: invite_phone || userId });
    return nickname ? { title: nickname, detail } : { title: detail };
  }
  if (invite_type === "direct") {
    const detail = t("members.directInvitation", { userId });
    const title = nickname || invitation.invited_user_phone?.trim();
    if (title) return { title, detail };
    return { title: userId ? detail : t("members.directInvitationUnavailable") };
  }
  return { title: email || t("members.linkInvitation") };
}
