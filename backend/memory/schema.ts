import type { MemoryType, PortraitFailure } from "#protocol/api/memory.ts";

export const MEMORY_MIGRATIONS = [
  `CREATE TABLE memory_preferences (
    user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
    organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
    enabled_at TEXT NOT NULL,
    PRIMARY KEY (user_id, organization_id)
  ) STRICT, WITHOUT ROWID;
  CREATE TABLE memories (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
    agent_id TEXT NOT NULL REFERENCES agents (id) ON DELETE CASCADE,
    memory_type TEXT NOT NULL,
    content TEXT NOT NULL,
    importance INTEGER NOT NULL DEFAULT 0,
    tags TEXT NOT NULL DEFAULT '[]',
    is_corrected INTEGER NOT NULL DEFAULT 0,
    session_id TEXT REFERENCES chat_sessions (id) ON DELETE SET NULL,
    message_id TEXT,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    used_at TEXT
  ) STRICT;
  CREATE INDEX memories_by_owner ON memories (agent_id, user_id, id);
  CREATE INDEX memories_by_user ON memories (user_id);
  CREATE INDEX memories_by_session ON memories (session_id) WHERE session_id IS NOT NULL;
  CREATE TABLE portraits (
    agent_id TEXT NOT NULL REFERENCES agents (id) ON DELETE CASCADE,
    user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
    content_md TEXT NOT NULL DEFAULT '',
    version INTEGER NOT NULL DEFAULT 0,
    status TEXT NOT NULL DEFAULT 'idle',
    failure TEXT,
    holds_forgotten INTEGER NOT NULL DEFAULT 0,
    last_distilled_at TEXT,
    updated_at TEXT NOT NULL,
    PRIMARY KEY (agent_id, user_id)
  ) STRICT, WITHOUT ROWID;
  CREATE TABLE portrait_hints (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    agent_id TEXT NOT NULL REFERENCES agents (id) ON DELETE CASCADE,
    user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
    text TEXT NOT NULL,
    created_at TEXT NOT NULL
  ) STRICT;
  CREATE INDEX portrait_hints_by_owner ON portrait_hints (agent_id, user_id, id);
  CREATE TABLE memory_progress (
    session_id TEXT PRIMARY KEY REFERENCES chat_sessions (id) ON DELETE CASCADE,
    position INTEGER NOT NULL,
    last_message_at TEXT,
    tried_at TEXT
  ) STRICT, WITHOUT ROWID;
  CREATE TABLE memory_recalls (
    message_id TEXT NOT NULL,
    memory_id INTEGER NOT NULL,
    user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
    agent_id TEXT NOT NULL,
    forgotten_at TEXT,
    PRIMARY KEY (message_id, memory_id)
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX memory_recalls_by_owner ON memory_recalls (user_id, agent_id, memory_id);
  CREATE INDEX memory_recalls_to_erase ON memory_recalls (forgotten_at) WHERE forgotten_at IS NOT NULL;`,
];

/** A memory belongs to one person and one agent. */
export interface Owner {
  userId: string;
  agentId: string;
}

export interface MemoryRow {
  id: number;
  user_id: string;
  agent_id: string;
  memory_type: MemoryType;
  content: string;
  importance: number;
  tags: string;
  /** Whether the note is in the person's own words by now: no model replaces it. */
  is_corrected: number;
  session_id: string | null;
  message_id: string | null;
  created_at: string;
  updated_at: string;
  used_at: string | null;
}

export interface PortraitRow {
  content_md: string;
  version: number;
  status: "idle" | "pending" | "failed";
  failure: PortraitFailure | null;
  /** Something was forgotten since it was made: no agent reads it, and the next one isn't made of it. */
  holds_forgotten: number;
  last_distilled_at: string | null;
  updated_at: string;
}

/** Stands for the portrait in `memory_recalls`, in the place of a note. */
export const PORTRAIT = 0;
