export const STORAGE_MIGRATIONS = [
  `CREATE TABLE files (
    id TEXT PRIMARY KEY,
    organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
    user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
    name TEXT NOT NULL,
    size INTEGER NOT NULL,
    content_type TEXT NOT NULL,
    is_public INTEGER NOT NULL,
    module TEXT,
    context_type TEXT,
    context_id TEXT,
    sha256 TEXT,
    created_at TEXT NOT NULL,
    confirmed_at TEXT
  ) STRICT;
  CREATE INDEX files_by_organization ON files (organization_id);
  CREATE INDEX files_by_content ON files (user_id, sha256);`,
  // until its resource has claimed it, a file's context is only what its uploader said
  `ALTER TABLE files ADD COLUMN claimed_at TEXT;
  CREATE INDEX files_by_context ON files (context_type, context_id) WHERE claimed_at IS NOT NULL;
  CREATE TABLE dropped_files (organization_id TEXT NOT NULL, id TEXT NOT NULL) STRICT;`,
  "CREATE INDEX files_on_their_way ON files (created_at) WHERE sha256 IS NULL",
  "CREATE INDEX files_by_size ON files (organization_id, size)",
  `ALTER TABLE files ADD COLUMN waiting_id TEXT;
  CREATE INDEX files_by_waiting_id ON files (waiting_id) WHERE waiting_id IS NOT NULL;`,
];

export interface FileRow {
  id: string;
  organization_id: string;
  user_id: string;
  name: string;
  size: number;
  content_type: string;
  is_public: number;
  /** The content's hash, computed here from what arrived; absent until it has. */
  sha256: string | null;
  confirmed_at: string | null;
  context_type: string | null;
  context_id: string | null;
  /** Since when the file belongs to its context. */
  claimed_at: string | null;
  /** The id by which documents named the file before it had arrived. Copies keep it. */
  waiting_id: string | null;
}
