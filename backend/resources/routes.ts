/*
 * Sets up the resource area on the backend: runs its migrations, hands the backend to each
 * sub-part, and registers the routes for item lists, cards and readers. Each route settles who is
 * asking before it returns data. The list routes share one query shape and `listItems`, differing
 * only in scope, while the card route does its own checks so that its failures carry the codes of
 * `cardFailure`.
 */
import { z } from "zod";
import { ORGANIZATION } from "#protocol/api/organization.ts";
import { RESOURCE_CARD, RESOURCE_READERS } from "#protocol/api/resource.ts";
import { WORKSPACE } from "#protocol/api/workspace.ts";
import { sortKey } from "#protocol/tables/sortKey.ts";
import { admitTo } from "../access/request.ts";
import { isReadByOthers, roleOn } from "../access/roles.ts";
import type { BackendPart } from "../core/backend.ts";
import { failuresOf } from "../core/failure.ts";
import { answer, readQuery, route } from "../core/http.ts";
import { admit } from "../organizations/rights.ts";
import { appSettings } from "./appSettings.ts";
import { collections } from "./collections.ts";
import { fillDesk } from "./desk.ts";
import { files } from "./files.ts";
import { items } from "./items.ts";
import { itemQuery, listItems } from "./lists.ts";
import { findItemOf } from "./rows.ts";
import { RESOURCE_MIGRATIONS } from "./schema.ts";
import { sharedWithMe } from "./shared.ts";
import { admitToSpace } from "./spaces.ts";
import { trash } from "./trash.ts";
import { knowledgeTree } from "./tree.ts";
import { resourceTypeOf } from "../core/resourceTypes.ts";

/** Why a card can't be shown: conversations with people read these codes, and no others. */
const cardFailure = failuresOf({
  403: { status: 403, zh: "你没有访问权限", en: "You don’t have access to this." },
  404: { status: 404, zh: "内容不存在或已被删除", en: "This doesn’t exist or was deleted." },
});

/**
 * `card_type` is any string here: `resourceTypeOf` sorts out unknown types later, so they end in
 * the card's own 404.
 */
const cardQuery = z.object({ card_type: z.string(), resource_id: z.string() });

/** The lists of everything that people and agents make: each resource has one entry in them. */
export const resources: BackendPart = (backend) => {
  const { api, db, sessions } = backend;
  db.migrate("resources", RESOURCE_MIGRATIONS);
  // learns the order of Chinese characters now, while nobody waits
  sortKey("一");
  fillDesk(backend);
  appSettings(backend);
  files(backend);
  items(backend);
  collections(backend);
  knowledgeTree(backend);
  sharedWithMe(backend);

  api.get(route(ORGANIZATION.CONTEXT_ITEMS, "id"), (c) => {
    const { id, userId } = admit(backend, c);
    const query = readQuery(c, itemQuery);
    return answer<typeof ORGANIZATION.CONTEXT_ITEMS>(
      c,
      listItems(backend, userId, { organizationId: id }, query),
    );
  });

  api.get(route(WORKSPACE.CONTEXT_ITEMS, "id"), (c) => {
    // Everything but `userId` is the scope, so a field added to the result of `admitToSpace` also
    // reaches `listItems`.
    const { userId, ...scope } = admitToSpace(backend, c, "viewer");
    const query = readQuery(c, itemQuery);
    return answer<typeof WORKSPACE.CONTEXT_ITEMS>(c, listItems(backend, userId, scope, query));
  });

  api.get(RESOURCE_CARD, (c) => {
    const who = sessions.actor(c.req);
    const { card_type, resource_id } = readQuery(c, cardQuery);
    const type = resourceTypeOf(card_type);
    const facts = type && backend.resources.facts(type, resource_id);
    // An unknown type, a missing resource and a caller outside the organisation get the same 404,
    // so outsiders can't tell whether the resource exists.
    if (!type || !facts || !sessions.roleIn(facts.organization_id, who.userId)) throw cardFailure("404");
    const role = roleOn(backend, who.userId, facts);
    // A member without a role gets 403 for a live resource but 404 for a trashed one; a member
    // with a role still gets the card of a trashed one.
    if (!role) throw cardFailure(facts.trashed_at ? "404" : "403");
    const card = backend.resources.kindOf(type)?.card?.(who, resource_id);
    // Order matters: the kind's card may replace `name` and `description`, but never the role,
    // which comes last. Without a card, the spread adds nothing.
    return answer<typeof RESOURCE_CARD>(c, {
      name: facts.title,
      description: facts.preview,
      ...card,
      current_user_role: role,
    });
  });

  api.get(route(RESOURCE_READERS, "type", "id"), (c) => {
    const { userId, facts } = admitTo(backend, c, "viewer");
    const item = findItemOf(db, facts.type, facts.id);
    // The conversation is named only to the person in `created_by`, who may differ from the owner;
    // without an entry it is null.
    return answer<typeof RESOURCE_READERS>(c, {
      others: isReadByOthers(backend, userId, facts),
      made_in: item?.created_by === userId ? item.session_id : null,
    });
  });

  return trash(backend);
};
