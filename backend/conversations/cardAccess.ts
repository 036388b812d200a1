import { z } from "zod";
import { IM, type MessageMetadata } from "#protocol/api/im.ts";
import { takeBack } from "../access/grants.ts";
import { requireOn, roleOn, standingOn } from "../access/roles.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, readBody } from "../core/http.ts";
import { resourceTypeOf } from "../core/resourceTypes.ts";
import { isoTime, MINUTE } from "../core/time.ts";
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
    requireOn(backend, userId, facts);
    const people = conversation_ids.flatMap((id) =>
      membersOf(db, requireSeat(backend, userId, id).conversation.no).flatMap(({ is_agent, member_id }) =>
        is_agent ? [] : [member_id],
      ),
    );
    const mayGive = standingOn(backend, userId, facts) === "manager";
    const outside = [...new Set([...people, ...user_ids])].filter(
      (id) => sessions.roleIn(facts.organization_id, id) !== null && !roleOn(backend, id, facts),
    );
    return answer<typeof IM.CARD_ACCESS>(c, { user_ids: mayGive ? outside : [] });
  });
}

/** Whoever sends a card may let its readers in with it, right before. */
const GIVEN_WITHIN = MINUTE;

/** The card of a document or table was unsent: whom its sender let in with it is out again. */
export function takeCardBack(backend: Backend, no: number, { sender_id, metadata, created_at }: MessageRow) {
  const { db, resources } = backend;
  const { card }: Partial<MessageMetadata> = JSON.parse(metadata);
  const type = resourceTypeOf(card?.type ?? "");
  const facts = type && resources.facts(type, String(card!["resource_id"]));
  if (!facts) return;
  const since = isoTime(Date.parse(created_at) - GIVEN_WITHIN);
  const people = db.all<{ user_id: string }>`SELECT user_id FROM resource_grants
    WHERE resource_type = ${type} AND resource_id = ${facts.id} AND granted_by = ${sender_id}
      AND created_at BETWEEN ${since} AND ${created_at}
      AND user_id IN (SELECT member_id FROM conversation_members WHERE no = ${no})`;
  for (const { user_id } of people) takeBack(backend, sender_id, facts, user_id);
}
