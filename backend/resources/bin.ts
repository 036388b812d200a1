import { requireOn } from "../access/roles.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import type { Actor } from "../core/resourceDesk.ts";
import { isoTime } from "../core/time.ts";
import { findItem, placeOf, putBelow, subtreeOf } from "./rows.ts";
import type { ItemRow } from "./schema.ts";

/** Into the trash, with the pages below it. Only who manages all of that can put it there. Answers what went. */
export function trashItem(backend: Backend, who: Actor, item: ItemRow): readonly ItemRow[] {
  // to others it says nothing, also when it lies there already
  requireOn(backend, who.userId, placeOf(item), "manager");
  const along = subtreeOf(backend.db, item.id).filter(({ state }) => state !== "trashed");
  backend.db.transaction(() => trashTogether(backend, who, along, item.id));
  return along;
}

/** `cause` is the page or the folder that takes the others along: they come back with it. */
export function trashTogether(backend: Backend, who: Actor, items: readonly ItemRow[], cause: string) {
  const { db, resources } = backend;
  for (const item of items) requireOn(backend, who.userId, placeOf(item), "manager");
  for (const { id, item_type: type, resource_id } of items) {
    kindOf(backend, type).trash(who, resource_id);
    resources.changed(type, resource_id, { by: who.userId, change: "trashed", run: who.run });
    if (id !== cause) db.run`UPDATE context_items SET trashed_with = ${cause} WHERE id = ${id}`;
  }
}

/**
 * Out of the archive, or out of the trash together with what went there along with it. It returns to its folder,
 * which comes back for it, and below its page if that still stands.
 */
export function restoreItem(backend: Backend, who: Actor, item: ItemRow) {
  const { db } = backend;
  requireOn(backend, who.userId, placeOf(item), "manager");
  if (item.state === "active") return;
  db.transaction(() => {
    const along =
      item.state === "archived"
        ? subtreeOf(db, item.id).filter(({ id, state }) => state === "archived" && id !== item.id)
        : db.all<ItemRow>`SELECT * FROM context_items WHERE trashed_with = ${item.id}`;
    restoreTogether(backend, who, [item, ...along]);
  });
}

/** Out of the lists, with the pages below it: people go on reading it, and nobody changes it. */
export function archiveItem(backend: Backend, who: Actor, item: ItemRow) {
  const { db, resources } = backend;
  requireOn(backend, who.userId, placeOf(item), "manager");
  if (item.state === "trashed") throw failure("NOT_FOUND");
  db.transaction(() => {
    for (const { item_type: type, resource_id, state } of subtreeOf(db, item.id)) {
      if (state !== "active") continue;
      kindOf(backend, type).archive(who, resource_id);
      resources.changed(type, resource_id, { by: who.userId, change: "archived", run: who.run });
    }
  });
}

export function restoreTogether(backend: Backend, who: Actor, items: readonly ItemRow[]) {
  const { db, resources } = backend;
  for (const { collection_id } of items)
    db.run`WITH RECURSIVE above (id) AS (
        SELECT ${collection_id}
        UNION SELECT parent_id FROM collections JOIN above USING (id) WHERE parent_id IS NOT NULL)
      UPDATE collections SET trashed_at = NULL, trashed_with = NULL
      WHERE id IN (SELECT id FROM above) AND trashed_at IS NOT NULL`;
  for (const { item_type: type, resource_id } of items) {
    kindOf(backend, type).restore(who, resource_id);
    resources.changed(type, resource_id, { by: who.userId, change: "restored", run: who.run });
  }
  for (const item of items)
    if (item.parent_id && findItem(db, item.parent_id)?.state === "trashed") putBelow(db, item, null);
}

/** Removes an entry and its resource for good. */
export function removeItem(backend: Backend, by: string, { item_type: type, resource_id }: ItemRow) {
  backend.db.transaction(() => {
    backend.resources.kindOf(type)?.remove(resource_id);
    backend.resources.changed(type, resource_id, { by, change: "deleted" });
  });
}

export function* removeAll(backend: Backend, by: string, items: readonly ItemRow[]) {
  for (const item of items) yield removeItem(backend, by, item);
}

/** Ends everything that was trashed before this time, in steps. */
export function* removeTrashedBefore(backend: Backend, time: number) {
  const { db } = backend;
  const old = db.all<ItemRow>`SELECT * FROM context_items WHERE trashed_at < ${isoTime(time)}`;
  for (const item of old) yield removeItem(backend, item.owner_id, item);
  db.run`DELETE FROM collections WHERE trashed_at < ${isoTime(time)}`;
}

export function kindOf({ resources }: Pick<Backend, "resources">, type: ItemRow["item_type"]) {
  const kind = resources.kindOf(type);
  if (!kind) throw failure("NOT_FOUND");
  return kind;
}
