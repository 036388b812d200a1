import { z } from "zod";
import { ORGANIZATION } from "#protocol/api/organization.ts";
import type { KnowledgeTreeNode } from "#protocol/api/resource.ts";
import { requireOn } from "../access/roles.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, pathId, readBody, readQuery, route } from "../core/http.ts";
import { admit } from "../organizations/rights.ts";
import { homeOf, tellStructure } from "./arrange.ts";
import { reachOf } from "./lists.ts";
import { findItem, placeOf } from "./rows.ts";
import type { ItemRow } from "./schema.ts";
import { resourceTypes } from "../core/resourceTypes.ts";

const MAX_ROOTS = 500;

const which = {
  item_types: resourceTypes.default(["kivdoc", "kivdata"]),
  owned_only: z.stringbool().default(false),
};
const requests = {
  tree: z.object({
    ...which,
    depth: z.coerce.number().int().min(1).max(4).default(4),
    offset: z.coerce.number().int().min(0).default(0),
  }),
  children: z.object({ ...which, node_type: z.string().optional() }),
  reorder: z.object({ item_ids: z.array(z.string()).max(5000), parent_id: z.string().nullable() }),
};

/** Documents and tables with those below them, in the order that their people gave them. */
export function knowledgeTree(backend: Backend) {
  const { api, db, sessions } = backend;

  api.get(route(ORGANIZATION.KNOWLEDGE_TREE, "id"), (c) => {
    const { id, userId } = admit(backend, c);
    const { depth, offset, ...query } = readQuery(c, requests.tree);
    const seen = visibleTo(userId, id, query);
    const roots = db.all<ItemRow>`SELECT * FROM context_items
      WHERE organization_id = ${id} AND parent_id IS NULL AND state = 'active'
        AND item_type IN (SELECT value FROM json_each(${seen.types}))
        AND place IN (SELECT value FROM json_each(${seen.places}))
        AND (${seen.owner} IS NULL OR owner_id = ${seen.owner})
      ORDER BY position LIMIT ${MAX_ROOTS} OFFSET ${offset}`;
    const { total } = db.get<{ total: number }>`SELECT count(*) AS total FROM context_items
      WHERE organization_id = ${id} AND parent_id IS NULL AND state = 'active'
        AND item_type IN (SELECT value FROM json_each(${seen.types}))
        AND place IN (SELECT value FROM json_each(${seen.places}))
        AND (${seen.owner} IS NULL OR owner_id = ${seen.owner})`!;
    return answer<typeof ORGANIZATION.KNOWLEDGE_TREE>(c, { roots: grow(roots, seen, depth), total });
  });

  api.get(route(ORGANIZATION.KNOWLEDGE_TREE_CHILDREN, "id", "nodeId"), (c) => {
    const { id, userId } = admit(backend, c);
    const seen = visibleTo(userId, id, readQuery(c, requests.children));
    const node = findItem(db, pathId(c, "nodeId"));
    if (node?.organization_id !== id) throw failure("NOT_FOUND");
    requireOn(backend, userId, placeOf(node));
    const children = childrenOf([node], seen);
    return answer<typeof ORGANIZATION.KNOWLEDGE_TREE_CHILDREN>(c, { children: grow(children, seen, 1) });
  });

  api.post(route(ORGANIZATION.KNOWLEDGE_TREE_REORDER_SIBLINGS, "id"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { item_ids, parent_id } = await readBody(c, requests.reorder);
    const { id } = admit(backend, c);
    db.transaction(() => reorder(userId, id, item_ids, parent_id));
    return answer<typeof ORGANIZATION.KNOWLEDGE_TREE_REORDER_SIBLINGS>(c);
  });

  /** Moves pages up or down. They trade their places, so that siblings who weren't named keep theirs. */
  function reorder(userId: string, organizationId: string, itemIds: string[], parentId: string | null) {
    const siblings = itemIds.map((id) => findItem(db, id));
    const isWhole = siblings.every(
      (item) => item?.organization_id === organizationId && item.parent_id === parentId,
    );
    // somebody moved one of them meanwhile: the order was made for another list
    if (!isWhole || new Set(itemIds).size < itemIds.length) throw failure("VERSION_CONFLICT");
    const places = siblings.map((item) => item!.position).sort((a, b) => a - b);
    let last = 0;
    for (const [index, item] of siblings.entries()) {
      // the order at the top of one's own tree concerns nobody else
      if (parentId !== null || item!.owner_id !== userId)
        requireOn(backend, userId, placeOf(item!), "editor");
      // two can have the same one, as when the page above them was deleted
      last = Math.max(last + 1, places[index]!);
      db.run`UPDATE context_items SET position = ${last} WHERE id = ${item!.id}`;
    }
    if (siblings[0]) tellStructure(backend, siblings[0], "items_reordered");
  }

  /**
   * The pages that a person sees in the tree. Those of others that were shared stand in their own list: here they would
   * lie without what is above them.
   */
  function visibleTo(
    userId: string,
    organizationId: string,
    { item_types, owned_only }: { item_types: string[]; owned_only: boolean },
  ) {
    const { places } = reachOf(backend, userId, organizationId);
    const owner = owned_only ? userId : null;
    return { types: JSON.stringify(item_types), places: JSON.stringify(places), owner };
  }

  type Seen = ReturnType<typeof visibleTo>;

  function grow(rows: ItemRow[], seen: Seen, depth: number): KnowledgeTreeNode[] {
    if (rows.length === 0) return [];
    const all = childrenOf(rows, seen);
    const parents = new Map(all.map(({ id, parent_id }) => [id, parent_id]));
    const below = Map.groupBy(depth > 1 ? grow(all, seen, depth - 1) : [], ({ id }) => parents.get(id));
    const counts = Map.groupBy(all, ({ parent_id }) => parent_id);
    return rows.map((row) => ({
      id: row.id,
      node_type: row.item_type,
      context_item_id: row.id,
      resource_id: row.resource_id,
      title: row.title,
      icon: String(JSON.parse(row.metadata).icon ?? ""),
      collection_id: row.collection_id,
      space_id: row.space_id,
      top_space_id: homeOf(backend, row).space_id,
      is_pinned: Boolean(row.is_pinned),
      order: row.position,
      updated_at: row.updated_at,
      child_count: counts.get(row.id)?.length ?? 0,
      ...(depth > 1 && { children: below.get(row.id) ?? [] }),
    }));
  }

  function childrenOf(parents: ItemRow[], { types, places, owner }: Seen) {
    return db.all<ItemRow>`SELECT * FROM context_items
      WHERE parent_id IN (SELECT value FROM json_each(${JSON.stringify(parents.map(({ id }) => id))}))
        AND state = 'active' AND item_type IN (SELECT value FROM json_each(${types}))
        AND place IN (SELECT value FROM json_each(${places})) AND (${owner} IS NULL OR owner_id = ${owner})
      ORDER BY position`;
  }
}
