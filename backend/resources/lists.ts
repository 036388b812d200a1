import type { SQLInputValue } from "node:sqlite";
import { z } from "zod";
import type { ItemPage } from "#protocol/api/resource.ts";
import { type Granted, placesOf, roleInSpace } from "../access/roles.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { findFolder } from "./arrange.ts";
import { toRecords, type VisitedRow } from "./records.ts";
import { type ItemRow, placeKey } from "./schema.ts";
import { resourceTypes } from "../core/resourceTypes.ts";

const MAX_PAGE = 200;

const pages = {
  page: z.coerce.number().int().min(1).default(1),
  page_size: z.coerce
    .number()
    .int()
    .min(1)
    .default(100)
    .transform((size) => Math.min(size, MAX_PAGE)),
  item_type: resourceTypes.optional(),
};
export const trashQuery = z.object(pages);
export const itemQuery = z.object({
  ...pages,
  is_archived: z.stringbool().default(false),
  view: z.enum(["own", "recent", "shared"]).optional(),
  collection_id: z.string().optional(),
  sort: z.enum(["updated", "title", "created", "visited"]).optional(),
  direction: z.enum(["asc", "desc"]).optional(),
  scope: z.literal("organization").optional(),
});

/** What is listed: a space, or what somebody has in an organisation. */
export interface ListScope {
  organizationId: string;
  spaceId?: string | undefined;
}

/** Where somebody's things lie, and what others gave them. */
interface Reach {
  userId: string;
  organizationId: string;
  drive: string;
  /** The Drive and the spaces. */
  places: string[];
  granted: Granted[];
}

/** A fixed piece of a query, with its values. */
interface Piece {
  text: string;
  values?: SQLInputValue[];
}

const COLUMNS = {
  updated: "updated_at",
  title: "title_key",
  created: "created_at",
  visited: "visits.visited_at",
} as const;

/** One page of what the person may read in a place. */
export function listItems(
  backend: Backend,
  userId: string,
  { organizationId, spaceId }: ListScope,
  query: z.infer<typeof itemQuery>,
): ItemPage {
  const reach = reachOf(backend, userId, organizationId);
  const isRecent = query.view === "recent";
  const { sort = isRecent ? "visited" : "updated" } = query;
  const { direction = sort === "title" ? "asc" : "desc" } = query;
  const where = [
    ...within(backend, reach, query.scope ? undefined : spaceId, query),
    { text: "state = ?", values: [query.is_archived ? "archived" : "active"] },
    ...ofTypes(query.item_type),
  ];
  if (isRecent) where.push({ text: "visits.visited_at IS NOT NULL" });
  // pinned things stand first, but not among those that were open last
  const order = `${isRecent ? "" : "is_pinned DESC, "}${COLUMNS[sort]} ${direction}, items.rowid ${direction}`;
  return readPage(backend, reach, { where, order, needsVisits: sort === "visited" || isRecent }, query);
}

/** One page of what the person manages in the trash, the newest first. */
export function listTrash(
  backend: Backend,
  userId: string,
  { organizationId, spaceId }: ListScope,
  query: z.infer<typeof trashQuery>,
): ItemPage {
  const reach = reachOf(backend, userId, organizationId);
  const where = [trashedBy(backend, reach, spaceId), ...ofTypes(query.item_type)];
  return readPage(backend, reach, { where, order: "trashed_at DESC, items.rowid DESC" }, query);
}

/**
 * What somebody empties the trash of: what is theirs, wherever it lay, or all that they manage in one space. Nobody means
 * what colleagues have put away elsewhere.
 */
export function listTrashed(
  backend: Backend,
  userId: string,
  { organizationId, spaceId }: ListScope,
): ItemRow[] {
  const { text, values = [] } = trashedBy(backend, reachOf(backend, userId, organizationId), spaceId);
  const items = backend.db.query<ItemRow>({ text: `SELECT * FROM context_items WHERE ${text}`, values });
  return items.filter((item) => spaceId || item.owner_id === userId);
}

function trashedBy(backend: Backend, { userId, drive, places }: Reach, spaceId?: string): Piece {
  const roles = Map.groupBy(spaceId ? [spaceId] : places, (place) =>
    place === drive ? "manager" : roleInSpace(backend, userId, place),
  );
  const all = oneOf("place", roles.get("manager") ?? []);
  const among = oneOf("place", roles.get("editor") ?? []);
  const own = { text: `${among.text} AND owner_id = ?`, values: [...among.values!, userId] };
  const managed = anyOf(all, own);
  return { ...managed, text: `state = 'trashed' AND ${managed.text}` };
}

export function reachOf(backend: Backend, userId: string, organizationId: string): Reach {
  const { spaces, granted } = placesOf(backend, userId, organizationId);
  const drive = placeKey({ organization_id: organizationId, space_id: null, owner_id: userId });
  return { userId, organizationId, drive, places: [drive, ...spaces], granted };
}

/**
 * A condition for queries whose order isn't known before: everything that was typed or sent stands among the values.
 */
const oneOf = (column: "place" | "item_type", values: readonly string[]): Piece => ({
  text: `${column} IN (SELECT value FROM json_each(?))`,
  values: [JSON.stringify(values)],
});

const ofTypes = (types: readonly string[] | undefined): Piece[] => (types ? [oneOf("item_type", types)] : []);

