import type { FieldChoice } from "../tables/model.ts";
import type { FailureReason } from "./envelope.ts";
import { get, patch, post, remove } from "./path.ts";

/**
 * Documents, tables, slide decks and files, as far as they are alike: where they lie, who may do what, how they are
 * listed, shared and trashed. What is in them belongs to the areas of their kinds.
 */
export const RESOURCE_TYPES = ["kivdoc", "kivdata", "kivslide", "file"] as const;
export type ResourceType = (typeof RESOURCE_TYPES)[number];

/** Sharing, shared lists and cards in conversations call the kinds by these names; both count everywhere. */
export const RESOURCE_ALIASES: Readonly<Record<string, ResourceType>> = {
  doc: "kivdoc",
  document: "kivdoc",
  table: "kivdata",
  slide: "kivslide",
  ppt: "kivslide",
  kivfiles: "file",
};

/** The address by which links in messages and answers lead to a resource. */
export const resourceAddress = (type: string, id: string): string =>
  `norvane://resource/${type}/${encodeURIComponent(id)}`;

/** Viewers read and comment, editors also change content, name and folder, managers also share, trash and delete. */
export type ResourceRole = "viewer" | "editor" | "manager";
/** What can be given to somebody. */
export type SharedRole = Exclude<ResourceRole, "manager">;

// ---- Lists

/** What people do with an entry of their lists, by its id or by the resource's own. */
export const CONTEXT_ITEM = {
  DETAIL: (itemId: string) => patch<ContextItem, UpdateItemRequest>`/context/items/${itemId}`,
  /** Moves up to 500 things at a time, each by itself: what fails stands in the answer. */
  MOVE: post<
    BatchAnswer,
    { item_ids: readonly string[]; collection_id: string | null; organization_id?: string }
  >`/context/items/move`,
  /** `below`: so many pages went along, as they stood below one of these. */
  TRASH: post<BatchAnswer & { below: number }, { item_ids: readonly string[] }>`/context/items/trash`,
  VISIT: (itemId: string) => post<{ last_visited_at: string }>`/context/items/${itemId}/visit`,
  ARCHIVE: (itemId: string) => post<ContextItem>`/context/items/${itemId}/archive`,
  /** Restores an entry from the archive or the trash. */
  RESTORE: (itemId: string) => post<ContextItem>`/context/items/${itemId}/restore`,
  RESTORE_ALL: post<BatchAnswer, { item_ids: readonly string[] }>`/context/items/restore`,
} as const;

/** Folders, of a space or of one person's Drive. */
export const COLLECTION = {
  LIST: get<{ collections: ResourceCollection[] }, CollectionPlace>`/context/collections`,
  CREATE: post<ResourceCollection, CreateCollectionRequest>`/context/collections`,
  UPDATE: (collectionId: string) =>
    patch<ResourceCollection, UpdateCollectionRequest>`/context/collections/${collectionId}`,
  /** Deletes a folder. What lies in it goes to the trash. */
  DELETE: (collectionId: string) => remove<{ trashed: number }>`/context/collections/${collectionId}`,
  /** Takes a folder out of the trash, with all that went there along with it. */
  RESTORE: (collectionId: string) => post<ResourceCollection>`/context/collections/${collectionId}/restore`,
} as const;

/** A resource as lists show it. `id` is the entry's own, `resource_id` that of the document, table, deck or file. */
export interface ContextItem {
  id: string;
  item_type: ResourceType;
  resource_id: string;
  title: string;
  /** The first words; for a table its field names, separated by "|". */
  preview: string;
  organization_id: string;
  /** The thing's space; null in somebody's Drive. */
  space_id: string | null;
  collection_id: string | null;
  /** The page below which this one stands in the tree. */
  parent_id: string | null;
  metadata: Record<string, unknown>;
  status: string;
  is_archived: boolean;
  is_pinned: boolean;
  pinned_at: string | null;
  /** The page's place among its siblings in the tree. */
  order: number;
  created_at: string;
  updated_at: string;
  last_visited_at: string | null;
  /** When the thing was trashed; only in the trash. */
  trashed_at?: string;
  /** Whether whoever asks may take it out of its space. */
  can_move: boolean;
  created_by: ResourcePerson | null;
  owner: ResourcePerson | null;
  owner_id: string;
  /** The role of whoever asks. */
  current_user_role: ResourceRole;
  /** The person who shared the thing with whoever asks. */
  shared_by?: ResourcePerson;
}

export interface ResourcePerson {
  id: string;
  display_name: string;
  avatar: string;
}

