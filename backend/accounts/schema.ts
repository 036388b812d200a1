/**
 * Lays out the account tables as an ordered list of migration steps. Later steps build on earlier
 * ones: the second adds a column to verification_codes, and the third refers to users. A code is
 * keyed by purpose and identifier, so each pair has at most one row.
 */
export const ACCOUNT_MIGRATIONS = [
  `CREATE TABLE users (
    id TEXT PRIMARY KEY,
    username TEXT NOT NULL UNIQUE COLLATE NOCASE,
    nickname TEXT NOT NULL,
    email TEXT UNIQUE,
    phone TEXT UNIQUE,
    password_hash TEXT,
    avatar TEXT NOT NULL DEFAULT '',
    avatar_version INTEGER NOT NULL DEFAULT 0,
    revision INTEGER NOT NULL DEFAULT 1,
    language TEXT,
    created_at TEXT NOT NULL
  ) STRICT;
  CREATE TABLE verification_codes (
    purpose TEXT NOT NULL,
    identifier TEXT NOT NULL,
    hash TEXT NOT NULL,
    tries INTEGER NOT NULL,
    sent_at TEXT NOT NULL,
    PRIMARY KEY (purpose, identifier)
  ) STRICT, WITHOUT ROWID;`,
  `ALTER TABLE verification_codes ADD COLUMN spent_at TEXT;`,
  `CREATE TABLE ui_settings (
    user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
    name TEXT NOT NULL,
    value TEXT NOT NULL,
    updated_at INTEGER NOT NULL,
    PRIMARY KEY (user_id, name)
  ) STRICT, WITHOUT ROWID;`,
];
