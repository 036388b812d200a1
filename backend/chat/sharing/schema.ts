import type { ShareStatus } from "#protocol/api/sessionShare.ts";

export interface ShareRow {
  id: string;
  organization_id: string;
  session_id: string;
  owner_id: string;
  grantee_id: string;
  status: ShareStatus;
  can_fork: number;
  can_chat: number;
  version: number;
  access_epoch: number;
  /** The last request that made or changed it. */
  request_id: string;
  conversation_id: string;
  message_id: number;
  forked_session_id: string | null;
  created_at: string;
  joined_at: string | null;
  revoked_at: string | null;
}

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
