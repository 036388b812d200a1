import { newId } from "#protocol/ids.ts";
import type { ResourceEventPayload, ResourceType } from "#protocol/api/resource.ts";
import { RESOURCE_TOPIC } from "#protocol/gateway.ts";
import { sortKey } from "#protocol/tables/sortKey.ts";
import { forgetSharing, isForMembers, peopleOn } from "../access/roles.ts";
import type { Backend } from "../core/backend.ts";
import type { Database } from "../core/database.ts";
import type { AgentRun, ResourceChange, ResourceFacts, ResourceState } from "../core/resourceDesk.ts";
import { recordActivity } from "../projects/activities.ts";
import { findProject } from "../projects/rights.ts";
import { arrange } from "./arrange.ts";
import { findItem, findItemOf, nextPosition, placeOf } from "./rows.ts";
import { type ItemRow, placeKey } from "./schema.ts";

const PREVIEW_LENGTH = 300;

const EVENTS = {
  created: "resource_created",
  updated: "resource_updated",
  archived: "resource_archived",
  trashed: "resource_trashed",
  restored: "resource_restored",
  deleted: "resource_deleted",
} as const satisfies Record<ResourceChange["change"], ResourceEventPayload["type"]>;

const IN_FEED: Partial<Record<ResourceChange["change"], string>> = {
  created: "asset_created",
  archived: "asset_archived",
  restored: "asset_restored",
};

/** Makes the entry what its area says of the resource now, see `ResourceDesk.changed`. */
export function recordChange(backend: Backend, type: ResourceType, id: string, change: ResourceChange) {
  const { db, resources } = backend;
  db.transaction(() => {
    const before = findItemOf(db, type, id);
    const facts = change.change === "deleted" ? undefined : resources.facts(type, id);
    if (!facts) {
      if (before) remove(backend, before, change);
      return;
    }
    const itemId = before ? before.id : insert(backend, facts, change);
    update(db, itemId, facts);
    const { collection_id, parent_id } = change;
    if (collection_id !== undefined || parent_id !== undefined)
      arrange(backend, change.by, findItem(db, itemId)!, { collection_id, parent_id });
    const item = findItem(db, itemId)!;
    tellItem(backend, item, EVENTS[change.change], change);
    noteInProject(backend, item, change);
  });
}

/** Tells whoever can see it once the transaction counts. Never the whole organisation: most things are private. */
export function tellItem(
  backend: Backend,
  item: ItemRow,
  type: ResourceEventPayload["type"],
  {
    by,
    run,
    to = listenersOf(backend, item, type),
  }: { by?: string; run?: AgentRun | undefined; to?: string[] } = {},
) {
  const payload: ResourceEventPayload = {
    type,
    resource_type: item.item_type,
    resource_id: item.resource_id,
    organization_id: item.organization_id,
    space_id: item.space_id ?? "",
    context_item_id: item.id,
    title: item.title,
    preview: item.preview,
    metadata: JSON.parse(item.metadata),
    status: item.status,
    updated_at: item.updated_at,
    is_pinned: Boolean(item.is_pinned),
    pinned_at: item.pinned_at,
    collection_id: item.collection_id,
    ...(by && { user_id: by }),
    ...(run && { run }),
  };
  backend.db.afterCommit(() => {
    for (const userId of to)
      backend.events.publish({
        type,
        payload: { ...payload },
        audience: { topic: RESOURCE_TOPIC.user(userId) },
        organizationId: item.organization_id,
      });
  });
}

/** A link for all members brings it into all their lists: they hear when it goes and comes back, but not of each change. */
function listenersOf(backend: Backend, item: ItemRow, type: ResourceEventPayload["type"]): string[] {
  const place = placeOf(item);
  return type !== "resource_updated" && isForMembers(backend, place)
    ? backend.sessions.membersOf(item.organization_id)
    : peopleOn(backend, place);
}

/** Notes in a project's feed what comes into it, and what leaves its lists. */
function noteInProject(backend: Backend, item: ItemRow, { change, by }: ResourceChange) {
  const type = IN_FEED[change];
  if (!type || !item.space_id || !findProject(backend, item.space_id)) return;
  const target = { id: item.resource_id, name: item.title };
  const metadata = { item_type: item.item_type };
  recordActivity(backend, item.space_id, { type, by, target, metadata });
}

function insert({ db, now }: Backend, facts: ResourceFacts, { by, run }: ResourceChange): string {
  const id = newId(now());
  db.run`INSERT INTO context_items (id, item_type, resource_id, organization_id, space_id, owner_id, created_by,
      place, state, title, title_key, preview, metadata, status, position, run_id, session_id, created_at, updated_at)
    VALUES (${id}, ${facts.type}, ${facts.id}, ${facts.organization_id}, ${facts.space_id}, ${facts.owner_id},
      ${by}, ${placeKey(facts)}, 'active', '', '', '', '{}', '',
      ${nextPosition(db, facts.organization_id, null)}, ${run?.id ?? null}, ${run?.session_id ?? null},
      ${facts.created_at}, ${facts.updated_at})`;
  return id;
}

function update(db: Database, id: string, facts: ResourceFacts) {
  const { title, icon, metadata, status, updated_at, trashed_at } = facts;
  const preview = facts.preview.slice(0, PREVIEW_LENGTH).toWellFormed();
  const isTrashed = trashed_at !== null;
  db.run`UPDATE context_items SET organization_id = ${facts.organization_id}, space_id = ${facts.space_id},
    owner_id = ${facts.owner_id}, place = ${placeKey(facts)}, state = ${stateIn(facts)}, title = ${title},
    title_key = iif(title = ${title} AND title_key <> '', title_key, ${sortKey(title)}), preview = ${preview},
    metadata = ${JSON.stringify({ ...metadata, ...(icon && { icon }) })}, status = ${status},
    updated_at = ${updated_at}, trashed_at = ${trashed_at},
    trashed_with = iif(${Number(isTrashed)}, trashed_with, NULL) WHERE id = ${id}`;
}

function stateIn({ status, trashed_at }: ResourceFacts): ResourceState {
  if (trashed_at) return "trashed";
  return status === "archived" ? "archived" : "active";
}

function remove(backend: Backend, item: ItemRow, { by, run }: ResourceChange) {
  tellItem(backend, item, "resource_deleted", { by, run });
  backend.db.run`DELETE FROM context_items WHERE id = ${item.id}`;
  forgetSharing(backend.db, item.item_type, item.resource_id);
}
