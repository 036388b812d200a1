import type { ResourceType } from "#protocol/api/resource.ts";
import type { MigrationStep } from "../core/database.ts";
import type { ResourceState } from "../core/resourceDesk.ts";

const ITEMS_BY_SESSION = `CREATE INDEX items_by_session ON context_items (session_id) WHERE session_id IS NOT NULL;`;
const APPS_OFF = `CREATE TABLE apps_off (
  organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
  app_id TEXT NOT NULL,
  PRIMARY KEY (organization_id, app_id)
) STRICT, WITHOUT ROWID;`;

export const RESOURCE_MIGRATIONS: readonly MigrationStep[] = [
  `CREATE TABLE collections (
    id TEXT PRIMARY KEY,
    organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
    space_id TEXT,
    owner_id TEXT NOT NULL,
    place TEXT NOT NULL,
    parent_id TEXT REFERENCES collections (id) ON DELETE CASCADE,
    name TEXT NOT NULL,
    icon TEXT NOT NULL,
    is_pinned INTEGER NOT NULL DEFAULT 0,
    created_at TEXT NOT NULL,
    trashed_at TEXT,
    trashed_with TEXT
  ) STRICT;
  CREATE INDEX collections_by_place ON collections (place);
  CREATE INDEX collections_by_parent ON collections (parent_id);
  CREATE INDEX collections_by_organization ON collections (organization_id);

  CREATE TABLE context_items (
    id TEXT PRIMARY KEY,
    item_type TEXT NOT NULL,
    resource_id TEXT NOT NULL,
    organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
    space_id TEXT,
    owner_id TEXT NOT NULL,
    created_by TEXT NOT NULL,
    place TEXT NOT NULL,
    state TEXT NOT NULL,
    title TEXT NOT NULL,
    title_key TEXT NOT NULL,
    preview TEXT NOT NULL,
    metadata TEXT NOT NULL,
    status TEXT NOT NULL,
    collection_id TEXT REFERENCES collections (id) ON DELETE SET NULL,
    parent_id TEXT REFERENCES context_items (id) ON DELETE SET NULL,
    position INTEGER NOT NULL,
    is_pinned INTEGER NOT NULL DEFAULT 0,
    pinned_at TEXT,
    run_id TEXT,
    session_id TEXT,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    trashed_at TEXT,
    trashed_with TEXT,
    UNIQUE (item_type, resource_id)
  ) STRICT;
  CREATE INDEX items_by_time ON context_items (place, state, collection_id, is_pinned, updated_at);
  CREATE INDEX items_by_title ON context_items (place, state, collection_id, is_pinned DESC, title_key);
  CREATE INDEX items_by_parent ON context_items (organization_id, parent_id, position);
  CREATE INDEX subitems ON context_items (parent_id) WHERE parent_id IS NOT NULL;
  CREATE INDEX items_in_collections ON context_items (collection_id) WHERE collection_id IS NOT NULL;
  CREATE INDEX trashed_items ON context_items (trashed_at) WHERE trashed_at IS NOT NULL;
  CREATE INDEX items_by_run ON context_items (run_id) WHERE run_id IS NOT NULL;

  CREATE TABLE item_visits (
    user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
    item_id TEXT NOT NULL REFERENCES context_items (id) ON DELETE CASCADE,
    visited_at TEXT NOT NULL,
    PRIMARY KEY (user_id, item_id)
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX item_visits_by_time ON item_visits (user_id, visited_at);
  CREATE INDEX item_visits_by_item ON item_visits (item_id);
  CREATE TABLE shared_placements (
    user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
    item_id TEXT NOT NULL REFERENCES context_items (id) ON DELETE CASCADE,
    collection_id TEXT REFERENCES collections (id) ON DELETE SET NULL,
    is_dismissed INTEGER NOT NULL DEFAULT 0,
    PRIMARY KEY (user_id, item_id)
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX shared_placements_by_item ON shared_placements (item_id);
  CREATE INDEX shared_placements_by_collection ON shared_placements (collection_id);

  CREATE TABLE listed_files (
    id TEXT PRIMARY KEY,
    organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
    space_id TEXT,
    owner_id TEXT NOT NULL,
    title TEXT NOT NULL,
    content_type TEXT NOT NULL,
    size INTEGER NOT NULL,
    status TEXT NOT NULL DEFAULT 'active',
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    trashed_at TEXT
  ) STRICT;
  CREATE INDEX listed_files_by_organization ON listed_files (organization_id);`,
  `CREATE TABLE disabled_apps (
    space_id TEXT NOT NULL,
    app_id TEXT NOT NULL,
    PRIMARY KEY (space_id, app_id)
  ) STRICT, WITHOUT ROWID;`,
  ITEMS_BY_SESSION,
  // in some data the second of these two came first
  (isThere) => (isThere("apps_off") ? ITEMS_BY_SESSION : APPS_OFF),
  `ALTER TABLE context_items ADD COLUMN came_from TEXT;`,
  // projects that were deleted for good have left pages below those of other people, where nobody found them
  `UPDATE context_items SET parent_id = NULL
    WHERE place <> (SELECT place FROM context_items AS above WHERE above.id = context_items.parent_id);`,
];

/** One folder of a list. */
export interface CollectionRow {
  id: string;
  organization_id: string;
  space_id: string | null;
  owner_id: string;
  place: string;
  parent_id: string | null;
  name: string;
  icon: string;
  is_pinned: number;
  trashed_at: string | null;
  /** The folder whose trashing took this one along. */
  trashed_with: string | null;
}

/** A resource as the lists know it: the area that owns it has the last word, see `changed`. */
export interface ItemRow {
  id: string;
  item_type: ResourceType;
  resource_id: string;
  organization_id: string;
  space_id: string | null;
  owner_id: string;
  created_by: string;
  /** `placeKey` of where it lies. */
  place: string;
  state: ResourceState;
  title: string;
  /** `sortKey` of the title. */
  title_key: string;
  preview: string;
  metadata: string;
  status: string;
  /** The folder in which the thing lies. */
  collection_id: string | null;
  /** The page below which the item stands in the tree. */
  parent_id: string | null;
  position: number;
  /**
   * Where the thing lay until it was put below a page of another space, to which it returns from there: `space_id` and
   * `collection_id`, as JSON.
   */
  came_from: string | null;
  is_pinned: number;
  pinned_at: string | null;
  /** The agent's run that made the item, and its conversation. */
  run_id: string | null;
  session_id: string | null;
  created_at: string;
  updated_at: string;
  trashed_at: string | null;
  /** The folder or page whose trashing took the item along. */
  trashed_with: string | null;
}

/** Names a space, or one person's Drive in an organisation, by one text. */
export const placeKey = ({
  organization_id,
  space_id,
  owner_id,
}: Pick<ItemRow, "organization_id" | "space_id" | "owner_id">) =>
  space_id ?? `${organization_id}/${owner_id}`;
