/**
 * Holds the SQL steps that create the tables for shared MCP connections and for Feishu apps and
 * accounts. The primary keys allow one Feishu app per organization and one account per user in
 * each. Deleting an organization removes its rows; `created_by` has no such link, so a connection
 * can outlast its creator.
 */
export const INTEGRATION_MIGRATIONS = [
  `CREATE TABLE mcp_connections (
    id TEXT PRIMARY KEY,
    organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
    name TEXT NOT NULL,
    description TEXT NOT NULL,
    endpoint TEXT NOT NULL,
    header_keys TEXT NOT NULL,
    created_by TEXT NOT NULL,
    created_at TEXT NOT NULL
  ) STRICT;
  CREATE INDEX mcp_connections_by_organization ON mcp_connections (organization_id, created_at);`,

  `CREATE TABLE feishu_apps (
    organization_id TEXT PRIMARY KEY REFERENCES organizations (id) ON DELETE CASCADE,
    region TEXT NOT NULL,
    app_id TEXT NOT NULL,
    secret TEXT NOT NULL,
    changed_by TEXT NOT NULL,
    changed_at TEXT NOT NULL
  ) STRICT;
  CREATE TABLE feishu_accounts (
    organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
    user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
    tokens TEXT NOT NULL,
    PRIMARY KEY (organization_id, user_id)
  ) STRICT;
  CREATE INDEX feishu_accounts_by_user ON feishu_accounts (user_id);`,
];
