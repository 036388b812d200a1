import type { AgentList } from "./agent.ts";
import { get, patch, path, post, put, remove } from "./path.ts";
import type { ProjectList } from "./project.ts";
import type { PlaceSearchQuery, UnifiedSearchResponse } from "./search.ts";
import type {
  ContextItem,
  FileLink,
  FileLinkQuery,
  ItemPage,
  ItemQuery,
  KnowledgeChildrenQuery,
  KnowledgeTree,
  KnowledgeTreeNode,
  KnowledgeTreeQuery,
  ReorderSiblingsRequest,
  TrashQuery,
  UploadFileRequest,
} from "./resource.ts";

/** Organisations, their members and invitations. */
export type OrganizationRole = "owner" | "admin" | "editor" | "viewer";

export const ORGANIZATION = {
  LIST: get<{ organizations: OrganizationRecord[]; total: number }>`/context/organizations`,
  CREATE: post<OrganizationRecord, CreateOrganizationRequest>`/context/organizations`,
  CREATE_POLICY: get<OrganizationCreatePolicy>`/context/organizations/create-policy`,
  DEFAULT: get<OrganizationRecord>`/context/organizations/default`,
  HEALTH: get<{ status: "ok" }>`/context/organizations/health`,
  DETAIL: (organizationId: string) => get<OrganizationRecord>`/context/organizations/${organizationId}`,
  UPDATE: (organizationId: string) =>
    patch<OrganizationRecord, UpdateOrganizationRequest>`/context/organizations/${organizationId}`,
  DELETE: (organizationId: string) => remove`/context/organizations/${organizationId}`,
  LEAVE: (organizationId: string) => post`/context/organizations/${organizationId}/leave`,
  /** Hands the organisation over to a new owner. */
  TRANSFER: (organizationId: string) =>
    post<OrganizationRecord, { user_id: string }>`/context/organizations/${organizationId}/transfer`,
  /** How people show in the organisation. */
  PROFILES: (organizationId: string) =>
    post<ProfileList, ProfilesRequest>`/context/organizations/${organizationId}/profiles`,
  /** Which services the organisation can use. */
  SERVICES: (organizationId: string) =>
    get<OrganizationServices>`/context/organizations/${organizationId}/services`,

  SEARCH: (organizationId: string) =>
    get<UnifiedSearchResponse, PlaceSearchQuery>`/context/organizations/${organizationId}/search`,
  CONTEXT_ITEMS: (organizationId: string) =>
    get<ItemPage, ItemQuery>`/context/organizations/${organizationId}/items`,
  KNOWLEDGE_TREE: (organizationId: string) =>
    get<KnowledgeTree, KnowledgeTreeQuery>`/context/organizations/${organizationId}/knowledge-tree`,
  KNOWLEDGE_TREE_CHILDREN: (organizationId: string, nodeId: string) =>
    get<
      { children: KnowledgeTreeNode[] },
      KnowledgeChildrenQuery
    >`/context/organizations/${organizationId}/knowledge-tree/${nodeId}/children`,
  KNOWLEDGE_TREE_REORDER_SIBLINGS: (organizationId: string) =>
    post<null, ReorderSiblingsRequest>`/context/organizations/${organizationId}/knowledge-tree/reorder`,
  FILE_UPLOAD: (organizationId: string) =>
    post<ContextItem, UploadFileRequest>`/context/organizations/${organizationId}/files`,
  FILE_DOWNLOAD_URL: (organizationId: string, itemId: string) =>
    get<FileLink, FileLinkQuery>`/context/organizations/${organizationId}/files/${itemId}/download-url`,
  FILE_TRASH: (organizationId: string, fileId: string) =>
    post`/context/organizations/${organizationId}/files/${fileId}/trash`,
  FILE_RESTORE: (organizationId: string, fileId: string) =>
    post`/context/organizations/${organizationId}/files/${fileId}/restore`,
  FILE_PERMANENT: (organizationId: string, fileId: string) =>
    remove`/context/organizations/${organizationId}/files/${fileId}/permanent`,
  /** The trash, with what the person manages. */
  TRASH: (organizationId: string) =>
    get<ItemPage, TrashQuery>`/context/organizations/${organizationId}/trash`,
  /** Empties the trash of what is the person's own, wherever it lay. */
  TRASH_EMPTY: (organizationId: string) =>
    post<{ deleted: number }>`/context/organizations/${organizationId}/trash/empty`,
  /** The owner's own, and all of them for those who run the organisation. */
  TRASHED_PROJECTS: (organizationId: string) =>
    get<ProjectList>`/context/organizations/${organizationId}/trash/projects`,
  DEACTIVATED_AGENTS: (organizationId: string) =>
    get<AgentList>`/context/organizations/${organizationId}/agents/deactivated`,
} as const;

