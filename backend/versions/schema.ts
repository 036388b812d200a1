/** What people wrote and nobody can merge stood apart at first; now it is a version like others, with an author. */
export const VERSION_MIGRATIONS = [
  `CREATE TABLE recovery_drafts (
    id TEXT PRIMARY KEY,
    organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
    resource_type TEXT NOT NULL,
    resource_id TEXT NOT NULL,
    user_id TEXT NOT NULL,
    base_version INTEGER,
    content BLOB NOT NULL,
    created_at TEXT NOT NULL
  ) STRICT;
  CREATE INDEX recovery_drafts_by_organization ON recovery_drafts (organization_id);
  CREATE INDEX recovery_drafts_by_resource ON recovery_drafts (resource_type, resource_id, created_at);`,
  // the content stands last, so that lists don't read it
  `CREATE TABLE versions (
    id TEXT PRIMARY KEY,
    organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
    resource_type TEXT NOT NULL,
    resource_id TEXT NOT NULL,
    number INTEGER NOT NULL,
    name TEXT,
    is_pinned INTEGER NOT NULL DEFAULT 0,
    draft_by TEXT,
    is_part INTEGER NOT NULL DEFAULT 0,
    editor_type TEXT NOT NULL,
    editors TEXT NOT NULL,
    runs TEXT NOT NULL DEFAULT '[]',
    hash TEXT NOT NULL DEFAULT '',
    created_at TEXT NOT NULL,
    aging_since TEXT,
    content BLOB NOT NULL
  ) STRICT;
  CREATE UNIQUE INDEX versions_in_order ON versions (resource_type, resource_id, number);
  CREATE INDEX versions_by_organization ON versions (organization_id);
  CREATE INDEX versions_by_age ON versions (aging_since)
    WHERE aging_since IS NOT NULL AND name IS NULL AND NOT is_pinned;
  INSERT INTO versions (id, organization_id, resource_type, resource_id, number, draft_by, is_part, editor_type,
      editors, created_at, content)
    SELECT id, organization_id, resource_type, resource_id,
      row_number() OVER (PARTITION BY resource_type, resource_id ORDER BY created_at), user_id,
      base_version IS NULL, 'user', json_array(user_id), created_at, content
    FROM recovery_drafts;
  DROP TABLE recovery_drafts;
  CREATE TABLE version_work (
    resource_type TEXT NOT NULL,
    resource_id TEXT NOT NULL,
    user_id TEXT NOT NULL,
    run_id TEXT NOT NULL,
    session_id TEXT NOT NULL,
    began_at TEXT NOT NULL,
    PRIMARY KEY (resource_type, resource_id, user_id, run_id)
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX version_work_of_people ON version_work (began_at) WHERE run_id = '';
  CREATE INDEX version_work_of_agents ON version_work (session_id) WHERE run_id <> '';`,
];

export interface VersionRow {
  id: string;
  organization_id: string;
  resource_type: string;
  resource_id: string;
  number: number;
  name: string | null;
  is_pinned: number;
  /** The person whose words the version keeps, which found no place in the text. */
  draft_by: string | null;
  is_part: number;
  editor_type: "user" | "agent" | "system";
  /** People's ids. */
  editors: string;
  /** The runs of agents that are in the version, with their sessions. */
  runs: string;
  created_at: string;
  /** Since when the version is neither the newest nor chosen to stay. */
  aging_since: string | null;
}