export interface ItemQuery {
  /** The number of the page, from 1. */
  page?: number;
  /** How many things to answer: 100 unless given, 200 at most. */
  page_size?: number;
  item_type?: string;
  is_archived?: boolean;
  /** "own" (what lies here), "recent" (what the person had open last), "shared" (with them, by others). */
  view?: "own" | "recent" | "shared";
  /** "root" for what lies in no folder; without it everything counts. */
  collection_id?: string;
  sort?: "updated" | "title" | "created" | "visited";
  direction?: "asc" | "desc";
  /** What to list in a space: "organization" lists all of its organisation that the person may read. */
  scope?: "organization";
}

export interface ItemPage {
  items: ContextItem[];
  total: number;
  page_size: number;
}

/** Changes of a thing in a folder. Null puts it at the top; what is missing stays as it is. */
export interface UpdateItemRequest {
  title?: string;
  is_pinned?: boolean;
  parent_id?: string | null;
  collection_id?: string | null;
}

export interface BatchAnswer {
  changed: number;
  failed: ({ id: string; message: string } & FailureReason)[];
}

export type CollectionPlace =
  | { organization_id: string; space_id?: undefined }
  | { space_id: string; organization_id?: undefined };

export interface ResourceCollection {
  id: string;
  name: string;
  icon: string;
  is_pinned: boolean;
  /**
   * The space around the thing; null in somebody's Drive. A workspace that holds something stands there, too, as a
   * folder by its own id.
   */
  space_id: string | null;
  parent_id: string | null;
  /** How many things lie directly in the folder. */
  item_count: number;
  children: ResourceCollection[];
}

export type CreateCollectionRequest = CollectionPlace & {
  name: string;
  icon?: string;
  parent_id?: string | null;
};

export interface UpdateCollectionRequest {
  name?: string;
  icon?: string;
  is_pinned?: boolean;
  parent_id?: string | null;
  /**
   * The organisation to which the folder goes. With `parent_id` null: to the top of the person's Drive there, wherever
   * it was.
   */
  organization_id?: string;
}

export interface KnowledgeTreeNode {
  /** The entry's id. */
  id: string;
  node_type: ResourceType;
  context_item_id: string;
  resource_id: string;
  title: string;
  icon: string;
  collection_id: string | null;
  /** The page's space; null in somebody's Drive. */
  space_id: string | null;
  /** The space where the page lies once its owner has moved it to the top. */
  top_space_id: string | null;
  is_pinned: boolean;
  order: number;
  updated_at: string;
  /** The pages below it; missing below the depth that was asked for. */
  children?: KnowledgeTreeNode[];
  child_count: number;
}

export interface KnowledgeTreeQuery {
  /** The types of things to show, separated by commas. */
  item_types?: string;
  depth?: number;
  owned_only?: boolean;
  /** The number of the first root; 500 come at a time. */
  offset?: number;
}

export interface KnowledgeTree {
  roots: KnowledgeTreeNode[];
  /** The number of all roots. */
  total: number;
}

export type KnowledgeChildrenQuery = Pick<KnowledgeTreeQuery, "item_types" | "owned_only"> & {
  node_type?: string;
};

export interface ReorderSiblingsRequest {
  /** All pages beside each other, in their new order. */
  item_ids: readonly string[];
  parent_id: string | null;
}

// ---- Files

/** Lists a file that was uploaded to the storage before. */
export interface UploadFileRequest {
  file_record_id: string;
  title?: string;
  collection_id?: string | null;
}

export interface FileLinkQuery {
  /** How large a file may be to get an address. */
  preview_max_bytes?: number;
}

export interface FileLink {
  /** Where the file can be read; missing for a file that is too large to be shown. */
  url?: string;
  file_name: string;
  mime_type: string;
  file_size: number;
  preview_eligible: boolean;
  /** Whether a page may show the file; false for what could act as a page of its own, such as HTML. */
  mime_preview_safe: boolean;
}

// ---- Trash

export type TrashQuery = Pick<ItemQuery, "item_type" | "page" | "page_size">;

/**
 * The trash of each kind of resource, below the path of its app. That of files lies below their organisation
 * (`ORGANIZATION.FILE_TRASH` …).
 */