function within(
  backend: Backend,
  reach: Reach,
  spaceId: string | undefined,
  { view, collection_id: folder }: z.infer<typeof itemQuery>,
): Piece[] {
  if (view === "shared") return sharedWith(reach, folder);
  if (folder && folder !== "root") return inFolder(backend, reach, folder);
  if (!spaceId && view !== "own" && !folder)
    return [
      { text: "organization_id = ?", values: [reach.organizationId] },
      anyOf(oneOf("place", reach.places), bothOf(isShared(reach), isKept(reach))),
    ];
  const place: Piece = { text: "place = ?", values: [spaceId ?? reach.drive] };
  if (!folder) return [place];
  const atTop: Piece = { text: "place = ? AND collection_id IS NULL", values: place.values! };
  return spaceId ? [atTop] : [withPlaced(backend, reach, null, atTop)];
}

/** A workspace stands among the folders of the Drive, and is one here. */
function inFolder(backend: Backend, reach: Reach, folderId: string): Piece[] {
  const folder = findFolder(backend.db, folderId);
  const place = folder && placeKey(folder);
  if (!place || !reach.places.includes(place)) throw failure("NOT_FOUND");
  const { collection_id } = folder;
  const there: Piece = { text: "place = ? AND collection_id IS ?", values: [place, collection_id] };
  return [collection_id ? withPlaced(backend, reach, collection_id, there) : there];
}

/** A list with what others shared and the person put there: it stands among their own. */
function withPlaced({ db }: Backend, reach: Reach, collectionId: string | null, own: Piece): Piece {
  const placed = db.all<{
    item_id: string;
  }>`SELECT item_id FROM shared_placements WHERE user_id = ${reach.userId}
    AND collection_id IS ${collectionId} AND is_dismissed = 0`;
  // most folders hold nothing of the kind, and are read by the index alone
  if (placed.length === 0) return own;
  const ids = JSON.stringify(placed.map(({ item_id }) => item_id));
  const shared = isShared(reach);
  return anyOf(own, {
    text: `items.id IN (SELECT value FROM json_each(?)) AND ${shared.text}`,
    values: [ids, ...shared.values!],
  });
}

function sharedWith(reach: Reach, folder: string | undefined): Piece[] {
  const own = oneOf("place", reach.places);
  const placement = "SELECT 1 FROM shared_placements WHERE user_id = ? AND item_id = items.id";
  const pieces: Piece[] = [isShared(reach), { text: `NOT ${own.text}`, values: own.values! }, isKept(reach)];
  if (folder === "root")
    pieces.push({ text: `NOT EXISTS (${placement} AND collection_id IS NOT NULL)`, values: [reach.userId] });
  else if (folder)
    pieces.push({ text: `EXISTS (${placement} AND collection_id = ?)`, values: [reach.userId, folder] });
  return pieces;
}

const isShared = ({ granted }: Reach): Piece => ({
  text: `items.rowid IN (SELECT one.rowid FROM json_each(?) AS share JOIN context_items AS one
    ON one.item_type = share.value ->> 'type' AND one.resource_id = share.value ->> 'id')`,
  values: [JSON.stringify(granted)],
});

/** Leaves out shared things that somebody has removed from their Drive: the search alone finds those. */
const isKept = ({ userId }: Reach): Piece => ({
  text: `NOT EXISTS (SELECT 1 FROM shared_placements
    WHERE user_id = ? AND item_id = items.id AND is_dismissed = 1)`,
  values: [userId],
});

const bothOf = (one: Piece, other: Piece): Piece => ({
  text: `${one.text} AND ${other.text}`,
  values: [...(one.values ?? []), ...(other.values ?? [])],
});

const anyOf = (...pieces: Piece[]): Piece => ({
  text: `(${pieces.map(({ text }) => `(${text})`).join(" OR ")})`,
  values: pieces.flatMap(({ values = [] }) => values),
});

/** The index finds the page, wherever it lies; only then its rows are read. */
function readPage(
  { db }: Backend,
  reach: Reach,
  { where, order, needsVisits = false }: { where: Piece[]; order: string; needsVisits?: boolean },
  { page, page_size }: { page: number; page_size: number },
): ItemPage {
  const visits: Piece[] = needsVisits
    ? [
        {
          text: "LEFT JOIN item_visits AS visits ON visits.item_id = items.id AND visits.user_id = ?",
          values: [reach.userId],
        },
      ]
    : [];
  const from = `FROM context_items AS items ${visits.map(({ text }) => text).join(" ")}
    WHERE ${where.map(({ text }) => text).join(" AND ")}`;
  const values = [...visits, ...where].flatMap((piece: Piece) => piece.values ?? []);
  const [count] = db.query<{ total: number }>({ text: `SELECT count(*) AS total ${from}`, values });
  const found = db.query<{ rowid: number }>({
    text: `SELECT items.rowid ${from} ORDER BY ${order} LIMIT ? OFFSET ?`,
    values: [...values, page_size, (page - 1) * page_size],
  });
  const rowids = found.map(({ rowid }) => rowid);
  return { items: toRecords(db, reach, readRows(db, reach.userId, rowids)), total: count!.total, page_size };
}

/** Entries of a list in the order of these numbers. */
export function readRows(db: Backend["db"], userId: string, rowids: readonly number[]): VisitedRow[] {
  return db.all<VisitedRow>`SELECT items.*, visited_at, placements.collection_id AS placed_in
    FROM json_each(${JSON.stringify(rowids)}) AS wanted
    JOIN context_items AS items ON items.rowid = wanted.value
    LEFT JOIN item_visits AS visits ON visits.item_id = items.id AND visits.user_id = ${userId}
    LEFT JOIN shared_placements AS placements ON placements.item_id = items.id
      AND placements.user_id = ${userId}
    ORDER BY wanted.key`;
}
