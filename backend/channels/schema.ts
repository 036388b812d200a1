import type { ChannelKind } from "#protocol/api/channel.ts";

export const CHANNEL_MIGRATIONS = [
  `CREATE TABLE channel_accounts (
    id TEXT PRIMARY KEY,
    organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
    user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
    channel TEXT NOT NULL,
    peer_id TEXT NOT NULL,
    name TEXT NOT NULL,
    handle TEXT NOT NULL,
    vault_id TEXT NOT NULL,
    agent_id TEXT NOT NULL,
    workspace_id TEXT NOT NULL,
    enabled INTEGER NOT NULL DEFAULT 1,
    next_message INTEGER NOT NULL DEFAULT 0,
    created_at TEXT NOT NULL,
    UNIQUE (channel, peer_id)
  ) STRICT;
  CREATE INDEX channel_accounts_by_organization ON channel_accounts (organization_id);
  CREATE TABLE channel_people (
    account_id TEXT NOT NULL REFERENCES channel_accounts (id) ON DELETE CASCADE,
    id TEXT NOT NULL,
    name TEXT NOT NULL,
    added_at TEXT NOT NULL,
    PRIMARY KEY (account_id, id)
  ) STRICT, WITHOUT ROWID;
  CREATE TABLE channel_replies (
    ref TEXT PRIMARY KEY,
    account_id TEXT NOT NULL REFERENCES channel_accounts (id) ON DELETE CASCADE,
    person_id TEXT NOT NULL,
    chat_id TEXT NOT NULL,
    language TEXT NOT NULL
  ) STRICT;`,
];

export interface AccountRow {
  id: string;
  organization_id: string;
  /** Who connected the account: the agent works on their device, and asks them. */
  user_id: string;
  channel: ChannelKind;
  /** The account's own id on the platform. */
  peer_id: string;
  name: string;
  handle: string;
  vault_id: string;
  agent_id: string;
  workspace_id: string;
  enabled: number;
  /** The number of the next message: all before it has been taken in. */
  next_message: number;
  created_at: string;
}

/** An answer that somebody waits for. */
export interface ReplyRow {
  ref: string;
  account_id: string;
  person_id: string;
  chat_id: string;
  language: string;
}
