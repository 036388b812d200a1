import { z } from "zod";
import { type BatchAnswer, CONTEXT_ITEM } from "#protocol/api/resource.ts";
import { placesOf, requireOn, roleAt } from "../access/roles.ts";
import type { Backend } from "../core/backend.ts";
import { ApiFailure, failure } from "../core/failure.ts";
import { answer, languageOf, pathId, readBody, route } from "../core/http.ts";
import type { Actor } from "../core/resourceDesk.ts";
import { isoTime } from "../core/time.ts";
import { ancestorsOf, arrange, type Arrangement, tellStructure } from "./arrange.ts";
import { archiveItem, kindOf, restoreItem, trashItem } from "./bin.ts";
import { tellItem } from "./entries.ts";
import { readRows } from "./lists.ts";
import { toRecords } from "./records.ts";
import { findItem, placeOf, requireItem } from "./rows.ts";
import type { ItemRow } from "./schema.ts";
import { placeShared } from "./shared.ts";
import { title } from "../core/titles.ts";

const AT_ONCE = 500;
const ids = z.array(z.string()).max(AT_ONCE);

const requests = {
  update: z.object({
    title: title.optional(),
    is_pinned: z.boolean().optional(),
    parent_id: z.string().nullable().optional(),
    collection_id: z.string().nullable().optional(),
  }),
  move: z.object({
    item_ids: ids,
    collection_id: z.string().nullable(),
    organization_id: z.string().optional(),
  }),
  trash: z.object({ item_ids: ids }),
};

/** What people do with the entries of their lists, whatever kind these are of. */
export function items(backend: Backend) {
  const { api, db, resources, sessions, now } = backend;

  api.patch(route(CONTEXT_ITEM.DETAIL, "id"), async (c) => {
    const who = sessions.actor(c.req);
    const { title, is_pinned, ...place } = await readBody(c, requests.update);
    const item = requireItem(db, pathId(c, "id"));
    requireOn(backend, who.userId, placeOf(item), "editor");
    db.transaction(() => {
      if (title !== undefined) kindOf(backend, item.item_type).rename(who, item.resource_id, title);
      if (is_pinned !== undefined)
        db.run`UPDATE context_items SET is_pinned = ${Number(is_pinned)},
          pinned_at = ${is_pinned ? isoTime(now()) : null} WHERE id = ${item.id}`;
      if (place.collection_id !== undefined || place.parent_id !== undefined) put(who, item, place);
      resources.changed(item.item_type, item.resource_id, {
        by: who.userId,
        change: "updated",
        run: who.run,
      });
    });
    return answer<typeof CONTEXT_ITEM.DETAIL>(c, recordFor(who.userId, item.id));
  });

  api.post(CONTEXT_ITEM.MOVE, async (c) => {
    const who = sessions.actor(c.req);
    const { item_ids, ...place } = await readBody(c, requests.move);
    const done = eachOf(item_ids, languageOf(c), (item) => {
      db.transaction(() => {
        put(who, item, place);
        tellItem(backend, findItem(db, item.id)!, "resource_updated", { run: who.run });
      });
    });
    return answer<typeof CONTEXT_ITEM.MOVE>(c, done);
  });

  api.post(CONTEXT_ITEM.TRASH, async (c) => {
    const who = sessions.actor(c.req);
    const { item_ids } = await readBody(c, requests.trash);
    let below = 0;
    const done = eachOf(item_ids, languageOf(c), (item) => {
      below += trashItem(backend, who, item).filter(({ id }) => !item_ids.includes(id)).length;
    });
    return answer<typeof CONTEXT_ITEM.TRASH>(c, { ...done, below });
  });

  api.post(CONTEXT_ITEM.RESTORE_ALL, async (c) => {
    const who = sessions.actor(c.req);
    const { item_ids } = await readBody(c, requests.trash);
    // what stands below a page finds its place again once that is back
    const levels = new Map(item_ids.map((id) => [id, ancestorsOf(db, id).length]));
    const fromTop = item_ids.toSorted((one, other) => levels.get(one)! - levels.get(other)!);
    const done = eachOf(fromTop, languageOf(c), (item) => restoreItem(backend, who, item));
    return answer<typeof CONTEXT_ITEM.RESTORE_ALL>(c, done);
  });

  api.post(route(CONTEXT_ITEM.VISIT, "id"), (c) => {
    const { userId } = sessions.signedIn(c.req);
    const item = requireItem(db, pathId(c, "id"));
    requireOn(backend, userId, placeOf(item));
    const last_visited_at = isoTime(now());
    db.run`INSERT OR REPLACE INTO item_visits (user_id, item_id, visited_at)
      VALUES (${userId}, ${item.id}, ${last_visited_at})`;
    return answer<typeof CONTEXT_ITEM.VISIT>(c, { last_visited_at });
  });

  api.post(route(CONTEXT_ITEM.ARCHIVE, "id"), (c) => {
    const who = sessions.actor(c.req);
    const item = requireItem(db, pathId(c, "id"));
    archiveItem(backend, who, item);
    return answer<typeof CONTEXT_ITEM.ARCHIVE>(c, recordFor(who.userId, item.id));
  });

  api.post(route(CONTEXT_ITEM.RESTORE, "id"), (c) => {
    const who = sessions.actor(c.req);
    const item = requireItem(db, pathId(c, "id"));
    restoreItem(backend, who, item);
    return answer<typeof CONTEXT_ITEM.RESTORE>(c, recordFor(who.userId, item.id));
  });

  /** Puts a thing into its place. What others own stays where it is for them: here it stands among the person's own. */
  function put({ userId }: Actor, item: ItemRow, place: Arrangement) {
    const isTheirs = roleAt(backend, userId, item) !== null;
    if (!isTheirs && place.collection_id !== undefined)
      return placeShared(backend, userId, item, { collection_id: place.collection_id });
    arrange(backend, userId, item, place);
    tellStructure(backend, item, "items_moved", findItem(db, item.id)!.collection_id);
  }

  /** Does something with each of several things. One that fails keeps none of the others. */
  function eachOf(itemIds: string[], language: string, work: (item: ItemRow) => void): BatchAnswer {
    const failed: BatchAnswer["failed"] = [];
    for (const id of new Set(itemIds))
      try {
        work(requireItem(db, id));
      } catch (error) {
        if (!(error instanceof ApiFailure))
          console.error("[backend] a resource could not be changed:", error);
        const refusal = error instanceof ApiFailure ? error : failure("INTERNAL_ERROR");
        failed.push({ id, message: refusal.messageIn(language), ...refusal.reason });
      }
    return { changed: new Set(itemIds).size - failed.length, failed };
  }

  function recordFor(userId: string, itemId: string) {
    const { rowid, organization_id } = db.get<{ rowid: number; organization_id: string }>`
      SELECT rowid, organization_id FROM context_items WHERE id = ${itemId}`!;
    const { granted } = placesOf(backend, userId, organization_id);
    return toRecords(db, { userId, granted }, readRows(db, userId, [rowid]))[0]!;
  }
}
