import type { TFunction } from "i18next";
import {
  type InvitationAnswer,
  type InvitationInfo,
  type InvitationRecord,
  type JoinRequest,
  ORGANIZATION_INVITATION,
  type OrganizationRole,
  type RespondInvitationRequest,
} from "#protocol/api/organization.ts";
import i18n from "#src/services/i18n.ts";
import { type OrganizationRequest, organizationRequest } from "./organization/request.ts";

export type OrganizationInvitation = InvitationRecord;
export type { InvitationAnswer, InvitationInfo };

/** Raised on the window when the server tells of an invitation to the user. */
export const INVITATION_RECEIVED_EVENT = "norvane:invitation-received";

export interface InvitationReceived {
  invitationId?: string;
  /** It was answered or withdrawn elsewhere. */
  isSync: boolean;
}

const PERSONAL_HOURS = 72;
const LINK_HOURS = 168;
const WITHOUT_LIMIT = -1;

const SEND_FAILED = { failureKey: "organization:invitation.errors.sendFailed" };
const LIST_FAILED = { failureKey: "organization:invitation.errors.listFailed" };

/** Invitations to organisations on the server. Every operation fails with the server's own words. */
export const OrganizationInvitationApi = {
  createEmailInvitation(
    organizationId: string,
    email: string,
    role: OrganizationRole = "editor",
    expires_hours = PERSONAL_HOURS,
  ): Promise<OrganizationInvitation> {
    const path = ORGANIZATION_INVITATION.CREATE_EMAIL(organizationId);
    return request({ method: "POST", path, body: { email, role, expires_hours }, ...SEND_FAILED });
  },

  createLinkInvitation(
    organizationId: string,
    role: OrganizationRole = "editor",
    max_uses = WITHOUT_LIMIT,
    expires_hours = LINK_HOURS,
  ): Promise<OrganizationInvitation> {
    return request({
      method: "POST",
      path: ORGANIZATION_INVITATION.CREATE_LINK(organizationId),
      body: { role, max_uses, expires_hours },
      failureKey: "organization:invitation.errors.createLinkFailed",
    });
  },

  createDirectInvitation(
    organizationId: string,
    user_id: string,
    role: OrganizationRole = "editor",
    expires_hours = PERSONAL_HOURS,
  ): Promise<OrganizationInvitation> {
    const path = ORGANIZATION_INVITATION.CREATE_DIRECT(organizationId);
    return request({ method: "POST", path, body: { user_id, role, expires_hours }, ...SEND_FAILED });
  },

  createPhoneInvitation(
    organizationId: string,
    phone: string,
    role: OrganizationRole = "editor",
    expires_hours = PERSONAL_HOURS,
  ): Promise<OrganizationInvitation> {
    const path = ORGANIZATION_INVITATION.CREATE_PHONE(organizationId);
    return request({ method: "POST", path, body: { phone, role, expires_hours }, ...SEND_FAILED });
  },

  /** Those that wait for an answer, and the links that still let people in. */
  async listInvitations(organizationId: string): Promise<OrganizationInvitation[]> {
    const path = ORGANIZATION_INVITATION.LIST(organizationId);
    return (await request<InvitationList>({ path, ...LIST_FAILED }))?.invitations ?? [];
  },

  async cancelInvitation(organizationId: string, invitationId: string): Promise<void> {
    await request({
      method: "DELETE",
      path: ORGANIZATION_INVITATION.CANCEL(organizationId, invitationId),
      failureKey: "organization:invitation.errors.cancelFailed",
    });
  },

  /** What a link offers; also for people who are not signed in. */
  getInvitationInfo(token: string): Promise<InvitationInfo> {
    return request({
      path: ORGANIZATION_INVITATION.INFO(token),
      failureKey: "organization:invitation.errors.notFound",
    });
  },

  acceptInvitation(token: string, join?: JoinRequest): Promise<InvitationAnswer> {
    return request({
      method: "POST",
      path: ORGANIZATION_INVITATION.ACCEPT(token),
      body: join,
      failureKey: "organization:invitation.errors.acceptFailed",
    });
  },

  /** Those of the signed-in user. */
  async listMyPendingInvitations(): Promise<OrganizationInvitation[]> {
    const path = ORGANIZATION_INVITATION.MY_PENDING;
    return (await request<InvitationList>({ path, ...LIST_FAILED }))?.invitations ?? [];
  },

  respondToInvitation(invitationId: string, accept: boolean, join?: JoinRequest): Promise<InvitationAnswer> {
    return request({
      method: "POST",
      path: ORGANIZATION_INVITATION.RESPOND(invitationId),
      body: { accept, ...join } satisfies RespondInvitationRequest,
      failureKey: "organization:invitation.errors.respondFailed",
    });
  },
};

export interface InvitationLabel {
  title: string;
  detail?: string;
}

/** Whom a pending invitation is for, as far as it is known. `t` reads the organisation's texts. */
export function getInvitationDisplayLabel(invitation: OrganizationInvitation, t: TFunction): InvitationLabel {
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

interface InvitationList {
  invitations?: OrganizationInvitation[];
}

type InvitationRequest = Omit<OrganizationRequest, "whatFailed"> & { failureKey: string };

const request = <Data>({ failureKey, ...rest }: InvitationRequest): Promise<Data> =>
  organizationRequest({ ...rest, whatFailed: () => i18n.t(failureKey) });
