import type { ProfileRecord } from "#protocol/api/organization.ts";
import type { Database } from "../core/database.ts";

/** How these people show in the organisation; those who don't belong to it are left out. */
export function profilesIn(db: Database, organizationId: string, userIds: string[]): ProfileRecord[] {
  return db.all<ProfileRecord>`
    SELECT users.id, coalesce(members.nickname, users.nickname) AS nickname, username, avatar, avatar_version,
      revision
    FROM members JOIN users ON users.id = members.user_id
    WHERE organization_id = ${organizationId}
      AND user_id IN (SELECT value FROM json_each(${JSON.stringify(userIds)}))`;
}
