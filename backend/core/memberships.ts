import type { OrganizationRole } from "#protocol/api/organization.ts";

/** Where people belong: asked by every area, and answered by the organisations. */
export interface Memberships {
  /** Ids of the organisations the user belongs to, their own personal one first. */
  organizationsOf(userId: string): string[];
  membersOf(organizationId: string): string[];
  /** The user's role there; null when they do not belong to it. */
  roleIn(organizationId: string, userId: string): OrganizationRole | null;
}
