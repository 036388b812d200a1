/*
 * Answers who belongs where straight from the `members` table at each call, so there is no copy to
 * refresh after a change.
 */
import type { OrganizationRole } from "#protocol/api/organization.ts";
import type { Database } from "../core/database.ts";
import type { Memberships } from "../core/memberships.ts";

/**
 * `organizationsOf` puts the personal organisation first, then the longest membership;
 * `announceMembership` sends the first as `primary_id`.
 */
export const createMemberships = (db: Database): Memberships => ({
  organizationsOf: (userId) =>
    db.all<{ id: string }>`SELECT organizations.id FROM members
      JOIN organizations ON organizations.id = members.organization_id
      WHERE members.user_id = ${userId}
      ORDER BY organizations.type = 'personal' DESC, members.joined_at`.map(({ id }) => id),

  membersOf: (organizationId) =>
    db.all<{ user_id: string }>`SELECT user_id FROM members WHERE organization_id = ${organizationId}`.map(
      ({ user_id }) => user_id,
    ),

  roleIn: (organizationId, userId) =>
    db.get<{ role: OrganizationRole }>`SELECT role FROM members
      WHERE organization_id = ${organizationId} AND user_id = ${userId}`?.role ?? null,
});