export const ORGANIZATION_MEMBER = {
  LIST: (organizationId: string) =>
    get<OrganizationMembersPage, MemberQuery>`/context/organizations/${organizationId}/members`,
  IDENTITY_SNAPSHOTS: (organizationId: string) =>
    get<IdentityList>`/context/organizations/${organizationId}/members/identity-snapshots`,
  ADD: (organizationId: string) =>
    post<OrganizationMemberRecord, AddMemberRequest>`/context/organizations/${organizationId}/members`,
  UPDATE: (organizationId: string, userId: string) =>
    put<null, Pick<AddMemberRequest, "role">>`/context/organizations/${organizationId}/members/${userId}`,
  REMOVE: (organizationId: string, userId: string) =>
    remove`/context/organizations/${organizationId}/members/${userId}`,
} as const;

export const ORGANIZATION_INVITATION = {
  CREATE_EMAIL: (organizationId: string) =>
    post<InvitationRecord, EmailInvitation>`/context/organizations/${organizationId}/invitations/email`,
  CREATE_LINK: (organizationId: string) =>
    post<InvitationRecord, LinkInvitation>`/context/organizations/${organizationId}/invitations/link`,
  CREATE_DIRECT: (organizationId: string) =>
    post<InvitationRecord, DirectInvitation>`/context/organizations/${organizationId}/invitations/direct`,
  CREATE_PHONE: (organizationId: string) =>
    post<InvitationRecord, PhoneInvitation>`/context/organizations/${organizationId}/invitations/phone`,
  /** The invitations that wait for an answer, and the links that still let people in. */
  LIST: (organizationId: string) =>
    get<{ invitations: InvitationRecord[] }>`/context/organizations/${organizationId}/invitations`,
  CANCEL: (organizationId: string, invitationId: string) =>
    remove`/context/organizations/${organizationId}/invitations/${invitationId}`,
  /** What an invitation is about; can be asked before signing in, too. */
  INFO: (token: string) => get<InvitationInfo>`/invitations/link/${token}`,
  ACCEPT: (token: string) => post<InvitationAnswer, JoinRequest>`/invitations/link/${token}/accept`,
  RESPOND: (invitationId: string) =>
    post<InvitationAnswer, RespondInvitationRequest>`/invitations/${invitationId}/respond`,
  /** The invitations that wait for the signed-in user. */
  MY_PENDING: get<{ invitations: InvitationRecord[] }>`/invitations/pending`,
} as const;

/** The web page of an invitation link, beside the API. */
export const INVITATION_PAGE = (token: string) => path`/invite/${token}`;

export interface OrganizationRecord {
  id: string;
  name: string;
  description?: string;
  icon?: string;
  type: "personal" | "team";
  owner_id: string;
  is_default: boolean;
  settings?: Record<string, unknown>;
  created_at: string;
  updated_at: string;
}

export interface CreateOrganizationRequest {
  name: string;
  description?: string;
  settings?: Record<string, unknown>;
  default_agent_device_fingerprint?: string;
  default_agent_working_dir?: string;
  default_agent_working_dir_type?: "mixed";
}

/** Absent fields stay as they are, each of the `settings`, too. An empty text removes one, and null a setting. */
export interface UpdateOrganizationRequest {
  name?: string;
  description?: string;
  icon?: string;
  settings?: Record<string, unknown>;
}

export interface OrganizationCreatePolicy {
  allowed: boolean;
  max_allowed: number;
}

export interface OrganizationServices {
  services: Record<string, { enabled: boolean; reason?: string }>;
}

export interface OrganizationMemberRecord {
  id: string;
  user_id: string;
  role: OrganizationRole;
  joined_at: string;
  /** The name the member carries in this organisation. */
  nickname?: string;
  /** `user.nickname` is the name to show: the one carried here, else the account's. */
  user: { nickname?: string; username?: string; email?: string; phone?: string; avatar?: string };
}

export interface OrganizationMembersPage {
  members: OrganizationMemberRecord[];
  total: number;
}

export interface MemberQuery {
  search?: string;
  role?: OrganizationRole;
  offset?: number;
  limit?: number;
}

export interface AddMemberRequest {
  user_id: string;
  role: OrganizationRole;
}

