import { z } from "zod";
import {
  type ResourceType,
  SHARED_PLACEMENT,
  SHARED_WITH_ME,
  type SharedPlacement,
  type SharedRecord,
} from "#protocol/api/resource.ts";
import { placesOf, requireOn } from "../access/roles.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, readBody, readQuery, route } from "../core/http.ts";
import { admit } from "../organizations/rights.ts";
import { findFolder } from "./arrange.ts";
import { readRows, reachOf } from "./lists.ts";
import { toRecords } from "./records.ts";
import { findItemOf, placeOf } from "./rows.ts";
import { type ItemRow, placeKey } from "./schema.ts";
import { resourceTypeOf } from "../core/resourceTypes.ts";

const NAMES = { kivdoc: "doc", kivdata: "table", kivslide: "slide", file: "file" } as const satisfies Record<
  ResourceType,
  SharedPlacement["resource_type"]
>;

const resource = { resource_type: z.string(), resource_id: z.string() };
const requests = {
  list: z.object({ organization_id: z.string().optional() }),
  place: z.object({ ...resource, collection_id: z.string().nullable() }),
  dismiss: z.object(resource),
};

/** What others share with somebody, and where they put it among their own. */
export function sharedWithMe(backend: Backend) {
  const { api, db, hooks, sessions } = backend;
  // shared once more it shows once more
  hooks.on(
    "resourceShared",
    ({
      type,
      id,
      userId,
    }) => db.run`DELETE FROM shared_placements WHERE user_id = ${userId} AND is_dismissed = 1
      AND item_id = (SELECT id FROM context_items WHERE item_type = ${type} AND resource_id = ${id})`,
  );

  api.get(SHARED_WITH_ME.DOCUMENTS, (c) =>
    answer<typeof SHARED_WITH_ME.DOCUMENTS>(c, {
      documents: sharedOf("kivdoc", c).map(([document_id, record]) => ({ document_id, ...record })),
    }),
  );
  api.get(SHARED_WITH_ME.TABLES, (c) =>
    answer<typeof SHARED_WITH_ME.TABLES>(c, {
      tables: sharedOf("kivdata", c).map(([table_id, record]) => ({ table_id, ...record })),
    }),
  );
  api.get(SHARED_WITH_ME.SLIDES, (c) =>
    answer<typeof SHARED_WITH_ME.SLIDES>(c, {
      slides: sharedOf("kivslide", c).map(([slide_id, record]) => ({ slide_id, ...record })),
    }),
  );
  api.get(SHARED_WITH_ME.FILES, (c) =>
    answer<typeof SHARED_WITH_ME.FILES>(c, {
      files: sharedOf("file", c).map(([file_record_id, record]) => ({ file_record_id, ...record })),
    }),
  );

  api.get(route(SHARED_PLACEMENT.LIST, "id"), (c) => {
    const { id, userId } = admit(backend, c);
    const rows = db.all<{
      item_type: ResourceType;
      resource_id: string;
      collection_id: string | null;
      is_dismissed: number;
    }>`SELECT item_type, resource_id, shared_placements.collection_id, is_dismissed FROM shared_placements
      JOIN context_items ON context_items.id = item_id
      WHERE user_id = ${userId} AND organization_id = ${id}`;
    const placements = rows.map(({ item_type, resource_id, collection_id, is_dismissed }) => ({
      resource_type: NAMES[item_type],
      resource_id,
      collection_id,
      dismissed: Boolean(is_dismissed),
    }));
    return answer<typeof SHARED_PLACEMENT.LIST>(c, { placements });
  });

  api.post(route(SHARED_PLACEMENT.SET, "id"), async (c) => {
    const { collection_id, ...request } = await readBody(c, requests.place);
    const { id, userId } = admit(backend, c);
    const item = sharedItem(userId, id, request);
    placeShared(backend, userId, item, { collection_id });
    const placed = { resource_type: NAMES[item.item_type], resource_id: item.resource_id, collection_id };
    return answer<typeof SHARED_PLACEMENT.SET>(c, { ...placed, dismissed: false });
  });

  api.post(route(SHARED_PLACEMENT.DISMISS, "id"), async (c) => {
    const request = await readBody(c, requests.dismiss);
    const { id, userId } = admit(backend, c);
    placeShared(backend, userId, sharedItem(userId, id, request), { collection_id: null, isDismissed: true });
    return answer<typeof SHARED_PLACEMENT.DISMISS>(c);
  });

  function sharedItem(
    userId: string,
    organizationId: string,
    { resource_type, resource_id }: z.infer<typeof requests.dismiss>,
  ): ItemRow {
    const type = resourceTypeOf(resource_type);
    const item = type && findItemOf(db, type, resource_id);
    if (item?.organization_id !== organizationId) throw failure("NOT_FOUND");
    requireOn(backend, userId, placeOf(item));
    return item;
  }

  /** The newest first, each with the resource's id. */
  function sharedOf(type: ResourceType, c: Parameters<typeof readQuery>[0]): [string, SharedRecord][] {
    const { userId } = sessions.signedIn(c.req);
    const { organization_id } = readQuery(c, requests.list);
    const organizations = organization_id ? [organization_id] : sessions.organizationsOf(userId);
    return organizations.flatMap((organizationId) => {
      const { granted } = placesOf(backend, userId, organizationId);
      const rows = db.all<{
        rowid: number;
      }>`SELECT context_items.rowid FROM json_each(${JSON.stringify(granted)})
        JOIN context_items ON item_type = value ->> 'type' AND resource_id = value ->> 'id'
        WHERE item_type = ${type} AND state = 'active' AND owner_id <> ${userId} ORDER BY updated_at DESC`;
      const items = readRows(
        db,
        userId,
        rows.map(({ rowid }) => rowid),
      );
      return toRecords(db, { userId, granted }, items).map((item): [string, SharedRecord] => [
        item.resource_id,
        {
          organization_id: item.organization_id,
          title: item.title,
          icon: String(item.metadata["icon"] ?? ""),
          space_id: null,
          permission: item.current_user_role === "editor" ? "editor" : "viewer",
          updated_at: item.updated_at,
          shared_by: item.shared_by ?? null,
          location: { kind: "restricted" },
        },
      ]);
    });
  }
}

/** Puts a shared thing among the person's own folders; its owner's don't change. */
export function placeShared(
  backend: Backend,
  userId: string,
  item: ItemRow,
  { collection_id, isDismissed = false }: { collection_id: string | null; isDismissed?: boolean },
) {
  requireOn(backend, userId, placeOf(item));
  if (collection_id) {
    const folder = findFolder(backend.db, collection_id);
    const { places } = reachOf(backend, userId, item.organization_id);
    // only a real folder: a workspace's own top shows what lies in the workspace
    if (!folder?.collection_id || !places.includes(placeKey(folder))) throw failure("NOT_FOUND");
  }
  backend.db.run`INSERT OR REPLACE INTO shared_placements (user_id, item_id, collection_id, is_dismissed)
    VALUES (${userId}, ${item.id}, ${collection_id}, ${Number(isDismissed)})`;
}
