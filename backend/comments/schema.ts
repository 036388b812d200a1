import type { ThreadStatus } from "#protocol/api/comment.ts";

/** What the storage calls the owner of files in comments: each has its own. */
export const FILE_CONTEXT = "comment";

export const COMMENT_MIGRATIONS = [
  `CREATE TABLE comment_threads (
    id TEXT PRIMARY KEY,
    organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
    place_type TEXT NOT NULL,
    place_id TEXT NOT NULL,
    part_id TEXT NOT NULL,
    status TEXT NOT NULL DEFAULT 'open',
    about TEXT NOT NULL DEFAULT '{}',
    created_by TEXT NOT NULL,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    resolved_by TEXT,
    resolved_at TEXT
  ) STRICT;
  CREATE INDEX comment_threads_by_place ON comment_threads (place_type, place_id, part_id, status);
  CREATE INDEX comment_threads_by_organization ON comment_threads (organization_id);
  CREATE TABLE comments (
    id TEXT PRIMARY KEY,
    thread_id TEXT NOT NULL REFERENCES comment_threads (id) ON DELETE CASCADE,
    parent_id TEXT,
    author_id TEXT NOT NULL,
    agent_run_id TEXT,
    agent_session_id TEXT,
    body TEXT NOT NULL,
    mentions TEXT NOT NULL DEFAULT '[]',
    files TEXT NOT NULL DEFAULT '[]',
    client_request_id TEXT,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    deleted_at TEXT,
    UNIQUE (author_id, client_request_id)
  ) STRICT;
  CREATE INDEX comments_by_thread ON comments (thread_id);
  CREATE INDEX comments_by_parent ON comments (parent_id);`,
];

export interface ThreadRow {
  /** The thread's id: that of the comment that began it. */
  id: string;
  organization_id: string;
  place_type: string;
  place_id: string;
  part_id: string;
  status: ThreadStatus;
  /** JSON: where exactly in the place it stands, as its area says it. */
  about: string;
  created_by: string;
  created_at: string;
  updated_at: string;
  resolved_by: string | null;
  resolved_at: string | null;
}

export interface CommentRow {
  /** The comment's id, which rises with time. */
  id: string;
  thread_id: string;
  parent_id: string | null;
  author_id: string;
  agent_run_id: string | null;
  agent_session_id: string | null;
  body: string;
  /** JSON lists of ids. */
  mentions: string;
  files: string;
  client_request_id: string | null;
  created_at: string;
  updated_at: string;
  deleted_at: string | null;
}
