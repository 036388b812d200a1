/*
 * Wraps the server's member endpoints for listing, adding, changing and removing the members of an
 * organisation, and works out a user's role. Additions and role changes are checked here first, so
 * an unusable role or a blank user id rejects without a request.
 */
import {
  type AddMemberRequest,
  type IdentityList,
  type OrganizationMembersPage,
  type MemberQuery,
  ORGANIZATION_MEMBER as MEMBER,
  type OrganizationMemberRecord,
  type OrganizationRole,
} from "#protocol/api/organization.ts";
import { apiService } from "#src/services/api.ts";

export type OrganizationMember = OrganizationMemberRecord;

/** Ownership is handed over, never given beside the present owner's. */
export const ASSIGNABLE_ROLES: readonly OrganizationRole[] = ["admin", "editor", "viewer"];

/** The members of an organisation on the server. */
export const MemberApiService = {
  getMembers: (organizationId: string, query: MemberQuery = {}): Promise<OrganizationMembersPage> =>
    apiService.call(MEMBER.LIST(organizationId), { query }),

  getIdentitySnapshots: (organizationId: string): Promise<IdentityList> =>
    apiService.call(MEMBER.IDENTITY_SNAPSHOTS(organizationId)),

  async addMember(organizationId: string, member: AddMemberRequest): Promise<OrganizationMember> {
    // A missing id and one made of blanks alone are both refused.
    if (!member.user_id?.trim()) throw new Error("User ID is required");
    checkRole(member.role);
    return apiService.call(MEMBER.ADD(organizationId), { body: member });
  },

  async updateMemberRole(
    organizationId: string,
    userId: string,
    change: { role: OrganizationRole },
  ): Promise<void> {
    checkRole(change.role);
    await apiService.call(MEMBER.UPDATE(organizationId, userId), { method: "PUT", body: change });
  },

  async removeMember(organizationId: string, userId: string): Promise<void> {
    await apiService.call(MEMBER.REMOVE(organizationId, userId), { method: "DELETE" });
  },

  async getCurrentUserRole(
    organizationId: string,
    userId: string,
    ownerId: string,
  ): Promise<OrganizationRole> {
    // The owner is recognised by id alone, without a request.
    if (userId === ownerId) return "owner";
    // Called on the constant and not on "this", so the method still works when passed around on
    // its own.
    const { members } = await MemberApiService.getMembers(organizationId);
    const member = members.find(({ user_id }) => user_id === userId);
    // Somebody who isn't among the members gets an error, not some lowest role.
    if (!member) throw new Error("Permission denied");
    return member.role;
  },
};

/**
 * The type also admits "owner", so the compiler alone wouldn't stop it. Since the callers are
 * async, the throw reaches their users as a rejected promise.
 */
function checkRole(role: OrganizationRole): void {
  if (!ASSIGNABLE_ROLES.includes(role)) throw new Error("Invalid role");
}