export const RESOURCE_TRASH = {
  kivdoc: {
    TRASH: (id: string) => post`/kivdoc/documents/${id}/trash`,
    RESTORE: (id: string) => post`/kivdoc/documents/${id}/restore-from-trash`,
    PERMANENT: (id: string) => remove`/kivdoc/documents/${id}/permanent`,
  },
  kivdata: {
    TRASH: (id: string) => post`/kivdata/tables/${id}/trash`,
    RESTORE: (id: string) => post`/kivdata/tables/${id}/restore-from-trash`,
    PERMANENT: (id: string) => remove`/kivdata/tables/${id}/permanent`,
  },
  kivslide: {
    TRASH: (id: string) => post`/kivslide/projects/${id}/trash/`,
    RESTORE: (id: string) => post`/kivslide/projects/${id}/restore-from-trash`,
    PERMANENT: (id: string) => remove`/kivslide/projects/${id}/permanent`,
  },
} as const;

// ---- Shared with me

type SharedQuery = { organization_id?: string };

export const SHARED_WITH_ME = {
  DOCUMENTS: get<
    { documents: (SharedRecord & { document_id: string })[] },
    SharedQuery
  >`/kivdoc/shared-with-me`,
  TABLES: get<{ tables: (SharedRecord & { table_id: string })[] }, SharedQuery>`/kivdata/shared-with-me`,
  SLIDES: get<{ slides: (SharedRecord & { slide_id: string })[] }, SharedQuery>`/kivslide/shared-with-me`,
  FILES: get<
    { files: (SharedRecord & { file_record_id: string })[] },
    SharedQuery
  >`/context/files/shared-with-me`,
} as const;

export interface SharedRecord {
  organization_id: string;
  title: string;
  icon: string;
  space_id: string | null;
  permission: SharedRole;
  updated_at: string;
  shared_by: ResourcePerson | null;
  /** Where it lies is not told: others' folders stay their own matter. */
  location: { kind: "restricted" };
}

/** Where somebody put a thing that others shared with them, among their own; or that they don't want to see it. */
export const SHARED_PLACEMENT = {
  LIST: (organizationId: string) =>
    get<{
      placements: SharedPlacement[];
    }>`/context/organizations/${organizationId}/shared-resource-placements`,
  SET: (organizationId: string) =>
    post<
      SharedPlacement,
      { resource_type: string; resource_id: string; collection_id: string | null }
    >`/context/organizations/${organizationId}/shared-resource-placement`,
  DISMISS: (organizationId: string) =>
    post<
      null,
      { resource_type: string; resource_id: string }
    >`/context/organizations/${organizationId}/shared-resource-placement/dismiss`,
} as const;

export interface SharedPlacement {
  resource_type: "doc" | "table" | "slide" | "file";
  resource_id: string;
  collection_id: string | null;
  dismissed: boolean;
}

// ---- People and links

export const RESOURCE_SHARING = {
  COLLABORATORS: (type: string, id: string) =>
    get<CollaboratorList>`/context/resources/${type}/${id}/collaborators`,
  INVITE: (type: string, id: string) =>
    post<InviteAnswer, InviteRequest>`/context/resources/${type}/${id}/collaborators`,
  UPDATE_COLLABORATOR: (type: string, id: string, userId: string) =>
    patch<Collaborator, { permission: SharedRole }>`/context/resources/${type}/${id}/collaborators/${userId}`,
  REMOVE_COLLABORATOR: (type: string, id: string, userId: string) =>
    remove`/context/resources/${type}/${id}/collaborators/${userId}`,
  LINK: (type: string, id: string) =>
    get<{ share: ShareLink | null; enabled: boolean }>`/context/resources/${type}/${id}/share`,
  /** Makes the link to a thing or changes it; its address stays. */
  SET_LINK: (type: string, id: string) =>
    post<{ share: ShareLink }, ShareLinkSettings>`/context/resources/${type}/${id}/share`,
  REMOVE_LINK: (type: string, id: string) => remove`/context/resources/${type}/${id}/share`,
  /** Gives the link another address: the old one is dead. */
  REFRESH_LINK: (type: string, id: string) =>
    post<{ share: ShareLink }>`/context/resources/${type}/${id}/share/refresh`,
} as const;

/** Who can read a resource: agents ask before they write there. */
export const RESOURCE_READERS = (type: string, id: string) =>
  get<ResourceReaders>`/context/resources/${type}/${id}/readers`;

export interface ResourceReaders {
  /** Whether others than whoever asks may read it: people, a project, or anybody with a link. */
  others: boolean;
  /** The conversation whose agent made the thing. */
  made_in: string | null;
}

export interface Collaborator {
  user_id: string;
  nickname: string;
  avatar: string;
  permission: SharedRole | "owner";
}

