import type { AgentReplyRecord } from "./agentReplies.ts";
import type { ConversationRecord } from "./conversations.ts";
import type { MessageMetadata, MessageRecord } from "./messages.ts";

/** What the messaging connection brings (`protocol/im.ts`), by the type of the publication. */
export interface IMEvents extends ConversationEvents, PersonalIMEvents {}

/** Events for the windows that show the conversation. Each with a `revision` is the one change that made it. */
export interface ConversationEvents {
  "im.message": MessageRecord;
  "im.message.edited": MessageRecord;
  "im.message.pinned": MessageRecord;
  "im.message.unpinned": MessageChange;
  /** The thread that a message began has grown. */
  "im.message.answered": ThreadGrowth;
  /** A message has changed that not everybody here may read: `since` brings it to those who may. */
  "im.message.changed": { conversation_id: string; revision: number };
  "im.message.deleted": MessageChange & Pick<MessageMetadata, "recalled_by">;
  "im.reaction.added": ReactionChange;
  "im.reaction.removed": ReactionChange;
  "im.read.receipt": ReadReceipts;
  "im.typing": { conversation_id: string; user_id: string };
  "im.agent.message.progress": AgentReplyRecord;
  "im.agent.message.stream": AgentReplyRecord;
  "im.agent.message.final": AgentReplyRecord;
  "im.agent.message.error": AgentReplyRecord;
}

export interface MessageChange {
  conversation_id: string;
  message_id: number;
  message_ref: string;
  revision: number;
}

interface ThreadGrowth extends MessageChange {
  reply_count: number;
  last_reply_at: string | null;
}

interface ReactionChange extends MessageChange {
  emoji: string;
  user_id: string;
  /** How many people have set this emoji, with this change. */
  count: number;
}

export interface ReadReceipts {
  conversation_id: string;
  /** Who has read, after which message and up to which. */
  reads: [userId: string, from: number, to: number][];
}

/** Events for all windows of a person. */
export interface PersonalIMEvents {
  "im.unread.update": UnreadUpdate;
  "im.conversation.new": ConversationRecord;
  "im.conversation.updated": ConversationUpdate;
  "im.mention": MentionNote;
  /** An agent in a group thinks that this person's request deserves a task of its own. */
  "im.ai.suggest_task": TaskSuggestion;
  /** People of other organisations, or invitations to know them. */
  "im.contacts.changed": object;
  /** Somebody has joined, or who was there is another now: the members are read again. */
  "im.member.joined": MembershipChange;
  /** The person has left, and the conversation is gone from here. */
  "im.member.left": MembershipChange;
}

export interface UnreadUpdate {
  conversation_id: string;
  organization_id: string;
  /** How much is unread for this person, also by conversations that were loaded before. */
  counted: number;
  /** How many messages the person has read; only set after their own reading. */
  read_counted?: number;
  /** The rest is missing when only the reading changed. */
  preview?: string;
  message_type?: number;
  message_card?: string;
  sender_id?: string;
  sender_name?: string;
  message_ref?: string;
  message_id?: number;
  last_message_at?: string;
  mention?: boolean;
  /** The newest message that mentions the person; only set when another one no longer does. */
  mention_seq?: number;
  /** The session to which an agent's news about a task leads. */
  session_id?: string;
}

/** What has changed, and only that. */
export type ConversationUpdate = { conversation_id: string; organization_id: string } & Partial<
  Omit<ConversationRecord, "id" | "organization_id">
>;

export interface MentionNote {
  conversation_id: string;
  organization_id: string;
  message_id: number;
  message_ref: string;
  sender_id: string;
  sender_name: string;
  content_preview: string;
  is_muted: boolean;
}

export interface TaskSuggestion {
  agent_name: string;
  conversation_id: string;
  /** The request. */
  message_id: number;
}

export interface MembershipChange {
  conversation_id: string;
  /** The first person or agent who came or went. */
  user_id: string;
  /** All people and agents who came or went at once. */
  user_ids: string[];
  member_count: number;
}
