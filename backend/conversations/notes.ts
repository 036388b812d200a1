import type { SystemNote } from "#protocol/api/im.ts";
import type { Backend } from "../core/backend.ts";
import { profilesIn } from "../organizations/profiles.ts";
import type { Person } from "./people.ts";

const MOST_NAMED = 10;

/** What the system says in the conversation. */
export function noteOf(
  { db }: Backend,
  event: SystemNote["event"],
  { userId, organizationId }: Person,
  members: readonly { id: string; name: string }[] = [],
): SystemNote {
  const others = members.length - MOST_NAMED;
  return {
    event,
    user_id: userId,
    user_name: profilesIn(db, organizationId, [userId])[0]?.nickname ?? "",
    ...(members.length > 0 && { members: members.slice(0, MOST_NAMED) }),
    ...(others > 0 && { others }),
  };
}

export function namesOf({ db }: Backend, no: number, ids: readonly string[]): { id: string; name: string }[] {
  const list = JSON.stringify(ids.slice(0, MOST_NAMED));
  const named = new Map(
    db.all<{ id: string; name: string }>`SELECT member_id AS id,
        coalesce(agents.name, members.nickname, users.nickname, '') AS name
      FROM conversation_members AS one
      LEFT JOIN agents ON is_agent = 1 AND agents.id = member_id
      LEFT JOIN members ON members.organization_id = one.organization_id AND members.user_id = member_id
      LEFT JOIN users ON users.id = member_id
      WHERE no = ${no} AND member_id IN (SELECT value FROM json_each(${list}))`.map(({ id, name }) => [
      id,
      name,
    ]),
  );
  return ids.map((id) => ({ id, name: named.get(id) ?? "" }));
}
