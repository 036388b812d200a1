/*
 * Answers, before a card is sent, which recipients couldn't open the document or table it shows,
 * and withdraws what came with the card once it is unsent. The two halves share no state: each
 * finds the resource anew by type and id, one from the request, the other from the metadata stored
 * with the message.
 */
import { z } from "zod";
import { IM, type MessageMetadata } from "#protocol/api/im.ts";
import { takeBackGiven } from "../access/grants.ts";
import { requireOn, roleOn, standingOn } from "../access/roles.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, readBody } from "../core/http.ts";
import { resourceTypeOf } from "../core/resourceTypes.ts";
import { membersOf } from "./people.ts";
import type { MessageRow } from "./schema.ts";
import { requireSeat } from "./seats.ts";

const ids = z.array(z.string()).max(500);
const request = z.object({
  resource_type: z.string(),
  resource_id: z.string(),
  conversation_ids: ids,
  user_ids: ids,
});

/** Tells whoever can give rights who would get the card of a document or table and couldn't open it. */
export function serveCardAccess(backend: Backend) {
  const { api, db, resources, sessions } = backend;

  api.post(IM.CARD_ACCESS, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { resource_type, resource_id, conversation_ids, user_ids } = await readBody(c, request);
    const type = resourceTypeOf(resource_type);
    const facts = type && resources.facts(type, resource_id);
    if (!facts) throw failure("NOT_FOUND");
    // Whoever has no standing on the resource is stopped here, before anything about other people
    // is looked up.
    requireOn(backend, userId, facts);
    // A seat is required in each conversation before its members are read, and agents are left
    // out.
    const people = conversation_ids.flatMap((id) =>
      membersOf(db, requireSeat(backend, userId, id).conversation.no).flatMap(({ is_agent, member_id }) =>
        is_agent ? [] : [member_id],
      ),
    );
    // Whoever may not give rights gets an empty list rather than an error, the same answer as when
    // everybody can open it.
    const mayGive = standingOn(backend, userId, facts) === "manager";
    // Someone in two of the conversations and also named in user_ids is listed once. People
    // without a role in the resource's organization are left out, as are those who already have a
    // role on it.
    const outside = [...new Set([...people, ...user_ids])].filter(
      (id) => sessions.roleIn(facts.organization_id, id) !== null && !roleOn(backend, id, facts),
    );
    return answer<typeof IM.CARD_ACCESS>(c, { user_ids: mayGive ? outside : [] });
  });
}

/** The card of a document or table was unsent: whom its sender let in with it is out again. */
export function takeCardBack(backend: Backend, no: number, { sender_id, metadata, created_at }: MessageRow) {
  const { card }: Partial<MessageMetadata> = JSON.parse(metadata);
  const type = resourceTypeOf(card?.type ?? "");
  const facts = type && backend.resources.facts(type, String(card!["resource_id"]));
  const readers = facts ? membersOf(backend.db, no).map(({ member_id }) => member_id) : [];
  // Bounded by the sender, the message's time and the conversation's members.
  if (facts) takeBackGiven(backend, facts, { by: sender_id, at: created_at, to: readers });
}
