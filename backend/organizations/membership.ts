import {
  ORGANIZATION_EVENT,
  type MembersChangedPayload,
  type MembershipChangedPayload,
  type OrganizationRole,
} from "#protocol/api/organization.ts";
import type { Backend } from "../core/backend.ts";
import { isoTime } from "../core/time.ts";
import { insertMember } from "./create.ts";
import { organizationFailure } from "./failures.ts";
import { readOrganization } from "./records.ts";

export const MAX_MEMBERS = 1_000;

interface NewMember {
  userId: string;
  role: OrganizationRole;
  nickname?: string | undefined;
}

/**
 * Takes somebody in. Run it in a transaction with whatever allows it, then `announceMembership`. Their other
 * invitations there are settled: one of them could bring them back after they were put out.
 */
export function join(backend: Backend, organizationId: string, member: NewMember) {
  const { db, now } = backend;
  requireTeam(db, organizationId);
  requireStranger(backend, organizationId, member.userId);
  requirePlace(backend, organizationId);
  insertMember({ db, now }, organizationId, member);
  settleInvitationsOf(db, organizationId, member.userId, "accepted");
}

/** Refuses one more member where there is no room. Whoever invites hears of it, rather than the one who is invited. */
export function requirePlace({ db, hooks }: Backend, organizationId: string): void {
  const { count } = db.get<{ count: number }>`SELECT count(*) AS count FROM members
    WHERE organization_id = ${organizationId}`!;
  if (count >= MAX_MEMBERS) throw organizationFailure("ORGANIZATION_FULL");
  hooks.run("memberJoins", { organizationId, count: count + 1 });
}

/** Ends a membership, and what could begin it anew. The name stays known, for what the person wrote there. */
export function removeMember(
  backend: Backend,
  organizationId: string,
  userId: string,
  reason: "left" | "removed",
) {
  const { db, hooks, now } = backend;
  const putOutAt = reason === "removed" ? isoTime(now()) : null;
  db.transaction(() => {
    db.run`INSERT OR REPLACE INTO former_members (organization_id, user_id, nickname, put_out_at)
      SELECT organization_id, user_id, nickname, ${putOutAt} FROM members
      WHERE organization_id = ${organizationId} AND user_id = ${userId}`;
    db.run`DELETE FROM members WHERE organization_id = ${organizationId} AND user_id = ${userId}`;
    settleInvitationsOf(db, organizationId, userId, "cancelled");
    endInvitationsBy(db, organizationId, userId);
    hooks.run("memberGone", { organizationId, userId });
  });
  announceMembership(backend, userId, { removed: [organizationId], reason });
}

/** Ends invitations by somebody who may no longer invite: what they sent before lets nobody in. */
export const endInvitationsBy = (db: Backend["db"], organizationId: string, userId: string) =>
  db.run`UPDATE invitations SET status = 'cancelled'
    WHERE organization_id = ${organizationId} AND invited_by = ${userId} AND status = 'pending'`;

/** Links are known to everybody who was there: one that is older doesn't undo that somebody was put out. */
export function wasPutOutSince(
  { db }: Backend,
  organizationId: string,
  userId: string,
  time: string,
): boolean {
  return (
    db.get`SELECT 1 FROM former_members WHERE organization_id = ${organizationId} AND user_id = ${userId}
      AND put_out_at > ${time}` !== undefined
  );
}

/** Settles somebody's invitations, also those that were sent to their address or number. */
function settleInvitationsOf(
  db: Backend["db"],
  organizationId: string,
  userId: string,
  status: "accepted" | "cancelled",
) {
  db.run`UPDATE invitations SET status = ${status} WHERE organization_id = ${organizationId} AND status = 'pending'
    AND EXISTS (SELECT 1 FROM users WHERE users.id = ${userId} AND
      (users.id = invitations.user_id OR users.email = invitations.email OR users.phone = invitations.phone))`;
}

/** Tells somebody's windows where they belong now. */
export function announceMembership(
  { events, sessions }: Backend,
  userId: string,
  change: { added?: string[]; removed?: string[]; reason: string },
) {
  const all_ids = sessions.organizationsOf(userId);
  const payload = { added: [], removed: [], ...change, all_ids, primary_id: all_ids[0] ?? null };
  events.publish({
    type: ORGANIZATION_EVENT.MEMBERSHIP_CHANGED,
    payload: payload satisfies MembershipChangedPayload,
    audience: { userId },
  });
  for (const id of [...payload.added, ...payload.removed]) announceMembers({ events }, id);
}

/** Tells an organisation that its list of members and invitations is another one now. */
export function announceMembers({ events }: Pick<Backend, "events">, organizationId: string) {
  events.publish({
    type: ORGANIZATION_EVENT.MEMBERS_CHANGED,
    payload: { organization_id: organizationId } satisfies MembersChangedPayload,
    audience: { organizationId },
    organizationId,
  });
}

/** Refuses to take in or invite anybody without an account, or who belongs to the organisation already. */
export function requireStranger({ db, sessions }: Backend, organizationId: string, userId: string) {
  if (!db.get`SELECT 1 FROM users WHERE id = ${userId}`) throw organizationFailure("USER_NOT_FOUND");
  if (sessions.roleIn(organizationId, userId)) throw organizationFailure("ALREADY_MEMBER");
}

export function requireTeam(db: Backend["db"], organizationId: string) {
  if (readOrganization(db, organizationId).type === "personal")
    throw organizationFailure("PERSONAL_ORGANIZATION");
}
