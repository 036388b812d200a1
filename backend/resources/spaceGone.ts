import { newId } from "#protocol/ids.ts";
import { ownerOf } from "../access/roles.ts";
import type { Backend } from "../core/backend.ts";
import { isoTime } from "../core/time.ts";
import { tellStanding } from "../projects/notices.ts";
import { findProject } from "../projects/rights.ts";
import { partFromOtherPlaces, relocate, tellStructure } from "./arrange.ts";
import { type ItemRow, placeKey } from "./schema.ts";

/**
 * Saves what lies in a space that is removed: it goes to the Drive of whose it is, into a folder by the space's name.
 */
export function spaceGone(backend: Backend, spaceId: string) {
  const { db, now } = backend;
  const items = db.all<ItemRow>`SELECT * FROM context_items WHERE space_id = ${spaceId}`;
  const space = db.get<{ name: string }>`SELECT name FROM spaces WHERE id = ${spaceId}`;
  const project = findProject(backend, spaceId);
  const keeper = ownerOf(backend, { space_id: spaceId, owner_id: "" });

  for (const [owner_id, own] of Map.groupBy(items, (item) => ownerOf(backend, item))) {
    const drive = { organization_id: own[0]!.organization_id, space_id: null, owner_id };
    const folder = newId(now());
    const time = isoTime(now());
    // it comes out of the trash with the first thing that does
    const trashedAt = own.every(({ state }) => state === "trashed") ? time : null;
    db.run`INSERT INTO collections (id, organization_id, owner_id, place, name, icon, created_at, trashed_at)
      VALUES (${folder}, ${drive.organization_id}, ${owner_id}, ${placeKey(drive)}, ${space?.name ?? ""}, '',
        ${time}, ${trashedAt})`;
    // all folders go to whoever ran the space
    if (owner_id === keeper)
      db.run`UPDATE collections SET space_id = NULL, owner_id = ${owner_id}, place = ${placeKey(drive)},
        parent_id = coalesce(parent_id, ${folder}) WHERE space_id = ${spaceId}`;
    for (const item of own) relocate(backend, item, drive);
    // the others' things lie without them
    db.run`UPDATE context_items SET collection_id = ${folder} WHERE owner_id = ${owner_id}
      AND id IN (SELECT value FROM json_each(${JSON.stringify(own.map(({ id }) => id))}))
      AND coalesce(collection_id, '') NOT IN (SELECT id FROM collections WHERE place = ${placeKey(drive)})`;
    tellStructure(backend, drive, "collection_created", folder);
    if (project) tellStanding(backend, project, [owner_id], "inherited");
  }
  partFromOtherPlaces(db, items);
  db.run`DELETE FROM collections WHERE space_id = ${spaceId}`;
  db.run`DELETE FROM disabled_apps WHERE space_id = ${spaceId}`;
}
