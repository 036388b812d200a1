import type { InvitedRole, ProjectRole } from "#protocol/api/project.ts";

export const PROJECT_MIGRATIONS = [
  `CREATE TABLE projects (
    id TEXT PRIMARY KEY,
    organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
    name TEXT NOT NULL,
    description TEXT NOT NULL DEFAULT '',
    status TEXT NOT NULL DEFAULT 'active' CHECK (status IN ('active', 'archived')),
    config_version INTEGER NOT NULL DEFAULT 1,
    created_by TEXT NOT NULL,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    trashed_at TEXT
  ) STRICT;
  CREATE INDEX projects_by_organization ON projects (organization_id);
  CREATE INDEX trashed_projects ON projects (trashed_at) WHERE trashed_at IS NOT NULL;

  CREATE TABLE project_members (
    id TEXT PRIMARY KEY,
    project_id TEXT NOT NULL REFERENCES projects (id) ON DELETE CASCADE,
    user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
    role TEXT NOT NULL,
    joined_at TEXT NOT NULL,
    UNIQUE (project_id, user_id)
  ) STRICT;
  CREATE INDEX projects_by_member ON project_members (user_id);

  CREATE TABLE project_invitations (
    id TEXT PRIMARY KEY,
    project_id TEXT NOT NULL REFERENCES projects (id) ON DELETE CASCADE,
    user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
    role TEXT NOT NULL,
    invited_by TEXT NOT NULL,
    created_at TEXT NOT NULL,
    UNIQUE (project_id, user_id)
  ) STRICT;
  CREATE INDEX project_invitations_by_user ON project_invitations (user_id);

  CREATE TABLE project_activities (
    id TEXT PRIMARY KEY,
    project_id TEXT NOT NULL REFERENCES projects (id) ON DELETE CASCADE,
    task_id TEXT,
    event_type TEXT NOT NULL,
    is_in_feed INTEGER NOT NULL,
    actor_id TEXT,
    target_id TEXT,
    target_name TEXT NOT NULL,
    metadata TEXT NOT NULL,
    created_at TEXT NOT NULL
  ) STRICT;
  CREATE INDEX project_feed ON project_activities (project_id, id) WHERE is_in_feed;
  CREATE INDEX activities_by_task ON project_activities (task_id, id) WHERE task_id IS NOT NULL;

  CREATE VIEW spaces AS
    SELECT id, organization_id, name, user_id AS owner_id FROM workspaces
    UNION ALL SELECT id, organization_id, name, created_by FROM projects;`,
];

export interface ProjectRow {
  id: string;
  organization_id: string;
  name: string;
  description: string;
  status: "active" | "archived";
  /** Rises whenever somebody changes name or description. */
  config_version: number;
  created_by: string;
  created_at: string;
  updated_at: string;
  trashed_at: string | null;
}

export interface ProjectMemberRow {
  id: string;
  project_id: string;
  user_id: string;
  role: ProjectRole;
  joined_at: string;
}

/** An invitation, which lasts until it is answered or taken back. */
export interface ProjectInvitationRow {
  id: string;
  project_id: string;
  user_id: string;
  role: InvitedRole;
  invited_by: string;
  created_at: string;
}
