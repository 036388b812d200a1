import { randomUUID } from "node:crypto";
import type { Context } from "hono";
import { z } from "zod";
import {
  ORGANIZATION_EVENT,
  ORGANIZATION_INVITATION,
  type InvitationAnswer,
  type InvitationInfo,
  type InvitationPayload,
  type InvitationRecord,
  type OrganizationRole,
} from "#protocol/api/organization.ts";
import { email, phone } from "../accounts/identifier.ts";
import type { Backend } from "../core/backend.ts";
import { answer, pathId, readBody, route } from "../core/http.ts";
import { hashOfToken } from "../core/secrets.ts";
import { HOUR, isoTime } from "../core/time.ts";
import { invitationFailure, organizationFailure } from "./failures.ts";
import { announceMembership, join, requireTeam } from "./membership.ts";
import { admit, requireAbove } from "./rights.ts";

const offer = {
  role: z.enum(["owner", "admin", "editor", "viewer"]).default("editor"),
  expires_hours: z
    .number()
    .int()
    .min(1)
    .max(30 * 24)
    .default(72),
};
const nickname = z.string().trim().min(1).max(50).optional();

const requests = {
  email: z.object({ ...offer, email }),
  phone: z.object({ ...offer, phone }),
  direct: z.object({ ...offer, user_id: z.string().trim().min(1) }),
  link: z.object({
    ...offer,
    expires_hours: offer.expires_hours.default(168),
    max_uses: z.union([z.literal(-1), z.number().int().min(1).max(1000)]).default(-1),
  }),
  accept: z.object({ nickname }),
  respond: z.object({ accept: z.boolean(), nickname }),
};

interface InvitationRow {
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
  max_uses: number | null;
  created_at: string;
  expires_at: string;
}

type NewInvitation = Pick<InvitationRow, "invite_type" | "role"> &
  Partial<Pick<InvitationRow, "email" | "phone" | "user_id" | "max_uses">> & { expires_hours: number };

