/**
 * Creates the tables for devices and for install tokens not yet used. Registration upserts on
 * UNIQUE (user_id, fingerprint), so a returning installation keeps its row and id, while two
 * people on one installation get a row each. Tokens are stored only as hashes.
 */
export const DEVICE_MIGRATIONS = [
  `CREATE TABLE devices (
    id TEXT PRIMARY KEY,
    user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
    organization_id TEXT REFERENCES organizations (id) ON DELETE CASCADE,
    name TEXT NOT NULL,
    device_type TEXT NOT NULL,
    role TEXT NOT NULL,
    fingerprint TEXT NOT NULL,
    os_info TEXT NOT NULL,
    capabilities TEXT NOT NULL,
    app_version TEXT NOT NULL,
    status TEXT NOT NULL,
    connected_at TEXT NOT NULL,
    last_seen_at TEXT NOT NULL,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    UNIQUE (user_id, fingerprint)
  ) STRICT;
  CREATE TABLE install_tokens (
    hash TEXT PRIMARY KEY,
    user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
    organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
    device_name TEXT NOT NULL,
    expires_at TEXT NOT NULL
  ) STRICT, WITHOUT ROWID;`,
];
