import type {
  ResultVisibility,
  TaskAssignmentStatus,
  TaskPriority,
  TaskRunStatus,
  TaskWorkStatus,
} from "#protocol/api/projectTask.ts";

export const TASK_MIGRATIONS = [
  `CREATE TABLE project_tasks (
    id TEXT PRIMARY KEY,
    project_id TEXT NOT NULL REFERENCES projects (id) ON DELETE CASCADE,
    title TEXT NOT NULL,
    description TEXT NOT NULL,
    priority TEXT NOT NULL,
    work_status TEXT NOT NULL DEFAULT 'todo',
    assignment_status TEXT NOT NULL,
    rejection_reason TEXT NOT NULL DEFAULT '',
    responsible_id TEXT NOT NULL,
    created_by TEXT NOT NULL,
    agent_id TEXT REFERENCES agents (id) ON DELETE SET NULL,
    workspace_id TEXT REFERENCES workspaces (id) ON DELETE SET NULL,
    result_summary TEXT NOT NULL DEFAULT '',
    result_visibility TEXT NOT NULL DEFAULT 'private',
    item_ids TEXT NOT NULL DEFAULT '[]',
    version INTEGER NOT NULL DEFAULT 1,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    completed_at TEXT
  ) STRICT;
  CREATE INDEX tasks_by_project ON project_tasks (project_id);

  CREATE TABLE project_task_runs (
    id TEXT PRIMARY KEY,
    task_id TEXT NOT NULL REFERENCES project_tasks (id) ON DELETE CASCADE,
    session_id TEXT REFERENCES chat_sessions (id) ON DELETE SET NULL,
    rerun_of_id TEXT,
    status TEXT NOT NULL DEFAULT 'preparing',
    failure TEXT,
    result_summary TEXT NOT NULL DEFAULT '',
    created_at TEXT NOT NULL,
    ended_at TEXT
  ) STRICT;
  CREATE INDEX task_runs_by_task ON project_task_runs (task_id);
  CREATE INDEX task_runs_by_session ON project_task_runs (session_id) WHERE session_id IS NOT NULL;`,
  `ALTER TABLE project_task_runs ADD COLUMN user_id TEXT NOT NULL DEFAULT '';
  ALTER TABLE project_task_runs ADD COLUMN is_shown INTEGER NOT NULL DEFAULT 0;
  UPDATE project_task_runs SET user_id = coalesce(
    (SELECT user_id FROM chat_sessions WHERE chat_sessions.id = session_id),
    (SELECT responsible_id FROM project_tasks WHERE project_tasks.id = task_id));`,
];

export interface TaskRow {
  id: string;
  project_id: string;
  title: string;
  description: string;
  priority: TaskPriority;
  work_status: TaskWorkStatus;
  assignment_status: TaskAssignmentStatus;
  rejection_reason: string;
  responsible_id: string;
  created_by: string;
  agent_id: string | null;
  /** The responsible person's. */
  workspace_id: string | null;
  result_summary: string;
  result_visibility: ResultVisibility;
  /** JSON: the entries of resources that were handed over with it. */
  item_ids: string;
  version: number;
  created_at: string;
  updated_at: string;
  completed_at: string | null;
}

export interface TaskRunRow {
  id: string;
  task_id: string;
  /** The person whose agent worked: somebody else may have the task by now. */
  user_id: string;
  /** Whether the run's person let everybody see the result before they handed the task on. */
  is_shown: number;
  /** Null once its person has deleted the conversation. */
  session_id: string | null;
  rerun_of_id: string | null;
  status: TaskRunStatus;
  /** Why it failed, as the host calls it. */
  failure: string | null;
  result_summary: string;
  created_at: string;
  ended_at: string | null;
}
