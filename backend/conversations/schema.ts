/**
 * Messages are numbered within their conversation, and lie in its range: `key` = conversation's `no` × `SPAN` + number.
 * So the newest of one are read in one go, however many others there are.
 */
export const SPAN = 2 ** 24;

export const CONVERSATION_MIGRATIONS = [
  // Numbers never come back. Nothing refers to the messages: a million of them would hold everybody up for seconds
  // when their conversation goes, so what is left of it is removed in the pauses of other work.
  `CREATE TABLE conversations (
    no INTEGER PRIMARY KEY AUTOINCREMENT,
    id TEXT NOT NULL UNIQUE,
    organization_id TEXT REFERENCES organizations (id) ON DELETE CASCADE,
    type INTEGER NOT NULL,
    name TEXT NOT NULL DEFAULT '',
    has_picture INTEGER NOT NULL DEFAULT 0,
    space_id TEXT UNIQUE,
    direct_key TEXT UNIQUE,
    request_key TEXT UNIQUE,
    created_by TEXT NOT NULL,
    people INTEGER NOT NULL DEFAULT 0,
    agents INTEGER NOT NULL DEFAULT 0,
    last_seq INTEGER NOT NULL DEFAULT 0,
    counted INTEGER NOT NULL DEFAULT 0,
    revision INTEGER NOT NULL DEFAULT 0,
    joined_seq INTEGER NOT NULL DEFAULT 0,
    shown_seq INTEGER NOT NULL DEFAULT 0,
    last_message_at TEXT NOT NULL,
    created_at TEXT NOT NULL
  ) STRICT;
  CREATE INDEX conversations_by_organization ON conversations (organization_id);
  CREATE TABLE conversation_members (
    no INTEGER NOT NULL REFERENCES conversations (no) ON DELETE CASCADE,
    member_id TEXT NOT NULL,
    organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
    is_agent INTEGER NOT NULL DEFAULT 0,
    is_maker INTEGER NOT NULL DEFAULT 0,
    joined_at TEXT NOT NULL,
    from_seq INTEGER NOT NULL,
    read_seq INTEGER NOT NULL,
    read_counted INTEGER NOT NULL,
    mention_seq INTEGER NOT NULL DEFAULT 0,
    cleared_seq INTEGER NOT NULL DEFAULT 0,
    is_muted INTEGER NOT NULL DEFAULT 0,
    is_pinned INTEGER NOT NULL DEFAULT 0,
    brought_by TEXT,
    workspace_id TEXT,
    PRIMARY KEY (no, member_id)
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX conversations_of_members ON conversation_members (organization_id, member_id);
  CREATE TABLE im_messages (
    key INTEGER PRIMARY KEY,
    revision INTEGER NOT NULL,
    counted INTEGER NOT NULL,
    ref TEXT NOT NULL UNIQUE,
    sender_id TEXT NOT NULL,
    sender_type TEXT NOT NULL,
    sender_name TEXT NOT NULL,
    type INTEGER NOT NULL,
    content TEXT NOT NULL,
    metadata TEXT NOT NULL DEFAULT '{}',
    reply_to INTEGER,
    root INTEGER,
    replies INTEGER NOT NULL DEFAULT 0,
    last_reply_at TEXT,
    created_at TEXT NOT NULL,
    edited_at TEXT,
    pinned_at TEXT,
    recalled_at TEXT
  ) STRICT;
  CREATE INDEX im_messages_by_revision ON im_messages (key / 16777216, revision);
  CREATE INDEX im_threads ON im_messages (key / 16777216, root) WHERE root IS NOT NULL;
  CREATE INDEX im_pins ON im_messages (key) WHERE pinned_at IS NOT NULL;
  CREATE INDEX im_files ON im_messages (key) WHERE type IN (2, 3);
  CREATE INDEX im_cards ON im_messages (key) WHERE type = 4;
  CREATE TABLE im_reactions (
    place INTEGER PRIMARY KEY,
    key INTEGER NOT NULL,
    emoji TEXT NOT NULL,
    user_id TEXT NOT NULL,
    UNIQUE (key, emoji, user_id)
  ) STRICT;
  CREATE TABLE im_labels (
    id TEXT PRIMARY KEY,
    organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
    user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
    name TEXT NOT NULL,
    color TEXT NOT NULL
  ) STRICT;
  CREATE INDEX im_labels_by_owner ON im_labels (organization_id, user_id);
  CREATE TABLE im_labelled (
    no INTEGER NOT NULL REFERENCES conversations (no) ON DELETE CASCADE,
    label_id TEXT NOT NULL REFERENCES im_labels (id) ON DELETE CASCADE,
    PRIMARY KEY (no, label_id)
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX im_labelled_by_label ON im_labelled (label_id);
  CREATE TABLE im_changes (number INTEGER PRIMARY KEY AUTOINCREMENT, key INTEGER NOT NULL) STRICT;
  CREATE TABLE gone_conversations (no INTEGER PRIMARY KEY, id TEXT NOT NULL) STRICT;
  CREATE TRIGGER conversation_gone AFTER DELETE ON conversations
    BEGIN INSERT INTO gone_conversations VALUES (OLD.no, OLD.id); END;`,
  "ALTER TABLE conversations ADD COLUMN state INTEGER NOT NULL DEFAULT 0",
  `CREATE TABLE im_agent_replies (
    ref TEXT PRIMARY KEY,
    no INTEGER NOT NULL REFERENCES conversations (no) ON DELETE CASCADE,
    agent_id TEXT NOT NULL,
    owner_id TEXT NOT NULL,
    asker_id TEXT NOT NULL,
    source_seq INTEGER NOT NULL,
    session_id TEXT,
    attempt INTEGER NOT NULL,
    status TEXT NOT NULL,
    created_at TEXT NOT NULL
  ) STRICT;
  CREATE INDEX im_agent_replies_by_conversation ON im_agent_replies (no, agent_id);`,
  "CREATE INDEX im_recalled ON im_messages (key) WHERE recalled_at IS NOT NULL",
];

