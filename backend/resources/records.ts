/*
 * Turns rows of the lists into the entries that one reader gets to see, with their role, the names
 * of people and the place where each thing stands for them. Grants and names are gathered once for
 * the whole list before the rows are mapped, and each row then looks them up. What the reader has
 * no role of their own on counts as shared, and its entry leaves out the owner's space and parent
 * page.
 */
import type { ContextItem, ResourcePerson, ResourceRole } from "#protocol/api/resource.ts";
import { type Granted, isAtLeast, roleAt } from "../access/roles.ts";
import type { Database } from "../core/database.ts";
import { profilesIn } from "../organizations/profiles.ts";
import { mayTake } from "./arrange.ts";
import type { ItemRow } from "./schema.ts";

/** Who reads the records, and what was shared with them. */
export interface Reader {
  userId: string;
  granted: readonly Granted[];
}

export interface VisitedRow extends ItemRow {
  visited_at: string | null;
  /** The reader's own folder in which a shared thing stands. */
  placed_in: string | null;
}

/** Entries as somebody sees them who may read them all. */
export function toRecords(
  db: Database,
  { userId, granted }: Reader,
  rows: readonly VisitedRow[],
): ContextItem[] {
  const shares = new Map(granted.map((share) => [`${share.type}:${share.id}`, share]));
  const sharers = granted.map(({ by }) => by);
  const people = peopleIn(db, rows, rows.flatMap((row) => [row.owner_id, row.created_by]).concat(sharers));

  return rows.map((row) => {
    const own = roleAt({ db }, userId, row);
    const given = shares.get(`${row.item_type}:${row.resource_id}`);
    // A grant makes a share only where the reader has no role of their own. Somebody who is a
    // viewer by their own role and an editor by a grant is shown as editor, but the entry keeps
    // its real folder and names no sharer.
    const share = own ? undefined : given;
    const role: ResourceRole =
      own && (!given || isAtLeast(own, given.role)) ? own : (given?.role ?? "viewer");
    return {
      id: row.id,
      item_type: row.item_type,
      resource_id: row.resource_id,
      title: row.title,
      preview: row.preview,
      organization_id: row.organization_id,
      // others' folders and pages stay their own matter
      space_id: share ? null : row.space_id,
      collection_id: share ? (row.placed_in ?? null) : row.collection_id,
      parent_id: share ? null : row.parent_id,
      metadata: JSON.parse(row.metadata),
      status: row.status,
      is_archived: row.state === "archived",
      is_pinned: Boolean(row.is_pinned),
      pinned_at: row.pinned_at,
      order: row.position,
      created_at: row.created_at,
      updated_at: row.updated_at,
      last_visited_at: row.visited_at ?? null,
      ...(row.trashed_at && { trashed_at: row.trashed_at }),
      can_move: share !== undefined || mayTake({ db }, userId, row),
      created_by: people.get(row.created_by) ?? null,
      owner: people.get(row.owner_id) ?? null,
      owner_id: row.owner_id,
      current_user_role: role,
      ...(share && { shared_by: people.get(share.by) ?? { id: share.by, display_name: "", avatar: "" } }),
    };
  });
}

/** The names of people in a list, all rows of which lie in one organisation. */
function peopleIn(db: Database, [first]: readonly ItemRow[], ids: string[]): Map<string, ResourcePerson> {
  // The first row gives the organisation for all of them, so an empty list has to leave before
  // that is read.
  if (!first) return new Map();
  const profiles = profilesIn(db, first.organization_id, [...new Set(ids)]);
  return new Map(profiles.map(({ id, nickname, avatar }) => [id, { id, display_name: nickname, avatar }]));
}
