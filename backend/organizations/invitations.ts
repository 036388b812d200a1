/*
 * Offers the routes to create, list, cancel, inspect and answer invitations to an organisation.
 * The four ways to create one differ in the request they read and meet in invite, which checks
 * rights and room, stores the row and announces it. Links are accepted by token and stay open for
 * others, while personal invitations are answered by id and settled for good. Both ways of joining
 * check and write within one transaction and announce the result only afterwards, so nobody hears
 * of a membership that was rolled back.
 */
import type { Context } from "hono";
import { z } from "zod";
import {
  ORGANIZATION_EVENT,
  ORGANIZATION_INVITATION,
  type InvitationAnswer,
  type InvitationInfo,
  type InvitationPayload,
  type InvitationRecord,
} from "#protocol/api/organization.ts";
import { email, phone } from "../accounts/identifier.ts";
import { createUsers } from "../accounts/users.ts";
import type { Backend } from "../core/backend.ts";
import { answer, pathId, readBody, route } from "../core/http.ts";
import { invitationFailure } from "./failures.ts";
import { invitationPage } from "./invitationPage.ts";
import { createInvitationStore, type InvitationRow, type NewInvitation } from "./invitationStore.ts";
import {
  announceMembers,
  announceMembership,
  join,
  requirePlace,
  requireStranger,
  requireTeam,
  wasPutOutSince,
} from "./membership.ts";
import { admit, requireAbove, role } from "./rights.ts";

const newRole = role.default("editor");
/**
 * Whole hours from 1 to 720, which is 30 days. Personal invitations last 72 hours unless told
 * otherwise, links 168.
 */
const expires_hours = z
  .number()
  .int()
  .min(1)
  .max(30 * 24);
const personal = { role: newRole, expires_hours: expires_hours.default(72) };
/**
 * Trimmed before the length is checked, so a nickname of spaces alone is refused, while leaving it
 * out is fine.
 */
const nickname = z.string().trim().min(1).max(50).optional();

/**
 * z.object drops keys that it doesn't list, so a limit of uses can be set for links only.
 */
const requests = {
  email: z.object({ ...personal, email }),
  phone: z.object({ ...personal, phone }),
  direct: z.object({ ...personal, user_id: z.string().trim().min(1) }),
  link: z.object({
    role: newRole,
    expires_hours: expires_hours.default(168),
    max_uses: z.union([z.literal(-1), z.number().int().min(1).max(1000)]).default(-1),
  }),
  accept: z.object({ nickname }),
  respond: z.object({ accept: z.boolean(), nickname }),
};

