import type { MigrationStep } from "../core/database.ts";
import { GIVEN_FILES } from "./givenFiles.ts";
import { CONTINUATION_MIGRATION, FROZEN_MIGRATION, SHARE_MIGRATION } from "./sharing/schema.ts";

const TASK_RUN = `ALTER TABLE chat_sessions ADD COLUMN task_run TEXT;`;
/** Runs that their person has left behind on another device, which may not know it yet. */
const LEFT_RUNS = `ALTER TABLE chat_sessions ADD COLUMN left_runs TEXT NOT NULL DEFAULT '[]';`;

export const CHAT_MIGRATIONS: readonly MigrationStep[] = [
  `CREATE TABLE chat_sessions (
    id TEXT PRIMARY KEY,
    organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
    user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
    workspace_id TEXT NOT NULL REFERENCES workspaces (id) ON DELETE CASCADE,
    agent_id TEXT REFERENCES agents (id) ON DELETE SET NULL,
    draft_message_id TEXT,
    title TEXT NOT NULL DEFAULT '',
    title_is_default INTEGER NOT NULL DEFAULT 1,
    title_generation_status TEXT,
    status TEXT NOT NULL DEFAULT 'active' CHECK (status IN ('active', 'archived')),
    is_pinned INTEGER NOT NULL DEFAULT 0,
    agent_mode TEXT NOT NULL DEFAULT 'agent',
    current_model_id TEXT,
    context_tier_id TEXT,
    model_param_overrides TEXT,
    target_device_id TEXT,
    run_state TEXT,
    latest_completed_run TEXT,
    read_run_sequence INTEGER NOT NULL DEFAULT 0,
    read_terminal_revision INTEGER NOT NULL DEFAULT 0,
    read_at TEXT,
    context TEXT NOT NULL DEFAULT '{}',
    revision INTEGER NOT NULL DEFAULT 0,
    message_count INTEGER NOT NULL DEFAULT 0,
    last_message_id TEXT,
    last_message_at TEXT,
    last_message_preview TEXT,
    created_at TEXT NOT NULL
  ) STRICT;
  CREATE INDEX chat_sessions_by_workspace ON chat_sessions (workspace_id);
  CREATE INDEX chat_sessions_by_user ON chat_sessions (user_id, organization_id);
  CREATE UNIQUE INDEX chat_sessions_by_draft ON chat_sessions (user_id, organization_id, draft_message_id);
  CREATE TABLE chat_messages (
    session_id TEXT NOT NULL REFERENCES chat_sessions (id) ON DELETE CASCADE,
    id TEXT NOT NULL,
    position INTEGER NOT NULL,
    created_at TEXT NOT NULL,
    preview TEXT,
    interaction_status TEXT,
    message TEXT NOT NULL,
    PRIMARY KEY (session_id, id)
  ) STRICT;
  CREATE UNIQUE INDEX chat_messages_in_order ON chat_messages (session_id, position);
  CREATE INDEX open_interactions ON chat_messages (session_id) WHERE interaction_status = 'pending';`,
  // who goes silent takes its runs along
  `ALTER TABLE chat_sessions ADD COLUMN run_device_id TEXT;`,
  // now of runs under way only, which are looked for all the time
  `UPDATE chat_sessions SET run_device_id = NULL
    WHERE run_state ->> 'status' IN ('completed', 'failed', 'cancelled', 'interrupted');
  CREATE INDEX chat_sessions_at_work ON chat_sessions (run_device_id) WHERE run_device_id IS NOT NULL;`,
  // Going back hides messages and deletes none: an undo shows them again. A fork begins as a copy.
  `CREATE TABLE chat_rewinds (
    id TEXT PRIMARY KEY,
    session_id TEXT NOT NULL REFERENCES chat_sessions (id) ON DELETE CASCADE,
    target_message_id TEXT NOT NULL,
    keep TEXT NOT NULL CHECK (keep IN ('before', 'upTo')),
    record TEXT NOT NULL,
    created_at TEXT NOT NULL,
    undone_at TEXT
  ) STRICT;
  CREATE INDEX chat_rewinds_by_session ON chat_rewinds (session_id, created_at);
  ALTER TABLE chat_messages ADD COLUMN rewind_id TEXT;
  ALTER TABLE chat_sessions ADD COLUMN rollback_state TEXT;
  ALTER TABLE chat_sessions ADD COLUMN forked_from_id TEXT;
  ALTER TABLE chat_sessions ADD COLUMN fork_point_message_id TEXT;
  CREATE INDEX chat_forks ON chat_sessions (forked_from_id) WHERE forked_from_id IS NOT NULL;
  CREATE TABLE space_checkpoints (
    id TEXT PRIMARY KEY,
    workspace_id TEXT NOT NULL REFERENCES workspaces (id) ON DELETE CASCADE,
    session_id TEXT REFERENCES chat_sessions (id) ON DELETE SET NULL,
    user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
    device_id TEXT,
    record TEXT NOT NULL,
    created_at TEXT NOT NULL
  ) STRICT;
  CREATE INDEX space_checkpoints_by_workspace ON space_checkpoints (workspace_id, created_at);`,
  // Turns go back whole. What a rewind took back, and what it left, its undo and another try need.
  `ALTER TABLE chat_messages ADD COLUMN run_id TEXT GENERATED ALWAYS AS (message ->> 'agent_run_id') VIRTUAL;
  CREATE INDEX chat_messages_by_run ON chat_messages (session_id, run_id);
  ALTER TABLE chat_rewinds ADD COLUMN run_ids TEXT NOT NULL DEFAULT '[]';
  ALTER TABLE chat_rewinds ADD COLUMN leave TEXT NOT NULL DEFAULT '[]';
  ALTER TABLE chat_rewinds ADD COLUMN is_final INTEGER NOT NULL DEFAULT 0;`,
  `ALTER TABLE chat_sessions ADD COLUMN tracker_run TEXT;`,
  `ALTER TABLE chat_sessions ADD COLUMN imported_from TEXT;`,
  TASK_RUN,
  // in some data the second of these two came first
  (isThere) => (isThere("chat_sessions.left_runs") ? TASK_RUN : LEFT_RUNS),
  SHARE_MIGRATION,
  CONTINUATION_MIGRATION,
  FROZEN_MIGRATION,
  // up to there, a fork's messages are another conversation's
  `ALTER TABLE chat_sessions ADD COLUMN copied_to INTEGER NOT NULL DEFAULT 0;
  UPDATE chat_sessions SET copied_to = coalesce((SELECT position FROM chat_messages
    WHERE session_id = chat_sessions.id AND chat_messages.id = fork_point_message_id), 0)
    WHERE fork_point_message_id IS NOT NULL;`,
  // what people took back of a queue on a device that was away: it drops its copy as soon as it is heard of
  `CREATE TABLE chat_withdrawn (
    session_id TEXT NOT NULL REFERENCES chat_sessions (id) ON DELETE CASCADE,
    run_id TEXT NOT NULL,
    device_id TEXT NOT NULL,
    PRIMARY KEY (session_id, run_id)
  ) STRICT;`,
  GIVEN_FILES,
];