export interface CollaboratorList {
  owner: Collaborator | null;
  collaborators: Collaborator[];
  /** The project whose members see the resource, too, as their roles there allow. */
  project: { id: string; name: string } | null;
  current_user_role: ResourceRole;
}

export interface InviteRequest {
  user_ids: readonly string[];
  permission: SharedRole;
}

export interface InviteAnswer {
  notified: number;
  skipped: { user_id: string; reason: "already_has_access" | "not_a_member" | "is_owner" }[];
}

/** Whoever has a public one reads; tables call it "data". One for the organisation counts for all its members. */
export type ShareType = "public" | "data" | "organization";

export interface ShareLinkSettings {
  share_type: ShareType;
  permission?: "view" | "edit";
  /** In how many hours the link ends; null for one that doesn't. */
  expire_hours?: number | null;
  allow_download?: boolean;
  allow_copy?: boolean;
  /** The link's password. Missing, the old one stays; an empty one ends it. */
  password?: string;
  acknowledge_public_exposure?: boolean;
  organization_id?: string;
}

export interface ShareLink {
  /** What follows `getShareBaseUrl` in the link's address. */
  share_id: string;
  share_type: ShareType;
  permission: "view" | "edit";
  allow_download: boolean;
  allow_copy: boolean;
  has_password: boolean;
  expires_at: string | null;
  created_at: string;
}

/** The kinds that have public pages, by the part of the address that `getShareBaseUrl` names. */
export const SHARED_PAGES: Readonly<Record<string, ResourceType>> = { docs: "kivdoc", tables: "kivdata" };

export const ACCESS_REQUEST = {
  /** Asks whoever manages a thing to open it; a second request replaces the first. */
  CREATE: post<
    { id: string; role: SharedRole },
    { resource_type: string; resource_id: string; role: SharedRole }
  >`/resource-access-requests`,
  /** Gives the role that was asked for, unless another one is named. */
  APPROVE: (requestId: string) =>
    post<
      { role: SharedRole; user_id: string },
      { role?: SharedRole }
    >`/resource-access-requests/${requestId}/approve`,
} as const;

/**
 * What hover cards and conversations show of a resource. The envelope's code is "403" or "404" where there is nothing
 * to show.
 */
export const RESOURCE_CARD = get<
  ResourceCard,
  { card_type: string; resource_id: string }
>`/im/resource-card-preview`;

export interface ResourceCard {
  name: string;
  description: string;
  preview_table?: {
    columns: PreviewColumn[];
    rows: Record<string, unknown>[];
    total_rows?: number;
  };
  current_user_role?: ResourceRole;
}

export interface PreviewColumn {
  key: string;
  label: string;
  /** The choices in the rows shown, with their colours. */
  choices?: FieldChoice[];
}

// ---- What windows hear, on `RESOURCE_TOPIC`

export interface ResourceEventPayload {
  type:
    | "resource_created"
    | "resource_updated"
    | "resource_archived"
    | "resource_trashed"
    | "resource_deleted"
    | "resource_restored"
    | "resource_access_granted"
    | "resource_access_changed"
    | "resource_access_revoked";
  resource_type: ResourceType;
  resource_id: string;
  organization_id: string;
  /** The space of the resource; empty in somebody's Drive. */
  space_id: string;
  context_item_id?: string;
  title?: string;
  preview?: string;
  metadata?: Record<string, unknown>;
  status?: string;
  updated_at?: string;
  is_pinned?: boolean;
  pinned_at?: string | null;
  collection_id?: string | null;
  /** The person who changed the resource. */
  user_id?: string;
  /** The agent's run that did it, and its conversation. */
  run?: { id: string; session_id: string };
}

export interface CollectionEventPayload {
  type:
    | "collection_created"
    | "collection_updated"
    | "collection_deleted"
    | "items_moved"
    | "items_reordered";
  organization_id: string;
  space_id: string;
  collection_id?: string | null;
}

/** The metadata of a notification of the type "resource_shared". */
export interface ResourceSharedMetadata {
  action:
    | "shared"
    | "permission_changed"
    | "removed"
    /** Several things that were moved away together. */
    | "removed_summary"
    /** What somebody lost who left; this and the next come without a resource. */
    | "auto_removed_summary"
    | "owner_reassigned_summary";
  resource_type?: ResourceType;
  resource_id?: string;
  resource_title?: string;
  /** The name of who shared the resource, as they are called there. */
  by_name?: string;
  permission_from?: SharedRole;
  permission_to?: SharedRole;
  count?: number;
}
