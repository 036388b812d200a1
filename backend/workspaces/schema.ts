/**
 * Builds the workspaces and subagents tables in steps that must run in this order, since later
 * ones alter the table that the first creates. Each added column allows null or has a default, so
 * existing rows stay valid. Partial unique indexes keep one home per organisation, person and
 * device, and one workspace per project and person. Deleting an organisation or user takes its
 * workspaces along, while deleting a device only empties device_id, so the workspace outlives it.
 */
export const WORKSPACE_MIGRATIONS = [
  `CREATE TABLE workspaces (
    id TEXT PRIMARY KEY,
    organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
    user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
    name TEXT NOT NULL,
    is_home INTEGER NOT NULL DEFAULT 0,
    is_archived INTEGER NOT NULL DEFAULT 0,
    agent_id TEXT,
    device_id TEXT REFERENCES devices (id) ON DELETE SET NULL,
    working_dir TEXT,
    working_dir_type TEXT,
    config_version INTEGER NOT NULL DEFAULT 1,
    last_activity_at TEXT NOT NULL,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
  ) STRICT;
  CREATE UNIQUE INDEX home_workspaces ON workspaces (organization_id, user_id, device_id) WHERE is_home = 1;`,
  `ALTER TABLE workspaces ADD COLUMN approval_grant TEXT;`,
  `ALTER TABLE workspaces ADD COLUMN description TEXT NOT NULL DEFAULT '';
  ALTER TABLE workspaces ADD COLUMN custom_rules TEXT NOT NULL DEFAULT '';
  ALTER TABLE workspaces ADD COLUMN execution_limits TEXT;
  CREATE TABLE subagents (
    id TEXT PRIMARY KEY,
    workspace_id TEXT NOT NULL REFERENCES workspaces (id) ON DELETE CASCADE,
    version INTEGER NOT NULL DEFAULT 1,
    template TEXT NOT NULL,
    created_at TEXT NOT NULL
  ) STRICT;
  CREATE INDEX subagents_by_workspace ON subagents (workspace_id, created_at);`,
  `ALTER TABLE workspaces ADD COLUMN project_id TEXT;
  CREATE UNIQUE INDEX project_workspaces ON workspaces (project_id, user_id) WHERE project_id IS NOT NULL;`,
  `ALTER TABLE workspaces ADD COLUMN approval_lowered TEXT NOT NULL DEFAULT '{}';`,
  `ALTER TABLE workspaces ADD COLUMN left_folders TEXT NOT NULL DEFAULT '{}';`,
];
