import { PROFILE_UPDATED_EVENT, type ProfileUpdatedPayload } from "#protocol/api/auth.ts";
import type { ProfileRecord } from "#protocol/api/organization.ts";
import type { Backend } from "../core/backend.ts";
import type { Database } from "../core/database.ts";

/** How people show in the organisation, those who have left included: these without strangers, or all of them. */
export function profilesIn(db: Database, organizationId: string, userIds?: string[]): ProfileRecord[] {
  const wanted = userIds ? JSON.stringify(userIds) : null;
  return db.all<ProfileRecord>`
    SELECT users.id, coalesce(people.nickname, users.nickname) AS nickname, username, avatar, avatar_version,
      revision
    FROM (
      SELECT user_id, nickname FROM members WHERE organization_id = ${organizationId}
      UNION ALL
      SELECT user_id, nickname FROM former_members WHERE organization_id = ${organizationId}
        AND user_id NOT IN (SELECT user_id FROM members WHERE organization_id = ${organizationId})
    ) AS people JOIN users ON users.id = people.user_id
    WHERE ${wanted} IS NULL OR users.id IN (SELECT value FROM json_each(${wanted}))`;
}

/** Everyone who shares an organisation hears of it, with the name carried there. */
export function publishProfile({ db, events, sessions }: Backend, userId: string) {
  for (const organizationId of sessions.organizationsOf(userId))
    for (const profile of profilesIn(db, organizationId, [userId]))
      events.publish({
        type: PROFILE_UPDATED_EVENT,
        payload: { ...profile, organization_id: organizationId } satisfies ProfileUpdatedPayload,
        audience: { organizationId },
        organizationId,
      });
}
