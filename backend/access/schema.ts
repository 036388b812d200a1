/*
 * Defines how grants, links and requests for access are stored, and the shapes in which their rows
 * are read. The three tables point to a resource by its type and id together, while users and
 * organizations are real foreign keys. A link's row stays within the backend, and the conversion
 * at the end makes of it what clients get.
 */
import type { ResourceType, SharedRole, ShareLink, ShareType } from "#protocol/api/resource.ts";

/**
 * The keys allow one grant and one request per person and resource, and one link per resource.
 * Deleting an organization takes its rows along, but resource_id references no table, so deleting
 * a resource removes nothing here by itself.
 */
export const ACCESS_MIGRATIONS = [
  `CREATE TABLE resource_grants (
    resource_type TEXT NOT NULL,
    resource_id TEXT NOT NULL,
    user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
    organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
    role TEXT NOT NULL CHECK (role IN ('viewer', 'editor')),
    granted_by TEXT NOT NULL,
    created_at TEXT NOT NULL,
    PRIMARY KEY (resource_type, resource_id, user_id)
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX resource_grants_by_user ON resource_grants (user_id, organization_id);
  CREATE INDEX resource_grants_by_organization ON resource_grants (organization_id);
  CREATE TABLE links (
    id TEXT PRIMARY KEY,
    resource_type TEXT NOT NULL,
    resource_id TEXT NOT NULL,
    organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
    share_type TEXT NOT NULL,
    permission TEXT NOT NULL,
    allow_download INTEGER NOT NULL,
    allow_copy INTEGER NOT NULL,
    password_hash TEXT,
    expires_at TEXT,
    created_by TEXT NOT NULL,
    created_at TEXT NOT NULL,
    UNIQUE (resource_type, resource_id)
  ) STRICT;
  CREATE INDEX links_by_organization ON links (organization_id, share_type);
  CREATE TABLE access_requests (
    id TEXT PRIMARY KEY,
    resource_type TEXT NOT NULL,
    resource_id TEXT NOT NULL,
    organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
    user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
    role TEXT NOT NULL,
    created_at TEXT NOT NULL,
    UNIQUE (resource_type, resource_id, user_id)
  ) STRICT;
  CREATE INDEX access_requests_by_user ON access_requests (user_id);
  CREATE INDEX access_requests_by_organization ON access_requests (organization_id);`,
];

export interface GrantRow {
  resource_type: ResourceType;
  resource_id: string;
  user_id: string;
  organization_id: string;
  role: SharedRole;
  granted_by: string;
  created_at: string;
}

export interface LinkRow {
  /** The link's address: random, so that nobody finds it. */
  id: string;
  resource_type: ResourceType;
  resource_id: string;
  organization_id: string;
  share_type: ShareType;
  permission: "view" | "edit";
  /**
   * SQLite has no boolean type, so this is an integer; toShareLink turns 0 into false.
   */
  allow_download: number;
  allow_copy: number;
  /**
   * Null where the link needs no password. The tickets of shared pages are signed over this value,
   * so a new hash ends those given out before.
   */
  password_hash: string | null;
  expires_at: string | null;
  created_by: string;
  created_at: string;
}

export interface AccessRequestRow {
  id: string;
  resource_type: ResourceType;
  resource_id: string;
  organization_id: string;
  user_id: string;
  role: SharedRole;
}

/**
 * Leaves out the hash and tells only whether there is one.
 */
export function toShareLink(link: LinkRow): ShareLink {
  return {
    share_id: link.id,
    share_type: link.share_type,
    permission: link.permission,
    allow_download: Boolean(link.allow_download),
    allow_copy: Boolean(link.allow_copy),
    has_password: link.password_hash !== null,
    expires_at: link.expires_at,
    created_at: link.created_at,
  };
}