export interface IdentityList {
  identities: IdentitySnapshot[];
}

export interface IdentitySnapshot {
  user_id: string;
  display_name: string;
}

export interface ProfilesRequest {
  user_ids: readonly string[];
}

export interface ProfileList {
  profiles: ProfileRecord[];
}

export interface ProfileRecord {
  id: string;
  nickname: string;
  username: string;
  avatar: string;
  avatar_version: number;
  revision: number;
}

interface NewInvitation {
  role: OrganizationRole;
  expires_hours: number;
}
export type EmailInvitation = NewInvitation & { email: string };
export type PhoneInvitation = NewInvitation & { phone: string };
export type DirectInvitation = NewInvitation & { user_id: string };
/** How often the link may be used; -1 for any number of times. */
export type LinkInvitation = NewInvitation & { max_uses: number };

export interface InvitationRecord {
  id: string;
  organization_id: string;
  organization_name?: string;
  invite_type: "email" | "link" | "direct" | "phone";
  role: OrganizationRole;
  status: "pending" | "accepted" | "declined" | "cancelled" | "expired";
  expires_at: string;
  created_at: string;
  email?: string;
  invite_phone?: string;
  invited_user_id?: string;
  invited_user_phone?: string;
  invited_user_nickname?: string;
  invited_by_name?: string;
  /** The token of a link invitation, only for those who may manage it. */
  token?: string;
  use_count?: number;
  /** How often the link may be used; -1 for any number of times. */
  max_uses?: number;
}

/** What a link offers, readable before signing in. */
export interface InvitationInfo {
  organization_id: string;
  organization_name: string;
  organization_icon?: string;
  invited_by_name?: string;
  role: OrganizationRole;
  expires_at: string;
  already_member: boolean;
}

export interface InvitationAnswer {
  organization_id: string;
  organization_name: string;
  role: OrganizationRole;
  accepted: boolean;
}

export interface JoinRequest {
  /** The name to carry in the organisation; without one the account's nickname shows. */
  nickname?: string;
}

export interface RespondInvitationRequest extends JoinRequest {
  accept: boolean;
}

/** Gateway messages about organisations. */
export const ORGANIZATION_EVENT = {
  MEMBERSHIP_CHANGED: "organization.membership_changed",
  UPDATED: "organization.updated",
  /** Told to everybody in the organisation: somebody came or went, has another role, or is invited. */
  MEMBERS_CHANGED: "organization.members_changed",
  /** Tells a person that they are invited. */
  INVITATION: "organization.invitation",
  /** An invitation was answered or withdrawn elsewhere: lists that show it reload. */
  INVITATION_SYNC: "organization.invitation.sync",
} as const;

export interface MembershipChangedPayload {
  added: string[];
  removed: string[];
  /** Every organisation the user belongs to now. */
  all_ids: string[];
  primary_id: string | null;
  reason: string;
}

export interface MembersChangedPayload {
  organization_id: string;
}

/** What has changed of an organisation. Absent fields are as they were. */
export interface OrganizationUpdatedPayload extends Partial<
  Pick<OrganizationRecord, "name" | "description" | "icon" | "settings" | "updated_at">
> {
  organization_id: string;
}

export interface InvitationPayload {
  invitation_id: string;
  organization_id: string;
  organization_name: string;
}

export type OrganizationErrorCode =
  /** The user has no access, or there is no such organisation. */
  | "ORGANIZATION_ACCESS_DENIED"
  | "ORGANIZATION_NAME_CONFLICT"
  | "ORGANIZATION_LIMIT_EXCEEDED"
  | "ORGANIZATION_FULL"
  | "PERSONAL_ORGANIZATION"
  | "OWNER_MUST_TRANSFER"
  | "PERMISSION_DENIED"
  | "USER_NOT_FOUND"
  | "MEMBER_NOT_FOUND"
  | "ALREADY_MEMBER"
  /** People who share no organisation with the caller can't be added directly. */
  | "INVITE_INSTEAD";

export type InvitationErrorCode =
  | "INVITATION_NOT_FOUND"
  | "INVITATION_EXPIRED"
  | "INVITATION_CANCELLED"
  /** The link has let in as many people as it may. */
  | "INVITATION_USED_UP"
  /** The invitation is answered, perhaps by the same person in another window. */
  | "INVITATION_ANSWERED"
  | "INVITATION_NOT_FOR_YOU"
  | "ALREADY_MEMBER"
  | "ORGANIZATION_FULL";
