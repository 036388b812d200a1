import {
  type IdentitySnapshot,
  ORGANIZATION_MEMBER,
  type OrganizationMemberRecord,
  type OrganizationRole,
} from "#protocol/api/organization.ts";
import { withQuery } from "#protocol/api/path.ts";
import { type OrganizationRequest, organizationRequest } from "./organization/request.ts";

export type OrganizationMember = OrganizationMemberRecord;

export interface OrganizationMembersPage {
  members: OrganizationMember[];
  total: number;
}

export interface MemberQuery {
  search?: string;
  role?: OrganizationRole;
  offset?: number;
  limit?: number;
}

/** Ownership is handed over, never given beside the present owner's. */
export const ASSIGNABLE_ROLES: readonly OrganizationRole[] = ["admin", "editor", "viewer"];

/** The members of an organisation on the server. */
export const MemberApiService = {
  getMembers(
    organizationId: string,
    { search, role, offset, limit }: MemberQuery = {},
  ): Promise<OrganizationMembersPage> {
    const parameters = { search, role, offset: countText(offset), limit: countText(limit) };
    return request<OrganizationMembersPage>({
      path: withQuery(ORGANIZATION_MEMBER.LIST(organizationId), parameters),
      failure: "Failed to load members",
      isValid: (data) => Boolean(data?.members),
      invalid: "Invalid members response",
    });
  },

  getIdentitySnapshots: (organizationId: string): Promise<{ identities: IdentitySnapshot[] }> =>
    request<{ identities: IdentitySnapshot[] }>({
      path: ORGANIZATION_MEMBER.IDENTITY_SNAPSHOTS(organizationId),
      failure: "Failed to load member identity snapshots",
      isValid: (data) => Array.isArray(data?.identities),
      invalid: "Invalid member identity snapshots response",
    }),

  async addMember(
    organizationId: string,
    member: { user_id: string; role: OrganizationRole },
  ): Promise<OrganizationMember> {
    if (!member.user_id?.trim()) throw new Error("User ID is required");
    checkRole(member.role);
    return request<OrganizationMember>({
      method: "POST",
      path: ORGANIZATION_MEMBER.ADD(organizationId),
      body: member,
      status: 201,
      failure: "Failed to add member",
      isValid: (data) => Boolean(data?.id),
      invalid: "Invalid add member response",
    });
  },

  async updateMemberRole(
    organizationId: string,
    userId: string,
    change: { role: OrganizationRole },
  ): Promise<void> {
    checkRole(change.role);
    const path = ORGANIZATION_MEMBER.UPDATE(organizationId, userId);
    await request({ method: "PUT", path, body: change, failure: "Failed to update member role" });
  },

  async removeMember(organizationId: string, userId: string): Promise<void> {
    const path = ORGANIZATION_MEMBER.REMOVE(organizationId, userId);
    await request({ method: "DELETE", path, failure: "Failed to remove member" });
  },

  async getCurrentUserRole(
    organizationId: string,
    userId: string,
    ownerId: string,
  ): Promise<OrganizationRole> {
    if (userId === ownerId) return "owner";
    const { members } = await MemberApiService.getMembers(organizationId);
    const member = members.find(({ user_id }) => user_id === userId);
    if (!member) throw new Error("Permission denied");
    return member.role;
  },
};

interface MemberRequest<Data> extends Omit<OrganizationRequest, "whatFailed"> {
  failure: string;
  isValid?: (data: Data | undefined) => boolean;
  invalid?: string;
}

async function request<Data>(request: MemberRequest<Data>): Promise<Data> {
  const { status = 200, failure, isValid, invalid, ...rest } = request;
  const data = await organizationRequest<Data>({ ...rest, status, whatFailed: () => failure });
  if (isValid && !isValid(data)) throw new Error(invalid);
  return data;
}

function checkRole(role: OrganizationRole): void {
  if (!ASSIGNABLE_ROLES.includes(role)) throw new Error("Invalid role");
}

const countText = (count: number | undefined) => (count ? String(count) : undefined);
