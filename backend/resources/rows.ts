import { RESOURCE_TYPES, type ResourceType } from "#protocol/api/resource.ts";
import type { Database } from "../core/database.ts";
import { failure } from "../core/failure.ts";
import type { ResourcePlace } from "../core/resourceDesk.ts";
import type { CollectionRow, ItemRow } from "./schema.ts";

export const findItem = (db: Database, id: string) =>
  db.get<ItemRow>`SELECT * FROM context_items WHERE id = ${id}`;

export const findItemOf = (db: Database, type: ResourceType, resourceId: string) =>
  db.get<ItemRow>`SELECT * FROM context_items WHERE item_type = ${type} AND resource_id = ${resourceId}`;

/** An entry by its own id or by that of its resource, as a tab knows it. */
export function requireItem(db: Database, id: string): ItemRow {
  const item =
    findItem(db, id) ??
    db.get<ItemRow>`SELECT * FROM context_items WHERE resource_id = ${id}
      AND item_type IN (SELECT value FROM json_each(${JSON.stringify(RESOURCE_TYPES)}))`;
  if (!item) throw failure("NOT_FOUND");
  return item;
}

export const placeOf = (item: ItemRow): ResourcePlace => ({
  type: item.item_type,
  id: item.resource_id,
  organization_id: item.organization_id,
  space_id: item.space_id,
  owner_id: item.owner_id,
});

/** Puts an item below this page, or at the top of the tree, behind those that stand there. */
export function putBelow(db: Database, item: ItemRow, parentId: string | null) {
  if (item.parent_id === parentId) return;
  db.run`UPDATE context_items SET parent_id = ${parentId},
    position = ${nextPosition(db, item.organization_id, parentId)} WHERE id = ${item.id}`;
}

export function nextPosition(db: Database, organizationId: string, parentId: string | null): number {
  return db.get<{ next: number }>`SELECT coalesce(max(position), 0) + 1 AS next FROM context_items
    WHERE organization_id = ${organizationId} AND parent_id IS ${parentId}`!.next;
}

/** An entry and all that stands below it, however deep. */
export const subtreeOf = (db: Database, itemId: string) =>
  db.all<ItemRow>`WITH RECURSIVE below (id) AS (
      SELECT ${itemId}
      UNION SELECT context_items.id FROM context_items JOIN below ON parent_id = below.id)
    SELECT context_items.* FROM below JOIN context_items USING (id)`;

export const findCollection = (db: Database, id: string) =>
  db.get<CollectionRow>`SELECT * FROM collections WHERE id = ${id} AND trashed_at IS NULL`;