export function invitations(backend: Backend) {
  const { api, db, events, sessions } = backend;
  const users = createUsers(backend);
  const store = createInvitationStore(backend);
  invitationPage(backend, store);

  api.post(route(ORGANIZATION_INVITATION.CREATE_EMAIL, "id"), async (c) => {
    const request = await readBody(c, requests.email);
    // Without an account the user_id is null, and the invitation is found by its address once
    // somebody has an account with it.
    return invite(c, { ...request, invite_type: "email", user_id: accountOf(request.email) });
  });

  api.post(route(ORGANIZATION_INVITATION.CREATE_PHONE, "id"), async (c) => {
    const request = await readBody(c, requests.phone);
    return invite(c, { ...request, invite_type: "phone", user_id: accountOf(request.phone) });
  });

  api.post(route(ORGANIZATION_INVITATION.CREATE_DIRECT, "id"), async (c) => {
    const request = await readBody(c, requests.direct);
    return invite(c, { ...request, invite_type: "direct" });
  });

  api.post(route(ORGANIZATION_INVITATION.CREATE_LINK, "id"), async (c) => {
    const request = await readBody(c, requests.link);
    // A link names nobody, so no single person is notified of it.
    return invite(c, { ...request, invite_type: "link" });
  });

  api.get(route(ORGANIZATION_INVITATION.LIST, "id"), (c) => {
    const { id } = admit(backend, c, "admin");
    return answer<typeof ORGANIZATION_INVITATION.LIST>(c, {
      invitations: store.openIn(id).map(managersRecordOf),
    });
  });

  api.delete(route(ORGANIZATION_INVITATION.CANCEL, "id", "invitationId"), (c) => {
    const { id } = admit(backend, c, "admin");
    const invitation = store.find({ id: pathId(c, "invitationId") });
    // An invitation of another organisation is answered as if it didn't exist: being an admin in
    // one gives no say over the others.
    if (invitation.organization_id !== id) throw invitationFailure("INVITATION_NOT_FOUND");
    // Cancelling twice succeeds both times, but only the call that changed the row is announced.
    if (store.settle(invitation, "cancelled")) publish(invitation, ORGANIZATION_EVENT.INVITATION_SYNC);
    return answer<typeof ORGANIZATION_INVITATION.CANCEL>(c);
  });

  api.get(ORGANIZATION_INVITATION.MY_PENDING, (c) => {
    const { userId } = sessions.signedIn(c.req);
    return answer<typeof ORGANIZATION_INVITATION.MY_PENDING>(c, {
      invitations: store.openFor(userId).map(recordOf),
    });
  });

  // readable before signing in: whoever opens a link sees first where it leads
  api.get(route(ORGANIZATION_INVITATION.INFO, "token"), (c) => {
    const token = pathId(c, "token");
    // Nobody has to be signed in here; the reader is null then and counts as no member.
    const reader = sessions.identify(c.req);
    // Looks the row up in any state, because the organisation must be known before membership can
    // be checked.
    const found = store.find({ token });
    const isMember = reader !== null && sessions.roleIn(found.organization_id, reader.userId) !== null;
    // whoever has joined by it finds the way in, although it may be used up by now
    const invitation = isMember ? found : store.findOpen({ token });
    return answer<typeof ORGANIZATION_INVITATION.INFO>(c, {
      organization_id: invitation.organization_id,
      organization_name: invitation.organization_name,
      ...(invitation.organization_icon && { organization_icon: invitation.organization_icon }),
      invited_by_name: invitation.inviter_name,
      role: invitation.role,
      expires_at: invitation.expires_at,
      already_member: isMember,
    } satisfies InvitationInfo);
  });

  // the membership comes first: whose answer got lost has joined, and must not hear that the invitation is used up
  api.post(route(ORGANIZATION_INVITATION.ACCEPT, "token"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { nickname } = await readBody(c, requests.accept);
    // Check, join and count belong together: if one of them throws, the others must not remain.
    // The limit of uses also depends on the count being read and raised in one transaction.
    const invitation = db.transaction(() => {
      const token = pathId(c, "token");
      requireStranger(backend, store.find({ token }).organization_id, userId);
      const invitation = store.findOpen({ token });
      // Compares with the time when the link was made, so a person put out after that can't return
      // by it and needs a newer one. For others the link stays valid.
      if (wasPutOutSince(backend, invitation.organization_id, userId, invitation.created_at))
        throw invitationFailure("INVITATION_CANCELLED");
      join(backend, invitation.organization_id, { userId, role: invitation.role, nickname });
      // Counts instead of settling, since the same link may admit more people.
      store.countUse(invitation);
      return invitation;
    });
    announceMembership(backend, userId, { added: [invitation.organization_id], reason: "invitation" });
    return answer(c, outcomeOf(invitation, true));
  });

  api.post(route(ORGANIZATION_INVITATION.RESPOND, "id"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { accept, nickname } = await readBody(c, requests.respond);
    const invitation = db.transaction(() => {
      const id = pathId(c, "id");
      const offered = store.find({ id });
      // Comes before the checks on the state, so another account learns only that the invitation
      // is not for it.
      requireInvited(offered, userId);
      // Needed only for joining; somebody who is a member by now can still decline.
      if (accept) requireStranger(backend, offered.organization_id, userId);
      const invitation = store.findOpen({ id });
      if (accept) join(backend, invitation.organization_id, { userId, role: invitation.role, nickname });
      // The answer of settle can be ignored, as findOpen has just seen the row pending in the same
      // transaction.
      store.settle(invitation, accept ? "accepted" : "declined");
      return invitation;
    });
    // An invitation sent to an address or number may have no user_id. The id of whoever answered
    // is put in, or publish would stop before the event for that person.
    publish({ ...invitation, user_id: userId }, ORGANIZATION_EVENT.INVITATION_SYNC);
    if (accept)
      announceMembership(backend, userId, { added: [invitation.organization_id], reason: "invitation" });
    return answer(c, outcomeOf(invitation, accept));
  });

  function invite(c: Context, invitation: NewInvitation) {
    const { id, userId, role } = admit(backend, c, "admin");
    // Weighs the inviter's own role against the offered one. All the checks here come before the
    // insert, which would otherwise already have cancelled the person's earlier invitation.
    requireAbove(role, invitation.role);
    requireTeam(db, id);
    requirePlace(backend, id);
    // Possible only when the account is known; for the rest, membership is checked when they
    // accept.
    if (invitation.user_id) requireStranger(backend, id, invitation.user_id);
    // The store cancels the older invitation and inserts the new one in two statements; the
    // transaction keeps a failed insert from leaving the person with neither.
    const created = db.transaction(() => store.insert(id, userId, invitation));
    publish(created, ORGANIZATION_EVENT.INVITATION);
    return answer(c, managersRecordOf(created));
  }

  function accountOf(identifier: string): string | null {
    return users.findByIdentifier(identifier)?.id ?? null;
  }

  // One match is enough: the account, its email or its phone. The tests for null matter because
  // null === null is true: an account without a phone would otherwise match each invitation
  // without one. A link has none of the three and is refused here for everybody, so it can be
  // accepted only by its token.
  function requireInvited(invitation: InvitationRow, userId: string) {
    const { email, phone } = users.get(userId);
    const isInvited =
      invitation.user_id === userId ||
      (invitation.email !== null && invitation.email === email) ||
      (invitation.phone !== null && invitation.phone === phone);
    if (!isInvited) throw invitationFailure("INVITATION_NOT_FOR_YOU");
  }

  /** Tells the organisation of an invitation, and the invited person when they have an account. */
  function publish({ id, user_id, organization_id, organization_name }: InvitationRow, type: string) {
    announceMembers(backend, organization_id);
    // The members have been told by now; only the event to the invited person needs an account.
    if (!user_id) return;
    const payload = { invitation_id: id, organization_id, organization_name } satisfies InvitationPayload;
    events.publish({ type, payload, audience: { userId: user_id } });
  }

  /** Links are for those who may hand them out. Who has a number or address, they learn when that person joins. */
  function managersRecordOf(row: InvitationRow): InvitationRecord {
    if (row.invite_type === "link") return { ...recordOf(row), token: store.tokenOf(row.id) };
    // With an invitation by email or phone, the account found for it is blanked, and recordOf then
    // leaves the fields out. A direct invitation keeps them, since the manager named that account.
    return recordOf(row.invite_type === "direct" ? row : { ...row, user_id: null, user_nickname: null });
  }
}

/**
 * Optional fields are left out rather than sent as null: spreading null or an empty string adds
 * nothing. max_uses is tested against null alone, so -1 is passed on. The token is not part of
 * this record; managersRecordOf adds it for links.
 */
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

/**
 * Shared by both ways to answer, so a client gets the same shape from each. Accepting a link
 * passes true, as declining exists only for personal invitations.
 */
function outcomeOf({ organization_id, organization_name, role }: InvitationRow, accepted: boolean) {
  return { organization_id, organization_name, role, accepted } satisfies InvitationAnswer;
}
