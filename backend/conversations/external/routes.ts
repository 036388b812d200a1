import type { Context } from "hono";
import { z } from "zod";
import { EXTERNAL_CONTACT, IM_LIMITS } from "#protocol/api/im.ts";
import { phone } from "../../accounts/identifier.ts";
import type { Backend } from "../../core/backend.ts";
import { failure } from "../../core/failure.ts";
import { answer, pathId, readBody, readQuery } from "../../core/http.ts";
import { createLimiter } from "../../core/limiter.ts";
import { HOUR, MINUTE } from "../../core/time.ts";
import { requireRole } from "../../organizations/rights.ts";
import { conversationFailure } from "../failures.ts";
import type { Person } from "../people.ts";
import { changeContact, contactsOf } from "./contacts.ts";
import { type Discovered, invitationsOf, invite, resolve } from "./invitations.ts";
import { EXTERNAL_CONTACT_MIGRATIONS } from "./schema.ts";

/** How often somebody can search in an hour: whoever tries numbers doesn't get far. */
const SEARCHES_AN_HOUR = 10;
const FOUND_FOR = 15 * MINUTE;
const PURPOSE = "external contact";

const organization_id = z.string().min(1).max(100);
const requests = {
  within: z.object({ organization_id }),
  discover: z.object({ organization_id, phone: z.string().max(40) }),
  invite: z.object({
    organization_id,
    user_id: z.string().max(1_000),
    note: z.string().trim().max(IM_LIMITS.invitationNote).default(""),
  }),
};

/** People of other organisations, whom somebody knows by invitation alone. */
export function serveExternalContacts(backend: Backend) {
  const { api, db, sessions, tickets, now } = backend;
  db.migrate("external contacts", EXTERNAL_CONTACT_MIGRATIONS);
  const searches = createLimiter(SEARCHES_AN_HOUR, HOUR, now);

  api.get(EXTERNAL_CONTACT.LIST, (c) => {
    const me = personIn(c, readQuery(c, requests.within));
    return answer<typeof EXTERNAL_CONTACT.LIST>(c, {
      contacts: contactsOf(db, me),
      invitations: invitationsOf(backend, me),
    });
  });

  api.post(EXTERNAL_CONTACT.DISCOVER, async (c) => {
    const request = await readBody(c, requests.discover);
    const { userId: myId } = personIn(c, request);
    const number = phone.safeParse(request.phone.replaceAll(/[\s-]/g, "").replace(/^(\+|00)86/, ""));
    if (!number.success) throw failure("NOT_FOUND");
    searches.take(myId);
    const found = db.get<{ id: string }>`SELECT id FROM users WHERE phone = ${number.data}`;
    if (!found) throw failure("NOT_FOUND");
    if (found.id === myId) throw conversationFailure("OWN_NUMBER");
    const data: Discovered & { by: string } = { userId: found.id, number: number.data, by: myId };
    return answer<typeof EXTERNAL_CONTACT.DISCOVER>(c, {
      user_id: tickets.give(PURPOSE, data, now() + FOUND_FOR),
    });
  });

  api.post(EXTERNAL_CONTACT.INVITE, async (c) => {
    const request = await readBody(c, requests.invite);
    const me = personIn(c, request);
    const found = tickets.read<Discovered & { by: string }>(PURPOSE, request.user_id);
    if (found?.by !== me.userId) throw failure("NOT_FOUND");
    const id = invite(backend, me, found, request.note);
    const sent = invitationsOf(backend, me).find(({ invitation_id }) => invitation_id === id)!;
    return answer<typeof EXTERNAL_CONTACT.INVITE>(c, sent);
  });

  api.post(`${EXTERNAL_CONTACT.INVITE}/:id/:action`, async (c) => {
    const me = personIn(c, await readBody(c, requests.within));
    const action = z.enum(["accept", "reject", "cancel"]).safeParse(pathId(c, "action"));
    if (!action.success) throw failure("NOT_FOUND");
    resolve(backend, me, pathId(c, "id"), action.data);
    return answer<typeof EXTERNAL_CONTACT.RESOLVE>(c);
  });

  api.post(`${EXTERNAL_CONTACT.LIST}/:id/:action`, async (c) => {
    const me = personIn(c, await readBody(c, requests.within));
    const action = z.enum(["block", "unblock", "remove"]).safeParse(pathId(c, "action"));
    if (!action.success) throw failure("NOT_FOUND");
    changeContact(backend, me, pathId(c, "id"), action.data);
    return answer<typeof EXTERNAL_CONTACT.CHANGE>(c);
  });

  function personIn(c: Context, { organization_id: organizationId }: { organization_id: string }): Person {
    const { userId } = sessions.signedIn(c.req);
    requireRole(backend, organizationId, userId);
    return { userId, organizationId };
  }
}
