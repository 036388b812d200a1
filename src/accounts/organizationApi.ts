/*
 * Passes the organisation requests on to the shared API service, one call for each method, and
 * hands the server's records back typed. Nothing is caught, cached or normalised here: a failed
 * call rejects, and callers such as findMadeUnanswered or the store decide what that means and
 * normalise the records themselves.
 */
import {
  type CreateOrganizationRequest,
  ORGANIZATION,
  type OrganizationCreatePolicy,
  type OrganizationRecord,
  type ProfileRecord,
  type UpdateOrganizationRequest,
} from "#protocol/api/organization.ts";
import { apiService } from "#src/services/api.ts";

/** The organisations on the server. */
export const OrganizationApiService = {
  getOrganizations: (): Promise<{ organizations: OrganizationRecord[]; total: number }> =>
    apiService.call(ORGANIZATION.LIST),

  getOrganization: (organizationId: string): Promise<OrganizationRecord> =>
    apiService.call(ORGANIZATION.DETAIL(organizationId)),

  createOrganization: (body: CreateOrganizationRequest): Promise<OrganizationRecord> =>
    apiService.call(ORGANIZATION.CREATE, { body }),

  updateOrganization: (
    organizationId: string,
    body: UpdateOrganizationRequest,
  ): Promise<OrganizationRecord> =>
    apiService.call(ORGANIZATION.UPDATE(organizationId), { method: "PATCH", body }),

  // Waits without returning, so the server's answer is dropped: a caller learns only that it
  // worked or, by the rejection, that it didn't.
  async deleteOrganization(organizationId: string): Promise<void> {
    await apiService.call(ORGANIZATION.DELETE(organizationId), { method: "DELETE" });
  },

  async leaveOrganization(organizationId: string): Promise<void> {
    await apiService.call(ORGANIZATION.LEAVE(organizationId), { method: "POST" });
  },

  // The organisation goes into the path and the new owner into the body as user_id; the request
  // reaches the server as a POST.
  async transferOwnership(organizationId: string, newOwnerId: string): Promise<void> {
    await apiService.call(ORGANIZATION.TRANSFER(organizationId), { body: { user_id: newOwnerId } });
  },

  getDefaultOrganization: (): Promise<OrganizationRecord> => apiService.call(ORGANIZATION.DEFAULT),

  checkHealth: (): Promise<unknown> => apiService.call(ORGANIZATION.HEALTH),

  getOrganizationCreatePolicy: (): Promise<OrganizationCreatePolicy> =>
    apiService.call(ORGANIZATION.CREATE_POLICY),

  /** How people show in the organisation; those it doesn't know are missing. */
  getProfiles: async (organizationId: string, user_ids: string[]): Promise<ProfileRecord[]> =>
    (await apiService.call(ORGANIZATION.PROFILES(organizationId), { body: { user_ids } })).profiles,
};
