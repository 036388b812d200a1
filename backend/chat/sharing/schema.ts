/*
 * Row shapes and table definitions for tasks that colleagues follow or take over. Share rows are
 * read with `SELECT *` and cast, so their field names have to equal the column names. The SQL
 * comes in steps: `CONTINUATION_MIGRATION` has to run before `FROZEN_MIGRATION`, which moves the
 * conversation text out of `session_continuations` and drops that column. `ContinuationRow`
 * describes the table after both steps, which is why it has `context_status` and no
 * `conversation`.
 */
import type { ShareStatus } from "#protocol/api/sessionShare.ts";

export interface ShareRow {
  id: string;
  organization_id: string;
  session_id: string;
  owner_id: string;
  grantee_id: string;
  status: ShareStatus;
  /**
   * SQLite has no boolean type, so both flags are integers; the resources route turns one back
   * with `Boolean(share.can_chat)`.
   */
  can_fork: number;
  can_chat: number;
  version: number;
  /**
   * Goes into the live topic together with the id: `collaborationTopic` is given both.
   */
  access_epoch: number;
  /** The last request that made or changed it. */
  request_id: string;
  conversation_id: string;
  /**
   * With `conversation_id` this names the card that now stands for the share. The
   * `messageRecalled` hook looks for the pair, so unsending an earlier card finds no row and ends
   * nothing.
   */
  message_id: number;
  forked_session_id: string | null;
  created_at: string;
  joined_at: string | null;
  revoked_at: string | null;
}

/**
 * `UNIQUE (session_id, grantee_id)` allows one row for a task and a colleague, so sharing again
 * has to revive the old row instead of adding one. Deleting the organisation, the task or either
 * person deletes the share too.
 */
export const SHARE_MIGRATION = `CREATE TABLE session_shares (
    id TEXT PRIMARY KEY,
    organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
    session_id TEXT NOT NULL REFERENCES chat_sessions (id) ON DELETE CASCADE,
    owner_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
    grantee_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
    status TEXT NOT NULL CHECK (status IN ('pending', 'active', 'revoked')),
    can_fork INTEGER NOT NULL,
    can_chat INTEGER NOT NULL,
    version INTEGER NOT NULL DEFAULT 1,
    access_epoch INTEGER NOT NULL DEFAULT 1,
    request_id TEXT NOT NULL,
    conversation_id TEXT NOT NULL DEFAULT '',
    message_id INTEGER NOT NULL DEFAULT 0,
    forked_session_id TEXT,
    created_at TEXT NOT NULL,
    joined_at TEXT,
    revoked_at TEXT,
    UNIQUE (session_id, grantee_id)
  ) STRICT;
  CREATE INDEX session_shares_by_grantee ON session_shares (grantee_id, organization_id);
  CREATE INDEX session_shares_by_conversation ON session_shares (conversation_id);`;

/** A file of somebody's task that others may have: of a shared task, or of one that was handed over. */
export interface TaskFileRow {
  id: string;
  organization_id: string;
  owner_id: string;
  /**
   * A file hangs on a session or on a continuation. SQLite treats nulls as distinct in UNIQUE, so
   * `(session_id, path)` doesn't limit rows without a session, and `(continuation_id, path)`
   * doesn't limit those without a continuation.
   */
  session_id: string | null;
  continuation_id: string | null;
  /** The file's path from the working folder; see `STORED` for one that a message brought along. */
  path: string;
  version: string | null;
  size: number;
  /** The stored file; null until it has arrived. */
  file_id: string | null;
}

export interface ContinuationRow {
  id: string;
  organization_id: string;
  /**
   * Has no foreign key, so the hand-over outlives the task it came from.
   */
  source_session_id: string;
  owner_id: string;
  recipient_id: string;
  request_id: string;
  version: number;
  status: "open" | "withdrawn";
  title: string;
  /**
   * Added by `FROZEN_MIGRATION`; rows that were there before count as `complete`, the column's
   * default.
   */
  context_status: "complete" | "truncated" | "empty";
  left_files: string;
  /**
   * The partial index `continuations_on_their_way` covers `preparing`, `paused` and `restoring`. A
   * new state that is still under way has to be added there to be found through it.
   */
  transfer_status: "preparing" | "ready" | "failed" | "paused" | "restoring";
  creation_status: "pending" | "created" | "failed";
  /** The code of what went wrong last. */
  failure: string | null;
  /** Where the colleague goes on. */
  workspace_id: string | null;
  created_session_id: string | null;
  conversation_id: string;
  message_id: number;
  created_at: string;
}

/**
 * `UNIQUE (owner_id, request_id)` keeps a repeated request of one owner from making a second
 * hand-over.
 */
export const CONTINUATION_MIGRATION = `CREATE TABLE session_continuations (
    id TEXT PRIMARY KEY,
    organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
    source_session_id TEXT NOT NULL,
    owner_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
    recipient_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
    request_id TEXT NOT NULL,
    version INTEGER NOT NULL DEFAULT 1,
    status TEXT NOT NULL DEFAULT 'open' CHECK (status IN ('open', 'withdrawn')),
    title TEXT NOT NULL,
    conversation TEXT NOT NULL,
    left_files TEXT NOT NULL,
    transfer_status TEXT NOT NULL,
    creation_status TEXT NOT NULL DEFAULT 'pending',
    failure TEXT,
    workspace_id TEXT,
    created_session_id TEXT,
    conversation_id TEXT NOT NULL DEFAULT '',
    message_id INTEGER NOT NULL DEFAULT 0,
    created_at TEXT NOT NULL,
    UNIQUE (owner_id, request_id)
  ) STRICT;
  CREATE INDEX continuations_by_session ON session_continuations (source_session_id);
  CREATE INDEX continuations_on_their_way ON session_continuations (transfer_status)
    WHERE transfer_status IN ('preparing', 'paused', 'restoring');
  CREATE TABLE task_files (
    id TEXT PRIMARY KEY,
    organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
    owner_id TEXT NOT NULL,
    session_id TEXT REFERENCES chat_sessions (id) ON DELETE CASCADE,
    continuation_id TEXT REFERENCES session_continuations (id) ON DELETE CASCADE,
    path TEXT NOT NULL,
    version TEXT,
    size INTEGER NOT NULL DEFAULT 0,
    file_id TEXT,
    UNIQUE (session_id, path),
    UNIQUE (continuation_id, path)
  ) STRICT;`;

/**
 * The table of conversations that were frozen when they were shared. What was said may be long, and lists show none of
 * it.
 */
export const FROZEN_MIGRATION = `CREATE TABLE frozen_conversations (
    continuation_id TEXT PRIMARY KEY REFERENCES session_continuations (id) ON DELETE CASCADE,
    conversation TEXT NOT NULL
  ) STRICT;
  INSERT INTO frozen_conversations SELECT id, conversation FROM session_continuations;
  ALTER TABLE session_continuations DROP COLUMN conversation;
  ALTER TABLE session_continuations ADD COLUMN context_status TEXT NOT NULL DEFAULT 'complete';`;
