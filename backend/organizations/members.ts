/*
 * Serves the HTTP routes that list an organisation's members, name them, add one, change a role
 * and remove one. Every handler goes through `admit`, and the three that write ask it for "admin"
 * and then hold the roles involved against the caller's own with `requireAbove`. Lists are read by
 * `findMembers` and shaped by `recordOf`. Changes run in a transaction, and windows hear of them
 * only once it has ended, so that a list fetched on the news already shows the change.
 */
import { z } from "zod";
import {
  ORGANIZATION_MEMBER,
  type IdentitySnapshot,
  type OrganizationMemberRecord,
  type OrganizationRole,
} from "#protocol/api/organization.ts";
import type { Backend } from "../core/backend.ts";
import { answer, pathId, readBody, readQuery, route } from "../core/http.ts";
import { organizationFailure } from "./failures.ts";
import {
  announceMembers,
  announceMembership,
  join,
  MAX_MEMBERS,
  removeMember,
  requireTeam,
  endInvitationsBy,
} from "./membership.ts";
import { profilesIn } from "./profiles.ts";
import { admit, requireAbove, role } from "./rights.ts";

/**
 * Query values arrive as text, hence the coercion. The search is lowercased here because
 * `findMembers` compares it with lowercased fields.
 */
const requests = {
  list: z.object({
    search: z.string().trim().toLowerCase().default(""),
    role: role.nullable().default(null),
    offset: z.coerce.number().int().min(0).default(0),
    limit: z.coerce.number().int().min(1).max(MAX_MEMBERS).default(MAX_MEMBERS),
  }),
  add: z.object({ user_id: z.string().trim().min(1), role }),
  update: z.object({ role }),
};

/**
 * A row of the join in `findMembers`: `own_nickname` is the name held in this organisation or
 * null, `nickname` is that one or else the account's.
 */
interface MemberRow {
  id: string;
  user_id: string;
  role: OrganizationRole;
  joined_at: string;
  own_nickname: string | null;
  nickname: string;
  username: string;
  email: string | null;
  phone: string | null;
  avatar: string;
}

export function members(backend: Backend) {
  const { api, db, hooks, sessions } = backend;

  api.get(route(ORGANIZATION_MEMBER.LIST, "id"), (c) => {
    const { id } = admit(backend, c);
    const query = readQuery(c, requests.list);
    // The total is taken before the page is cut: of 5 matches, offset 1 and limit 2 send two
    // records and a `total` of 5.
    const found = findMembers(backend, id, query);
    return answer<typeof ORGANIZATION_MEMBER.LIST>(c, {
      members: found.slice(query.offset, query.offset + query.limit).map(recordOf),
      total: found.length,
    });
  });

  api.get(route(ORGANIZATION_MEMBER.IDENTITY_SNAPSHOTS, "id"), (c) => {
    const { id } = admit(backend, c);
    // also of those who have left: their work stays, and their names stand in it
    const identities = profilesIn(db, id).map((person): IdentitySnapshot => {
      // An empty nickname falls back to the username too, which `??` would not do.
      return { user_id: person.id, display_name: person.nickname || person.username };
    });
    return answer(c, { identities });
  });

  api.post(route(ORGANIZATION_MEMBER.ADD, "id"), async (c) => {
    const { user_id: newcomer, role } = await readBody(c, requests.add);
    const { id, userId, role: ownRole } = admit(backend, c, "admin");
    requireAbove(ownRole, role);
    // `join` asks this again, but here it comes before the acquaintance check, so a personal
    // organisation is named as the reason rather than INVITE_INSTEAD.
    requireTeam(db, id);
    // others decide for themselves, and nobody reads their name and number before
    if (!isAcquainted(userId, newcomer)) throw organizationFailure("INVITE_INSTEAD");
    // The checks, the new row and the settled invitations stand or fall together.
    db.transaction(() => join(backend, id, { userId: newcomer, role }));
    announceMembership(backend, newcomer, { added: [id], reason: "added" });
    const added = findMembers(backend, id).find((member) => member.user_id === newcomer);
    return answer<typeof ORGANIZATION_MEMBER.ADD>(c, recordOf(added!), 201);
  });

  api.put(route(ORGANIZATION_MEMBER.UPDATE, "id", "userId"), async (c) => {
    const { role } = await readBody(c, requests.update);
    const { id, role: ownRole } = admit(backend, c, "admin");
    const member = pathId(c, "userId");
    // Both the role held now and the one asked for must lie below the caller's: an admin can
    // neither change another admin nor make one.
    requireAbove(ownRole, roleOf(id, member), role);
    db.transaction(() => {
      db.run`UPDATE members SET role = ${role} WHERE organization_id = ${id} AND user_id = ${member}`;
      // Below admin nobody may invite, so what the member sent out ends along with the role.
      if (role !== "admin") endInvitationsBy(db, id, member);
      hooks.run("memberRoleChanged", { organizationId: id, userId: member });
    });
    announceMembers(backend, id);
    return answer<typeof ORGANIZATION_MEMBER.UPDATE>(c);
  });

  api.delete(route(ORGANIZATION_MEMBER.REMOVE, "id", "userId"), (c) => {
    const { id, role: ownRole } = admit(backend, c, "admin");
    const member = pathId(c, "userId");
    requireAbove(ownRole, roleOf(id, member));
    removeMember(backend, id, member, "removed");
    return answer<typeof ORGANIZATION_MEMBER.REMOVE>(c);
  });

  /** Whether two people belong to one organisation, whichever it is. */
  function isAcquainted(userId: string, otherId: string): boolean {
    const others = sessions.organizationsOf(otherId);
    return sessions.organizationsOf(userId).some((id) => others.includes(id));
  }

  // Throws for somebody who isn't a member, so `requireAbove` gets a real role and nothing is
  // written.
  function roleOf(organizationId: string, userId: string): OrganizationRole {
    const role = sessions.roleIn(organizationId, userId);
    if (!role) throw organizationFailure("MEMBER_NOT_FOUND");
    return role;
  }
}

/** An organisation is small enough to be read whole. */
function findMembers(
  { db }: Backend,
  organizationId: string,
  { search = "", role = null }: { search?: string; role?: OrganizationRole | null } = {},
): MemberRow[] {
  // A null `role` makes the first half of the condition true for each row, which turns the filter
  // off.
  const members = db.all<MemberRow>`
    SELECT members.id, user_id, role, joined_at, members.nickname AS own_nickname,
      coalesce(members.nickname, users.nickname) AS nickname, username, email, phone, avatar
    FROM members JOIN users ON users.id = user_id
    WHERE organization_id = ${organizationId} AND (${role} IS NULL OR role = ${role})
    ORDER BY role = 'owner' DESC, joined_at`;
  // A missing email or phone counts as no match, while the empty search is contained in any
  // username and so keeps everybody.
  return members.filter(({ nickname, username, email, phone }) =>
    [nickname, username, email, phone].some((text) => text?.toLowerCase().includes(search)),
  );
}

/**
 * Spreading null or an empty string adds nothing, so absent names, emails and phones are left out
 * instead of sent as null.
 */
function recordOf(member: MemberRow): OrganizationMemberRecord {
  const { id, user_id, role, joined_at, own_nickname, nickname, username, email, phone, avatar } = member;
  return {
    id,
    user_id,
    role,
    joined_at,
    ...(own_nickname && { nickname: own_nickname }),
    user: { nickname, username, avatar, ...(email && { email }), ...(phone && { phone }) },
  };
}
