import type { AgentReplyFailure } from "./agentReplies.ts";
import type { ConversationRecord } from "./conversations.ts";

export const MESSAGE_TYPE = { TEXT: 1, IMAGE: 2, FILE: 3, CARD: 4, SYSTEM: 5 } as const;

export interface IMMessageReference {
  kind: "norvane_ref";
  message_ref: string;
  norvane_message_id: string;
}

export interface MessageRecord {
  /** The message's number, which counts from 1 in its conversation. */
  id: number;
  /** The message's number, the same as its id. */
  seq: number;
  transport: { kind: "group"; sequence: number };
  conversation_id: string;
  /** Who wrote the message; empty for the system. */
  sender_id: string;
  sender_type: "user" | "agent" | "system";
  sender_name: string;
  sender_avatar: string;
  /** Markdown; mentions are links like "[@Ann](mention:user/ID)". Empty once it is recalled. */
  content: string;
  message_type: (typeof MESSAGE_TYPE)[keyof typeof MESSAGE_TYPE];
  reply_to_id: number | null;
  reply_to_ref: string | null;
  /** The beginning of the message that this one answers; null also where the person may not read so far back. */
  reply_to_preview: ReplyPreview | null;
  has_attachment: boolean;
  metadata: MessageMetadata;
  created_at: string;
  is_deleted: boolean;
  is_pinned: boolean;
  pinned_at: string | null;
  edited_at: string | null;
  /** People by emoji, those who came first first. */
  reactions: Record<string, string[]>;
  reaction_counts: Record<string, number>;
  /** Who has read the message; only for one's own. */
  read_receipt: { read_count: number; recipient_count: number } | null;
  /** The revision of the conversation when this message last changed. */
  revision: number;
  /** The number of answers in the thread that this message began. */
  reply_count: number;
  last_reply_at: string | null;
}

export interface ReplyPreview {
  sender_id: string;
  sender_name: string;
  content: string;
  message_type: number;
  /** What a card shows, such as "document". Missing for all other messages. */
  card?: string;
  is_deleted: boolean;
}

/** Whatever a page sends of it, the server alone says what is true: it keeps only what `SentMetadata` names. */
export interface MessageMetadata extends MessageMentions {
  message_ref: string;
  client_request_id: string;
  norvane_message_id: string;
  file_id?: string;
  file_name?: string;
  file_type?: string;
  file_size?: number;
  image_width?: number;
  image_height?: number;
  card?: MessageCard;
  forwarded_from?: ForwardedFrom;
  system?: SystemNote;
  /** Whoever looks after the conversation or the agent, when it wasn't the author. */
  recalled_by?: { id: string; name: string };

  // ---- Of an agent's answer
  kind?: "agent_final";
  agent_session_ref?: string;
  agent_attempt?: number;
  source_message_id?: number;
  source_message_ref?: string;
  agent_can_retry?: boolean;
  ai_error?: boolean;
  /** Why there is no answer, or only the beginning of one. */
  agent_failure?: AgentReplyFailure;
  /** Tells how a project's task went on. */
  team_space_agent_update?: boolean;
  session_id?: string;
  task_id?: string;
  task_outcome?: "completed" | "failed";
  /** Who is responsible for the task, and may read what the agent did. */
  task_owner_id?: string;
}

export interface MessageMentions {
  mentioned_user_ids?: string[];
  mentioned_agent_ids?: string[];
  mention_all?: boolean;
}

/** A card in a message. What it shows depends on its type. */
export type MessageCard = { type: string } & Record<string, unknown>;

/** People send these. Cards of shares and handed-over tasks come from the server alone. */
export const SENT_CARDS = [
  "contact",
  "prompt",
  "space",
  "agent_space",
  "table",
  "document",
  "codex_session",
] as const;

/** A conversation with another program's agent. It lies in the file that comes along. */
export const CODEX_SESSION = "codex_session" satisfies (typeof SENT_CARDS)[number];

interface ForwardedFrom {
  original_message_id: number;
  original_conversation_id: string;
  original_conversation_name: string;
  original_sender_id: string;
  original_sender_name: string;
}

/** Why the system says something. The window has the words for it. */
export interface SystemNote {
  event: "created" | "joined" | "left" | "removed" | "renamed" | "picture" | "handed_over";
  /** The person who did what the note tells. */
  user_id: string;
  user_name: string;
  /** The people and agents whom the note is about, the first ten of them. */
  members?: { id: string; name: string }[];
  others?: number;
  /** The conversation's new name. */
  name?: string;
}

export interface MessageQuery {
  /**
   * Where to read from: at most one of these; none for the newest. `before` and `around` are messages, `since` is a
   * revision.
   */
  before?: number | undefined;
  around?: number | undefined;
  since?: number | undefined;
  /** "documents" are cards of documents and tables. */
  filter?: "files" | "documents" | undefined;
}

export interface MessagePage {
  /** The messages, the oldest first; for `since` in the order of their changes. */
  messages: MessageRecord[];
  /** The revision of the conversation; for `since`, what is held once these are taken in. */
  revision: number;
  /** Whether there are older messages; for `around`, `has_newer` tells of newer ones. */
  has_more: boolean;
  has_newer?: boolean;
  /**
   * Whether the page holds all changes; false when more than 200 messages have changed since then: the newest page must
   * replace the list.
   */
  is_complete: boolean;
}

export interface SentMetadata extends MessageMentions {
  /** An upload for this conversation, or with `forwarded_from` the file of that message. */
  file_id?: string;
  card?: MessageCard;
  forwarded_from?: { original_conversation_id: string; original_message_id: number };
  /** The width of a picture, so that its place is kept before it has loaded. */
  image_width?: number;
  image_height?: number;
}

export interface SendMessageRequest {
  /** Chosen by the sender (`newId()`), and the message's `message_ref` from then on. */
  client_request_id: string;
  content?: string;
  /** The message's type: 1 without it, and never the system's. */
  message_type?: number;
  reply_to_id?: number | null;
  metadata?: SentMetadata;
}

export interface EditMessageRequest extends MessageMentions {
  content: string;
}

export interface ChangedMessage {
  message: MessageRecord;
  revision: number;
}

export interface RecalledMessage extends ChangedMessage {
  /** What the message said; only for its author. */
  recalled_content: string | null;
}

export interface MessageReceipts {
  readers: ReceiptPerson[];
  unreaders: ReceiptPerson[];
}

export interface ReceiptPerson {
  user_id: string;
  nickname: string;
  avatar: string;
}

export interface MessageThread {
  root: MessageRecord;
  replies: MessageRecord[];
}

export interface ReadAnswer {
  read_seq: number;
  unread_count: number;
}

export interface MessageSearchQuery {
  organization_id: string;
  q: string;
  /** The one conversation to search in: then `messages` are 20 a page. */
  conversation_id?: string | undefined;
  cursor?: string | undefined;
}

export interface MessageSearchPage {
  conversations: {
    conversation: ConversationRecord;
    /** The newest first. */
    messages: MessageRecord[];
    match_count: number;
  }[];
  /** From where the next page goes on; empty at the end. */
  cursor: string;
}
