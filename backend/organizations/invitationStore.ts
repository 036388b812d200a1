/*
 * Keeps invitations in the database and decides whether one can still be answered. Rows are
 * written to the table invitations and read from invitation_details, which adds the names of the
 * organisation, the inviter and the invited person. Expiry is no status: a row stays "pending" and
 * is compared with the clock whenever it is read. The store checks no rights and opens no
 * transaction, so callers that check an invitation and then count or settle it have to wrap these
 * steps themselves.
 */
import { randomUUID } from "node:crypto";
import type { InvitationRecord, OrganizationRole } from "#protocol/api/organization.ts";
import type { Backend } from "../core/backend.ts";
import { hashOfToken } from "../core/secrets.ts";
import { HOUR, isoTime } from "../core/time.ts";
import { invitationFailure } from "./failures.ts";

export interface InvitationRow {
  id: string;
  organization_id: string;
  organization_name: string;
  organization_icon: string;
  invite_type: InvitationRecord["invite_type"];
  role: OrganizationRole;
  status: "pending" | "accepted" | "declined" | "cancelled";
  inviter_name: string;
  email: string | null;
  phone: string | null;
  user_id: string | null;
  user_nickname: string | null;
  use_count: number;
  /**
   * Null and -1 both mean that there is no limit.
   */
  max_uses: number | null;
  created_at: string;
  expires_at: string;
}

export type NewInvitation = Pick<InvitationRow, "invite_type" | "role"> &
  Partial<Pick<InvitationRow, "email" | "phone" | "user_id" | "max_uses">> & { expires_hours: number };

export type InvitationStore = ReturnType<typeof createInvitationStore>;

export function createInvitationStore({ db, secrets, now }: Pick<Backend, "db" | "secrets" | "now">) {
  const store = {
    /** Derived from the id, so that links can be shown again without being kept. */
    tokenOf: (invitationId: string) => secrets.sign("invitation-link", invitationId),

    /** Stores an invitation. One person holds one to an organisation: the latest. */
    insert(organizationId: string, invitedBy: string, invitation: NewInvitation): InvitationRow {
      const { invite_type, role, email = null, phone = null, user_id = null } = invitation;
      const id = randomUUID();
      // Only links get a token hash, so other kinds of invitation can't be found by a token. The
      // token itself is not stored.
      const tokenHash = invite_type === "link" ? hashOfToken(store.tokenOf(id)) : null;
      const expires = isoTime(now() + invitation.expires_hours * HOUR);
      // Runs before the insert, or the new row would cancel itself. In SQL a comparison with NULL
      // is never true, so a missing email, phone or account matches nothing: a link, which has
      // none of the three, cancels no other invitation. One by email to a known account also
      // cancels a pending direct one to the same account.
      db.run`UPDATE invitations SET status = 'cancelled' WHERE organization_id = ${organizationId}
        AND status = 'pending' AND (email = ${email} OR phone = ${phone} OR user_id = ${user_id})`;
      db.run`INSERT INTO invitations (id, organization_id, invite_type, role, invited_by, email, phone, user_id,
          token_hash, max_uses, created_at, expires_at)
        VALUES (${id}, ${organizationId}, ${invite_type}, ${role}, ${invitedBy}, ${email}, ${phone}, ${user_id},
          ${tokenHash}, ${invitation.max_uses ?? null}, ${isoTime(now())}, ${expires})`;
      // Read back because the names in the row come from invitation_details, not from the values
      // at hand.
      return store.find({ id });
    },

    // Finds an invitation in whatever state it is, also a cancelled or expired one; findOpen adds
    // the checks.
    find({ id = "", token = "" }): InvitationRow {
      const row = db.get<InvitationRow>`SELECT * FROM invitation_details
        WHERE id = ${id} OR token_hash = ${hashOfToken(token)}`;
      if (!row) throw invitationFailure("INVITATION_NOT_FOUND");
      return row;
    },

    /** An invitation that can still be answered; otherwise says why not. */
    findOpen(which: { id?: string; token?: string }): InvitationRow {
      const invitation = store.find(which);
      const { status, expires_at, use_count, max_uses } = invitation;
      // The first reason that applies is the one reported: a cancelled invitation that has also
      // expired counts as cancelled.
      if (status === "cancelled") throw invitationFailure("INVITATION_CANCELLED");
      if (status !== "pending") throw invitationFailure("INVITATION_ANSWERED");
      // With max_uses 3, the third use brings use_count to 3 and the fourth person is refused. The
      // -1 needs its own test, since 0 >= -1 would make an unlimited link used up from the start.
      const isUsedUp = max_uses !== null && max_uses !== -1 && use_count >= max_uses;
      if (isUsedUp) throw invitationFailure("INVITATION_USED_UP");
      // Compares text, so it relies on isoTime giving strings that sort by time. An invitation is
      // over at the very moment of expires_at; the lists agree by asking for a later one.
      if (expires_at <= isoTime(now())) throw invitationFailure("INVITATION_EXPIRED");
      return invitation;
    },

    openIn: (organizationId: string) =>
      db.all<InvitationRow>`SELECT * FROM invitation_details WHERE organization_id = ${organizationId}
        AND status = 'pending' AND expires_at > ${isoTime(now())} ORDER BY created_at DESC`,

    /**
     * The invitations that this person can answer, also those sent to an address or number before there was an account
     * with it.
     */
    openFor: (userId: string) =>
      db.all<InvitationRow>`SELECT details.* FROM invitation_details AS details
        JOIN users ON users.id = ${userId}
        WHERE (user_id = users.id OR details.email = users.email OR details.phone = users.phone)
          AND status = 'pending' AND expires_at > ${isoTime(now())}
          AND organization_id NOT IN (SELECT organization_id FROM members WHERE members.user_id = users.id)
        ORDER BY details.created_at DESC`,

    // Does not look at the limit. Callers run findOpen before it in the same transaction.
    countUse({ id }: InvitationRow) {
      db.run`UPDATE invitations SET use_count = use_count + 1 WHERE id = ${id}`;
    },

    /** Settles an invitation. Answers whether it was still open. */
    settle({ id }: InvitationRow, status: InvitationRow["status"]): boolean {
      // The condition on the status lets only the first answer win; a second one changes no row
      // and gets false.
      return db.run`UPDATE invitations SET status = ${status} WHERE id = ${id} AND status = 'pending'` > 0;
    },
  };
  return store;
}
