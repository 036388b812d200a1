/**
 * Creates the vault's table, whose rows go when their user does and hold values as masks and as
 * encrypted text.
 */
export const VAULT_MIGRATIONS = [
  `CREATE TABLE vault_entries (
    id TEXT PRIMARY KEY,
    user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
    category TEXT NOT NULL,
    display_name TEXT NOT NULL,
    service_name TEXT NOT NULL,
    masked TEXT NOT NULL,
    encrypted TEXT NOT NULL,
    created_at TEXT NOT NULL
  ) STRICT;
  CREATE INDEX vault_entries_by_user ON vault_entries (user_id, category);`,
];