export function invitations(backend: Backend) {
  const { api, db, events, secrets, sessions, now } = backend;
  /** Derived from the id, so that links can be shown again without being kept. */
  const tokenOf = (invitationId: string) => secrets.sign("invitation-link", invitationId);

  api.post(route(ORGANIZATION_INVITATION.CREATE_EMAIL, "id"), async (c) => {
    const { email, ...offer } = await readBody(c, requests.email);
    const invited = db.get<{ id: string }>`SELECT id FROM users WHERE email = ${email}`;
    return invite(c, { ...offer, invite_type: "email", email, user_id: invited?.id ?? null });
  });

  api.post(route(ORGANIZATION_INVITATION.CREATE_PHONE, "id"), async (c) => {
    const { phone, ...offer } = await readBody(c, requests.phone);
    const invited = db.get<{ id: string }>`SELECT id FROM users WHERE phone = ${phone}`;
    return invite(c, { ...offer, invite_type: "phone", phone, user_id: invited?.id ?? null });
  });

  api.post(route(ORGANIZATION_INVITATION.CREATE_DIRECT, "id"), async (c) => {
    const request = await readBody(c, requests.direct);
    return invite(c, { ...request, invite_type: "direct" });
  });

  api.post(route(ORGANIZATION_INVITATION.CREATE_LINK, "id"), async (c) => {
    const request = await readBody(c, requests.link);
    return invite(c, { ...request, invite_type: "link" });
  });

  api.get(route(ORGANIZATION_INVITATION.LIST, "id"), (c) => {
    const { id } = admit(backend, c, "admin");
    const open = db.all<InvitationRow>`SELECT * FROM invitation_details WHERE organization_id = ${id}
      AND status = 'pending' AND expires_at > ${isoTime(now())} ORDER BY created_at DESC`;
    return answer(c, { invitations: open.map(managersRecordOf) });
  });

  api.delete(route(ORGANIZATION_INVITATION.CANCEL, "id", "invitationId"), (c) => {
    const { id } = admit(backend, c, "admin");
    const invitation = find({ id: pathId(c, "invitationId") });
    if (invitation.organization_id !== id) throw invitationFailure("INVITATION_NOT_FOUND");
    if (settle(invitation, "cancelled")) publish(invitation, ORGANIZATION_EVENT.INVITATION_SYNC);
    return answer(c);
  });

  api.get(ORGANIZATION_INVITATION.MY_PENDING, (c) => {
    const { userId } = sessions.signedIn(c.req);
    const mine = db.all<InvitationRow>`SELECT invitation_details.* FROM invitation_details
      JOIN users ON users.id = ${userId}
      WHERE (user_id = users.id OR invitation_details.email = users.email OR invitation_details.phone = users.phone)
        AND status = 'pending' AND expires_at > ${isoTime(now())}
        AND organization_id NOT IN (SELECT organization_id FROM members WHERE members.user_id = users.id)
      ORDER BY invitation_details.created_at DESC`;
    return answer(c, { invitations: mine.map(recordOf) });
  });

  // readable before signing in: whoever opens a link sees first where it leads
  api.get(route(ORGANIZATION_INVITATION.INFO, "token"), (c) => {
    const invitation = findOpen({ token: pathId(c, "token") });
    return answer(c, {
      organization_id: invitation.organization_id,
      organization_name: invitation.organization_name,
      ...(invitation.organization_icon && { organization_icon: invitation.organization_icon }),
      invited_by_name: invitation.inviter_name,
      role: invitation.role,
      expires_at: invitation.expires_at,
      already_member:
        sessions.roleIn(invitation.organization_id, sessions.identify(c.req)?.userId ?? "") !== null,
    } satisfies InvitationInfo);
  });

  api.post(route(ORGANIZATION_INVITATION.ACCEPT, "token"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { nickname } = await readBody(c, requests.accept);
    const invitation = db.transaction(() => {
      const invitation = findOpen({ token: pathId(c, "token") });
      join(backend, invitation.organization_id, { userId, role: invitation.role, nickname });
      db.run`UPDATE invitations SET use_count = use_count + 1 WHERE id = ${invitation.id}`;
      return invitation;
    });
    announceMembership(backend, userId, { added: [invitation.organization_id], reason: "invitation" });
    return answer(c, outcomeOf(invitation, true));
  });

  api.post(route(ORGANIZATION_INVITATION.RESPOND, "id"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { accept, nickname } = await readBody(c, requests.respond);
    const invitation = db.transaction(() => {
      const invitation = findOpen({ id: pathId(c, "id") });
      requireInvited(invitation, userId);
      if (accept) join(backend, invitation.organization_id, { userId, role: invitation.role, nickname });
      settle(invitation, accept ? "accepted" : "declined");
      return invitation;
    });
    publish({ ...invitation, user_id: userId }, ORGANIZATION_EVENT.INVITATION_SYNC);
    if (accept)
      announceMembership(backend, userId, { added: [invitation.organization_id], reason: "invitation" });
    return answer(c, outcomeOf(invitation, accept));
  });

  function invite(c: Context, invitation: NewInvitation) {
    const { id, userId, role } = admit(backend, c, "admin");
    requireAbove(role, invitation.role);
    requireTeam(db, id);
    const created = db.transaction(() => {
      if (invitation.user_id) requireStranger(id, invitation.user_id);
      withdrawEarlier(id, invitation);
      return insert(id, userId, invitation);
    });
    publish(created, ORGANIZATION_EVENT.INVITATION);
    return answer(c, managersRecordOf(created));
  }

  function requireStranger(organizationId: string, userId: string) {
    if (!db.get`SELECT 1 FROM users WHERE id = ${userId}`) throw organizationFailure("USER_NOT_FOUND");
    if (sessions.roleIn(organizationId, userId)) throw organizationFailure("ALREADY_MEMBER");
  }

  /** One person holds one invitation to an organisation: the latest. */
  function withdrawEarlier(
    organizationId: string,
    { email = null, phone = null, user_id = null }: NewInvitation,
  ) {
    db.run`UPDATE invitations SET status = 'cancelled' WHERE organization_id = ${organizationId}
      AND status = 'pending' AND (email = ${email} OR phone = ${phone} OR user_id = ${user_id})`;
  }

  function insert(organizationId: string, invitedBy: string, invitation: NewInvitation): InvitationRow {
    const { invite_type, role, expires_hours, email = null, phone = null, user_id = null } = invitation;
    const id = randomUUID();
    const tokenHash = invite_type === "link" ? hashOfToken(tokenOf(id)) : null;
    db.run`INSERT INTO invitations (id, organization_id, invite_type, role, invited_by, email, phone, user_id,
        token_hash, max_uses, created_at, expires_at)
      VALUES (${id}, ${organizationId}, ${invite_type}, ${role}, ${invitedBy}, ${email}, ${phone}, ${user_id},
        ${tokenHash}, ${invitation.max_uses ?? null}, ${isoTime(now())}, ${isoTime(now() + expires_hours * HOUR)})`;
    return find({ id });
  }

  function find({ id = "", token = "" }): InvitationRow {
    const row = db.get<InvitationRow>`SELECT * FROM invitation_details
      WHERE id = ${id} OR token_hash = ${hashOfToken(token)}`;
    if (!row) throw invitationFailure("INVITATION_NOT_FOUND");
    return row;
  }

  function findOpen(which: { id?: string; token?: string }): InvitationRow {
    const invitation = find(which);
    const { status, expires_at, use_count, max_uses } = invitation;
    if (status === "cancelled") throw invitationFailure("INVITATION_CANCELLED");
    const isUsedUp = max_uses !== null && max_uses !== -1 && use_count >= max_uses;
    if (status !== "pending" || isUsedUp) throw invitationFailure("INVITATION_USED_UP");
    if (expires_at <= isoTime(now())) throw invitationFailure("INVITATION_EXPIRED");
    return invitation;
  }

  function requireInvited(invitation: InvitationRow, userId: string) {
    const user = db.get<{ email: string | null; phone: string | null }>`
      SELECT email, phone FROM users WHERE id = ${userId}`;
    const isInvited =
      invitation.user_id === userId ||
      (invitation.email !== null && invitation.email === user?.email) ||
      (invitation.phone !== null && invitation.phone === user?.phone);
    if (!isInvited) throw invitationFailure("INVITATION_NOT_FOR_YOU");
  }

  function settle({ id }: InvitationRow, status: InvitationRow["status"]): boolean {
    return db.run`UPDATE invitations SET status = ${status} WHERE id = ${id} AND status = 'pending'` > 0;
  }

  /** To the invited person, when they have an account. */
  function publish({ id, user_id, organization_id, organization_name }: InvitationRow, type: string) {
    if (!user_id) return;
    const payload = { invitation_id: id, organization_id, organization_name } satisfies InvitationPayload;
    events.publish({ type, payload, audience: { userId: user_id } });
  }

  function managersRecordOf(row: InvitationRow): InvitationRecord {
    return { ...recordOf(row), ...(row.invite_type === "link" && { token: tokenOf(row.id) }) };
  }
}

function recordOf(row: InvitationRow): InvitationRecord {
  return {
    id: row.id,
    organization_id: row.organization_id,
    organization_name: row.organization_name,
    invite_type: row.invite_type,
    role: row.role,
    status: row.status,
    invited_by_name: row.inviter_name,
    created_at: row.created_at,
    expires_at: row.expires_at,
    use_count: row.use_count,
    ...(row.email && { email: row.email }),
    ...(row.phone && { invite_phone: row.phone }),
    ...(row.user_id && { invited_user_id: row.user_id }),
    ...(row.user_nickname && { invited_user_nickname: row.user_nickname }),
    ...(row.max_uses !== null && { max_uses: row.max_uses }),
  };
}

function outcomeOf({ organization_id, organization_name, role }: InvitationRow, accepted: boolean) {
  return { organization_id, organization_name, role, accepted } satisfies InvitationAnswer;
}
