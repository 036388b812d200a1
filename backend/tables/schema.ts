import type { Database } from "../core/database.ts";

/** What the storage calls the owner of files in cells. */
export const FILE_CONTEXT = "table";

export const TABLE_MIGRATIONS = [
  `CREATE TABLE tables (
    no INTEGER PRIMARY KEY AUTOINCREMENT,
    id TEXT NOT NULL UNIQUE,
    organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
    space_id TEXT,
    owner_id TEXT NOT NULL,
    name TEXT NOT NULL,
    icon TEXT NOT NULL DEFAULT '',
    description TEXT NOT NULL DEFAULT '',
    version INTEGER NOT NULL DEFAULT 0,
    schema_version INTEGER NOT NULL DEFAULT 1,
    record_count INTEGER NOT NULL DEFAULT 0,
    slots INTEGER NOT NULL,
    status TEXT NOT NULL DEFAULT 'active',
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    trashed_at TEXT
  ) STRICT;
  CREATE INDEX tables_by_organization ON tables (organization_id);

  CREATE TABLE table_fields (
    no INTEGER PRIMARY KEY AUTOINCREMENT,
    id TEXT NOT NULL UNIQUE,
    table_id TEXT NOT NULL REFERENCES tables (id) ON DELETE CASCADE,
    name TEXT NOT NULL,
    type TEXT NOT NULL,
    slot INTEGER,
    link INTEGER,
    place INTEGER NOT NULL,
    is_primary INTEGER NOT NULL DEFAULT 0,
    settings TEXT NOT NULL DEFAULT '{}',
    deleted_at TEXT
  ) STRICT;
  CREATE INDEX table_fields_by_table ON table_fields (table_id);

  CREATE TABLE table_views (
    id TEXT PRIMARY KEY,
    table_id TEXT NOT NULL REFERENCES tables (id) ON DELETE CASCADE,
    name TEXT NOT NULL,
    type TEXT NOT NULL,
    place INTEGER NOT NULL,
    is_locked INTEGER NOT NULL DEFAULT 0,
    config_rev INTEGER NOT NULL DEFAULT 1,
    settings TEXT NOT NULL DEFAULT '{}',
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
  ) STRICT;
  CREATE INDEX table_views_by_table ON table_views (table_id);

  CREATE TABLE record_places (
    record_id TEXT PRIMARY KEY,
    table_no INTEGER NOT NULL,
    n INTEGER NOT NULL
  ) STRICT, WITHOUT ROWID;

  CREATE TABLE record_links (
    link INTEGER NOT NULL,
    source INTEGER NOT NULL,
    target INTEGER NOT NULL,
    place INTEGER NOT NULL,
    PRIMARY KEY (link, source, target)
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX record_links_by_target ON record_links (link, target);

  CREATE TABLE table_history (
    no INTEGER PRIMARY KEY AUTOINCREMENT,
    table_id TEXT NOT NULL REFERENCES tables (id) ON DELETE CASCADE,
    version INTEGER NOT NULL,
    group_id TEXT NOT NULL,
    record_id TEXT,
    action TEXT NOT NULL,
    user_id TEXT NOT NULL,
    agent_run_id TEXT,
    agent_session_id TEXT,
    via TEXT NOT NULL,
    changes TEXT NOT NULL DEFAULT '{}',
    undone_by TEXT,
    created_at TEXT NOT NULL
  ) STRICT;
  CREATE INDEX table_history_by_version ON table_history (table_id, version);
  CREATE INDEX table_history_by_group ON table_history (table_id, group_id);
  CREATE INDEX table_history_by_record ON table_history (record_id) WHERE record_id IS NOT NULL;
  CREATE INDEX table_history_by_run ON table_history (agent_run_id) WHERE agent_run_id IS NOT NULL;`,

  // what a person can take back: the last of their own changes
  `CREATE INDEX table_history_own ON table_history (table_id, user_id, via) WHERE agent_run_id IS NULL;
  CREATE INDEX table_history_standing ON table_history (table_id, user_id, via)
    WHERE agent_run_id IS NULL AND undone_by IS NULL;`,

  // states with a name: each the one after an entry of the history
  `CREATE TABLE table_versions (
    id TEXT PRIMARY KEY,
    table_id TEXT NOT NULL REFERENCES tables (id) ON DELETE CASCADE,
    name TEXT NOT NULL,
    history_no INTEGER NOT NULL,
    snapshot_at TEXT NOT NULL,
    created_by TEXT NOT NULL,
    created_at TEXT NOT NULL
  ) STRICT;
  CREATE INDEX table_versions_by_table ON table_versions (table_id);
  UPDATE table_history SET group_id = '' WHERE action = 'schema' AND via = 'schema';`,

  // what concerns no single record is asked for at each look into the past
  `CREATE INDEX table_history_of_all ON table_history (table_id) WHERE record_id IS NULL;`,

  // whoever sends an undo again means the same step
  `CREATE INDEX table_history_undone ON table_history (table_id, undone_by) WHERE undone_by IS NOT NULL;`,
];

export interface TableRow {
  /** Names the table of its records, `records_<no>`. */
  no: number;
  id: string;
  organization_id: string;
  space_id: string | null;
  owner_id: string;
  name: string;
  icon: string;
  description: string;
  /** Rises by one with every write of records. */
  version: number;
  /** Rises with every change of a field. */
  schema_version: number;
  record_count: number;
  /** How many columns the records have for fields. */
  slots: number;
  status: "active" | "archived";
  created_at: string;
  updated_at: string;
  trashed_at: string | null;
}

export interface FieldRow {
  no: number;
  id: string;
  table_id: string;
  name: string;
  type: string;
  /** The field's column is `c<slot>`. Links and what the records know themselves have none. */
  slot: number | null;
  /** The `no` of the link field that was made first; it and its counterpart read the same rows from both ends. */
  link: number | null;
  place: number;
  is_primary: number;
  /** JSON: what people set for it. */
  settings: string;
  /** When the field was deleted. Its column stays until nothing can bring it back. */
  deleted_at: string | null;
}

export interface ViewRow {
  id: string;
  table_id: string;
  name: string;
  type: string;
  place: number;
  is_locked: number;
  config_rev: number;
  /** JSON: rules, columns and what belongs to its type. */
  settings: string;
  created_at: string;
  updated_at: string;
}

/** The database as both the main thread and a reader have it. */
export type Source = Pick<Database, "query">;

export const findTable = (db: Source, id: string): TableRow | undefined =>
  db.query<TableRow>({ text: "SELECT * FROM tables WHERE id = ?", values: [id] })[0];

/** The table that a record is in, and its number there. */
export function findRecord(db: Source, recordId: string): { table: TableRow; n: number } | undefined {
  const [row] = db.query<TableRow & { n: number }>({
    text: `SELECT tables.*, n FROM record_places JOIN tables ON tables.no = table_no WHERE record_id = ?`,
    values: [recordId],
  });
  if (!row) return undefined;
  const { n, ...table } = row;
  return { table, n };
}
