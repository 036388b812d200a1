import { ORGANIZATION } from "#protocol/api/organization.ts";
import type { ContextItem, ItemQuery, ResourceType } from "#protocol/api/resource.ts";
import type { UnifiedSearchResult } from "#protocol/api/search.ts";
import { WORKSPACE } from "#protocol/api/workspace.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { apiService } from "#src/services/api.ts";
import { type LibraryPlace, projectNameOf } from "../place.ts";

export interface Listing {
  place: Omit<LibraryPlace, "tabScopeKey">;
  view: "own" | "recent" | "shared";
  folderId: string | null;
  /** The type to list; nothing for all of them. */
  type: ResourceType | null;
  /** What the person looks for, everywhere in the place. */
  words: string;
  sort: NonNullable<ItemQuery["sort"]> | null;
  direction: "asc" | "desc" | null;
}

export const PAGE_SIZE = 100;

/** Loads one page of a list; the first one is 1. */
export function listContextItems(listing: Listing, page: number) {
  const { organizationId, spaceId } = listing.place;
  if (listing.words) return search(listing);
  const query = { ...queryOf(listing), page, page_size: PAGE_SIZE };
  return spaceId
    ? apiService.call(WORKSPACE.CONTEXT_ITEMS(spaceId), { query })
    : apiService.call(ORGANIZATION.CONTEXT_ITEMS(organizationId), { query });
}

/** Whoever asks for all documents at the top means all that they have, whatever folder or workspace these are in. */
function queryOf({ view, folderId, type, sort, direction }: Omit<Listing, "place" | "words">): ItemQuery {
  const folder = folderId ?? (type ? undefined : "root");
  return {
    ...(view !== "own" && { view }),
    ...(view === "own" && folder && { collection_id: folder }),
    ...(type && { item_type: type }),
    ...(sort && { sort }),
    ...(direction && { direction }),
  };
}

/** The first hits only: whoever doesn't find it among them types another word. */
async function search({ place: { organizationId, spaceId }, words, type }: Listing) {
  const query = { q: words, type: "resource", ...(type && { item_type: type }), page_size: PAGE_SIZE };
  const { results } = await (spaceId
    ? apiService.call(WORKSPACE.SEARCH(spaceId), { query })
    : apiService.call(ORGANIZATION.SEARCH(organizationId), { query }));
  const items = results.map((hit) => itemOfHit(hit, organizationId));
  return { items, total: items.length };
}

function itemOfHit(hit: UnifiedSearchResult, organization_id: string): ContextItem {
  const { id: resource_id, title, snippet, space_id, metadata } = hit;
  const time = hit.created_at ?? "";
  const owner = hit.creator_id && {
    id: hit.creator_id,
    display_name: hit.creator_name ?? "",
    avatar: hit.creator_avatar ?? "",
  };
  const isOwn = hit.creator_id === accounts().userId();
  return {
    id: metadata.context_item_id ?? resource_id,
    resource_id,
    item_type: metadata.item_type as ResourceType,
    title,
    preview: snippet,
    organization_id,
    space_id,
    collection_id: metadata.collection_id ?? null,
    parent_id: null,
    metadata,
    status: "",
    is_archived: false,
    is_pinned: metadata.is_pinned ?? false,
    pinned_at: null,
    order: 0,
    created_at: time,
    updated_at: time,
    last_visited_at: null,
    // in a project only its maker takes it from the others
    can_move: isOwn || projectNameOf(space_id) === undefined,
    created_by: null,
    owner: owner || null,
    owner_id: hit.creator_id ?? "",
    current_user_role: metadata.current_user_role ?? "viewer",
    // in a project all belongs to its members together
    ...(owner && !isOwn && !space_id && { shared_by: owner }),
  };
}
