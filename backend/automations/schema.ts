/**
 * SQL for the tables of automations and their runs, as a list whose later entries alter tables
 * that the first creates, so the order must stay. A tracker outlives its workspace or agent, whose
 * column turns to NULL; without a workspace, backend/automations/runs.ts finds no device and
 * leaves a new run in waiting_device. A run likewise outlives its chat session, but goes with its
 * tracker. UNIQUE (tracker_id, run_index) backs the numbering in begin, which takes the highest
 * index plus one: after 1 and 2 comes 3. The partial indexes keep out rows that such lookups don't
 * need, such as runs that have ended.
 */
export const AUTOMATION_MIGRATIONS = [
  `CREATE TABLE trackers (
    id TEXT PRIMARY KEY,
    organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
    user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
    workspace_id TEXT REFERENCES workspaces (id) ON DELETE SET NULL,
    agent_id TEXT REFERENCES agents (id) ON DELETE SET NULL,
    name TEXT NOT NULL,
    description TEXT NOT NULL,
    status TEXT NOT NULL,
    trigger_type TEXT NOT NULL,
    schedule_config TEXT NOT NULL,
    instructions TEXT NOT NULL,
    intent_snapshot TEXT,
    next_run_at TEXT,
    missed_count INTEGER NOT NULL DEFAULT 0,
    last_missed_at TEXT,
    -- failures before it don't count any more
    enabled_at TEXT,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
  ) STRICT;
  CREATE INDEX trackers_by_user ON trackers (user_id, organization_id, created_at);
  CREATE INDEX trackers_by_workspace ON trackers (workspace_id);
  CREATE INDEX trackers_by_agent ON trackers (agent_id);
  CREATE INDEX trackers_by_time ON trackers (next_run_at) WHERE status = 'active' AND next_run_at IS NOT NULL;
  CREATE TABLE tracker_runs (
    id TEXT PRIMARY KEY,
    tracker_id TEXT NOT NULL REFERENCES trackers (id) ON DELETE CASCADE,
    run_index INTEGER NOT NULL,
    status TEXT NOT NULL,
    -- of one that somebody has begun by hand there is none
    due_at TEXT,
    material TEXT,
    session_id TEXT REFERENCES chat_sessions (id) ON DELETE SET NULL,
    agent_run_id TEXT,
    waiting_since TEXT,
    report TEXT,
    error TEXT,
    is_fault INTEGER NOT NULL DEFAULT 0,
    created_at TEXT NOT NULL,
    started_at TEXT,
    ended_at TEXT,
    UNIQUE (tracker_id, run_index)
  ) STRICT;
  CREATE INDEX tracker_runs_by_session ON tracker_runs (session_id);
  CREATE INDEX tracker_runs_at_work ON tracker_runs (tracker_id)
    WHERE status IN ('pending', 'running', 'waiting_device');`,
  `ALTER TABLE tracker_runs ADD COLUMN error_class TEXT;`,
  `ALTER TABLE trackers ADD COLUMN from_session_id TEXT REFERENCES chat_sessions (id) ON DELETE SET NULL;
  CREATE INDEX trackers_by_origin ON trackers (from_session_id) WHERE from_session_id IS NOT NULL;`,
];
