import {
  type CreateOrganizationRequest,
  ORGANIZATION,
  type OrganizationCreatePolicy,
  type OrganizationRecord,
  type ProfileRecord,
  type UpdateOrganizationRequest,
} from "#protocol/api/organization.ts";
import { withQuery } from "#protocol/api/path.ts";
import { apiService } from "#src/services/api.ts";

export type OrganizationListParameters = Record<string, string>;

/** The organisations on the server. Every operation fails with the server's own words. */
export const OrganizationApiService = {
  getOrganizations: (
    parameters: OrganizationListParameters = {},
  ): Promise<{ organizations: OrganizationRecord[]; total: number }> =>
    apiService.request({ url: withQuery(ORGANIZATION.LIST, parameters) }),

  getOrganization: (organizationId: string): Promise<OrganizationRecord> =>
    apiService.request({ url: ORGANIZATION.DETAIL(organizationId) }),

  createOrganization: (data: CreateOrganizationRequest): Promise<OrganizationRecord> =>
    apiService.request({ url: ORGANIZATION.CREATE, method: "POST", data }),

  updateOrganization: (
    organizationId: string,
    data: UpdateOrganizationRequest,
  ): Promise<OrganizationRecord> =>
    apiService.request({ url: ORGANIZATION.UPDATE(organizationId), method: "PATCH", data }),

  async deleteOrganization(organizationId: string): Promise<void> {
    await apiService.request({ url: ORGANIZATION.DELETE(organizationId), method: "DELETE" });
  },

  async leaveOrganization(organizationId: string): Promise<void> {
    await apiService.request({ url: ORGANIZATION.LEAVE(organizationId), method: "POST" });
  },

  async transferOwnership(organizationId: string, newOwnerId: string): Promise<void> {
    const data = { user_id: newOwnerId };
    await apiService.request({ url: ORGANIZATION.TRANSFER(organizationId), method: "POST", data });
  },

  getDefaultOrganization: (): Promise<OrganizationRecord> =>
    apiService.request({ url: ORGANIZATION.DEFAULT }),

  checkHealth: (): Promise<unknown> => apiService.request({ url: ORGANIZATION.HEALTH }),

  getOrganizationCreatePolicy: (): Promise<OrganizationCreatePolicy> =>
    apiService.request({ url: ORGANIZATION.CREATE_POLICY }),

  /** How people show in the organisation; those it doesn't know are missing. */
  async getProfiles(organizationId: string, userIds: string[]): Promise<ProfileRecord[]> {
    const { profiles } = await apiService.request<{ profiles: ProfileRecord[] }>({
      url: ORGANIZATION.PROFILES(organizationId),
      method: "POST",
      data: { user_ids: userIds },
    });
    return profiles;
  },
};