export interface ConversationRow {
  no: number;
  id: string;
  /** The conversation's organisation. None when people of several ones talk in it. */
  organization_id: string | null;
  type: 1 | 2;
  name: string;
  has_picture: number;
  /** The project whose conversation it is. */
  space_id: string | null;
  created_by: string;
  people: number;
  agents: number;
  last_seq: number;
  /** How many messages count as unread for whoever has read none. */
  counted: number;
  /** The conversation's revision, which rises by one with each change of a message. */
  revision: number;
  /** The newest message that somebody who is there may not read. */
  joined_seq: number;
  /** The message that lists show: the newest that was neither recalled nor said by the system. */
  shown_seq: number;
  last_message_at: string;
  created_at: string;
  /** The state of the conversation's project, one of `STATE`. */
  state: number;
}

/** What is closed is still read; what is away lies in the trash. */
export const STATE = { OPEN: 0, CLOSED: 1, AWAY: 2 } as const;

export interface MemberRow {
  no: number;
  /** A person, or an agent. */
  member_id: string;
  /** The organisation under which the member has the conversation. */
  organization_id: string;
  is_agent: number;
  is_maker: number;
  joined_at: string;
  /** The number of the message behind which the member reads. */
  from_seq: number;
  read_seq: number;
  read_counted: number;
  mention_seq: number;
  cleared_seq: number;
  is_muted: number;
  is_pinned: number;
  brought_by: string | null;
  workspace_id: string | null;
}

export interface MessageRow {
  key: number;
  revision: number;
  /** The conversation's `counted` with this message. */
  counted: number;
  ref: string;
  sender_id: string;
  sender_type: "user" | "agent" | "system";
  /** The sender's name as it was then. */
  sender_name: string;
  type: number;
  content: string;
  /** JSON. */
  metadata: string;
  reply_to: number | null;
  root: number | null;
  replies: number;
  last_reply_at: string | null;
  created_at: string;
  edited_at: string | null;
  pinned_at: string | null;
  recalled_at: string | null;
}

/** An agent's answer that is still to come, or has failed and can be asked for again. */
export interface AgentReplyRow {
  /** The name of the message that the answer becomes. */
  ref: string;
  no: number;
  agent_id: string;
  /** Who brought the agent, and on whose device it works. */
  owner_id: string;
  /** Whose words the agent answers. */
  asker_id: string;
  source_seq: number;
  session_id: string | null;
  attempt: number;
  status: "queued" | "working" | "failed";
  /** When this attempt began. */
  created_at: string;
}

export const keyOf = (no: number, seq: number) => no * SPAN + seq;
export const seqOf = (key: number) => key % SPAN;
