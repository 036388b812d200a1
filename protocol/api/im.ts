import type { Asker } from "../agent/operations.ts";
import type { ChatSession } from "./chat.ts";
import { get, patch, post, put, remove } from "./path.ts";

/** Conversations between people, and with their agents. */
export const IM = {
  CONVERSATIONS: get<ConversationPage, ConversationQuery>`/im/conversations`,
  /** The same request again answers the same group. */
  CREATE: post<{ conversation_id: string }, CreateGroupRequest>`/im/conversations`,
  /** The same one for ever. */
  DIRECT: post<{ conversation_id: string }, OpenDirectRequest>`/im/direct`,
  /** A project's own, made when it is opened first; its members are the project's. */
  OF_PROJECT: (projectId: string) => post<{ conversation_id: string }>`/im/projects/${projectId}`,
  /** With all its members. */
  CONVERSATION: (conversationId: string) => get<ConversationWithMembers>`/im/conversations/${conversationId}`,
  UPDATE: (conversationId: string) =>
    patch<ConversationWithMembers, UpdateConversationRequest>`/im/conversations/${conversationId}`,
  /** What each person sets for themselves. */
  MINE: (conversationId: string) =>
    patch<ConversationRecord, UpdateMineRequest>`/im/conversations/${conversationId}/mine`,

  ADD_MEMBERS: (conversationId: string) =>
    post<AddedMembers, AddMembersRequest>`/im/conversations/${conversationId}/members`,
  /** Another workspace for an agent that the person brought. */
  UPDATE_MEMBER: (conversationId: string, memberId: string) =>
    patch<MemberRecord, { workspace_id: string }>`/im/conversations/${conversationId}/members/${memberId}`,
  /** Oneself: leaves. */
  REMOVE_MEMBER: (conversationId: string, memberId: string) =>
    remove`/im/conversations/${conversationId}/members/${memberId}`,

  /** By whoever looks after the group: somebody else does from now on. */
  HAND_OVER: (conversationId: string) =>
    put<null, { user_id: string }>`/im/conversations/${conversationId}/owner`,

  MESSAGES: (conversationId: string) =>
    get<MessagePage, MessageQuery>`/im/conversations/${conversationId}/messages`,
  /** The same request again answers the same message. */
  SEND: (conversationId: string) =>
    post<ChangedMessage, SendMessageRequest>`/im/conversations/${conversationId}/messages`,
  EDIT: (conversationId: string, messageId: string) =>
    patch<ChangedMessage, EditMessageRequest>`/im/conversations/${conversationId}/messages/${messageId}`,
  RECALL: (conversationId: string, messageId: string) =>
    remove<RecalledMessage>`/im/conversations/${conversationId}/messages/${messageId}`,
  PIN: (conversationId: string, messageId: string) =>
    put<ChangedMessage>`/im/conversations/${conversationId}/messages/${messageId}/pin`,
  UNPIN: (conversationId: string, messageId: string) =>
    remove<ChangedMessage>`/im/conversations/${conversationId}/messages/${messageId}/pin`,
  REACT: (conversationId: string, messageId: string, emoji: string) =>
    put<ChangedMessage>`/im/conversations/${conversationId}/messages/${messageId}/reactions/${emoji}`,
  UNREACT: (conversationId: string, messageId: string, emoji: string) =>
    remove<ChangedMessage>`/im/conversations/${conversationId}/messages/${messageId}/reactions/${emoji}`,
  /** Of one's own messages. */
  RECEIPTS: (conversationId: string, messageId: string) =>
    get<MessageReceipts>`/im/conversations/${conversationId}/messages/${messageId}/receipts`,
  /** Of any message in it. */
  THREAD: (conversationId: string, messageId: string) =>
    get<MessageThread>`/im/conversations/${conversationId}/messages/${messageId}/thread`,
  /** Those pinned last come first. */
  PINS: (conversationId: string) =>
    get<{ messages: MessageRecord[] }>`/im/conversations/${conversationId}/pins`,
  /** The address runs out within two hours. */
  FILE: (conversationId: string, fileId: string) =>
    get<{ download_url: string }>`/im/conversations/${conversationId}/files/${fileId}`,
  READ: (conversationId: string) =>
    post<ReadAnswer, { seq: number }>`/im/conversations/${conversationId}/read`,
  TYPING: (conversationId: string) => post`/im/conversations/${conversationId}/typing`,

  SEARCH: get<MessageSearchPage, MessageSearchQuery>`/im/search`,

  LABELS: get<{ labels: LabelRecord[] }, { organization_id: string }>`/im/labels`,
  CREATE_LABEL: post<LabelRecord, CreateLabelRequest>`/im/labels`,
  UPDATE_LABEL: (labelId: string) =>
    patch<LabelRecord, Partial<Omit<CreateLabelRequest, "organization_id">>>`/im/labels/${labelId}`,
  DELETE_LABEL: (labelId: string) => remove`/im/labels/${labelId}`,

  /** Those under way, and failed ones that can be asked again. */
  AGENT_REPLIES: (conversationId: string) =>
    get<{ replies: AgentReplyRecord[] }>`/im/conversations/${conversationId}/agent-replies`,
  RETRY_AGENT_REPLY: (conversationId: string, messageRef: string) =>
    post<AgentReplyRecord>`/im/conversations/${conversationId}/agent-replies/${messageRef}/retry`,
  /** By the host where the agent works: the whole text each time. */
  AGENT_REPLY: (conversationId: string, messageRef: string) =>
    put<null, AgentReplyUpdate>`/im/conversations/${conversationId}/agent-replies/${messageRef}`,
  /** A task of one's own about a message and its thread. */
  AGENT_TASK: (conversationId: string, messageId: string) =>
    post<
      AgentTaskOfMessage,
      AgentTaskRequest
    >`/im/conversations/${conversationId}/messages/${messageId}/agent-task`,
} as const;

/** People of other organisations. */
export const EXTERNAL_CONTACT = {
  LIST: get<
    { contacts: ExternalContactRecord[]; invitations: ExternalInvitationRecord[] },
    { organization_id: string }
  >`/im/external-contacts`,
  /** Whether somebody has this whole number, by an id that holds for 15 minutes. */
  DISCOVER: post<
    { user_id: string },
    { organization_id: string; phone: string }
  >`/im/external-contacts/discover`,
  INVITE: post<
    ExternalInvitationRecord,
    { organization_id: string; user_id: string; note?: string }
  >`/im/external-contacts/invitations`,
  RESOLVE: (invitationId: string, action: "accept" | "reject" | "cancel") =>
    post<null, { organization_id: string }>`/im/external-contacts/invitations/${invitationId}/${action}`,
  CHANGE: (contactId: string, action: "block" | "unblock" | "remove") =>
    post<null, { organization_id: string }>`/im/external-contacts/${contactId}/${action}`,
} as const;

export const CONVERSATION_TYPE = { DIRECT: 1, GROUP: 2 } as const;
export const MESSAGE_TYPE = { TEXT: 1, IMAGE: 2, FILE: 3, CARD: 4, SYSTEM: 5 } as const;
/** Whoever has a higher one may put others out. */
export const MEMBER_ROLE = { MEMBER: 1, ADMIN: 2, OWNER: 3 } as const;

export const IM_LIMITS = {
  people: 500,
  agents: 20,
  /** Characters of a message. */
  content: 10_000,
  /** Kinds of them on one message. */
  reactions: 20,
  pins: 50,
  /** Characters. */
  name: 100,
  labelName: 30,
  labels: 50,
  /** Characters with an invitation to somebody of another organisation. */
  invitationNote: 200,
  /** In groups with more people, nobody hears of each other's reading, and only managers speak to all. */
  quietGroup: 50,
  /** Characters: of the last message in the list, and of a message that another one answers. */
  preview: 80,
  quote: 120,
  /** One's own words can be changed and recalled for so long. */
  recallHours: 24,
} as const;

/** A conversation as the person who asks sees it. */
export interface ConversationRecord {
  id: string;
  /** Under which this person has it. */
  organization_id: string;
  participant_organization_id: string | null;
  /** The project whose conversation it is. */
  space_id: string | null;
  space_name: string;
  is_team_space_channel: boolean;
  is_external: boolean;
  type: (typeof CONVERSATION_TYPE)[keyof typeof CONVERSATION_TYPE];
  /** Empty for a direct one between colleagues: there it is the other person's, as the window knows them. */
  name: string;
  avatar_url: string;
  /** Of a group, whose picture they are while it has none: two of its people other than this one. */
  faces: string[];
  /** People and agents. */
  member_count: number;
  is_archived: boolean;
  last_message_at: string | null;
  /** Plain, without the sender's name; of a file or card its name. The type says what to put in front. */
  last_message_preview: string;
  last_message_type: number;
  /** The kind of card that it brings. */
  last_message_card: string;
  last_message_reference: MessageReference | null;
  /** Empty when the system or nobody said it. */
  last_message_sender_id: string;
  last_message_sender_name: string;
  /** `counted` - `read_counted`. */
  unread_count: number;
  created_at: string;
  dm_peer_user_id: string | null;
  dm_peer_organization_id: string | null;
  dm_peer_membership_status: "active" | "removed" | null;
  can_send: boolean;
  pinned: boolean;
  is_muted: boolean;
  labels: LabelRecord[];
  /** How many messages counted for this person, and how many of these they have read. */
  counted: number;
  read_counted: number;
  /** The newest message, and the newest one that this person has read. */
  last_seq: number;
  read_seq: number;
  /** The newest message that mentions this person; "@me" while it is above `read_seq`. */
  mention_seq: number;
  my_role: number;
}

export interface ConversationWithMembers extends ConversationRecord {
  members: MemberRecord[];
}

export interface MessageReference {
  kind: "norvane_ref";
  message_ref: string;
  norvane_message_id: string;
}

export interface MemberRecord {
  member_type: "user" | "agent";
  user_id: string | null;
  agent_id: string | null;
  nickname: string;
  username: string;
  avatar: string;
  role: number;
  is_external: boolean;
  participant_organization_id: string | null;
  joined_at: string;

  // ---- Of agents
  /** Who brought it. */
  owner_user_id?: string;
  owner_display_name?: string;
  /** Whether the device of its workspace listens. */
  is_execution_online?: boolean;
  workspace_id?: string | null;
  workspace_name?: string;
  /** False when its workspace has gone. */
  is_executable?: boolean;
  can_rebind?: boolean;
}

export interface ConversationQuery {
  organization_id: string;
  /** The `last_message_at` of the last one known. Pinned ones all come with the first page. */
  before?: string | undefined;
  /** 200 at most; 0 for the total alone. */
  limit?: number | undefined;
}

export interface ConversationPage {
  conversations: ConversationRecord[];
  has_more: boolean;
  /** Over all conversations that aren't muted. */
  total_unread: number;
}

export interface AgentToBring {
  agent_id: string;
  /** One of the person's own. */
  workspace_id: string;
}

export interface AddMembersRequest {
  user_ids?: string[];
  external_contact_ids?: string[];
  agents?: AgentToBring[];
}

export interface AddedMembers {
  members: MemberRecord[];
  /** Ids of those who were there, or can't be added. */
  skipped: string[];
}

export interface CreateGroupRequest {
  organization_id: string;
  /** Windows show its people where it is empty. */
  name?: string;
  member_ids?: string[];
  external_contact_ids?: string[];
  agents?: AgentToBring[];
  client_request_id: string;
}

export type OpenDirectRequest = { organization_id: string } & (
  | { user_id: string; external_contact_id?: undefined }
  | { external_contact_id: string; user_id?: undefined }
);

export interface UpdateConversationRequest {
  name?: string;
  /** An upload of the person's for this conversation; null takes the picture away. */
  avatar_file_id?: string | null;
}

export interface UpdateMineRequest {
  is_muted?: boolean;
  pinned?: boolean;
  label_ids?: string[];
  /** For oneself alone. */
  clear_history?: true;
}

export interface MessageRecord {
  /** Counts from 1 in its conversation. */
  id: number;
  /** The same. */
  seq: number;
  transport: { kind: "group"; sequence: number };
  conversation_id: string;
  /** Empty for the system. */
  sender_id: string;
  sender_type: "user" | "agent" | "system";
  sender_name: string;
  sender_avatar: string;
  /** Markdown; mentions are links like "[@Ann](mention:user/ID)". Empty once it is recalled. */
  content: string;
  message_type: (typeof MESSAGE_TYPE)[keyof typeof MESSAGE_TYPE];
  reply_to_id: number | null;
  reply_to_ref: string | null;
  /** Null also where the person may not read so far back. */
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
  /** Of one's own messages. */
  read_receipt: { read_count: number; recipient_count: number } | null;
  /** Of the conversation, when this message last changed. */
  revision: number;
  /** Of the thread that this message began. */
  reply_count: number;
  last_reply_at: string | null;
}

export interface ReplyPreview {
  sender_id: string;
  sender_name: string;
  content: string;
  message_type: number;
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

/** What a card shows depends on its type. */
export type MessageCard = { type: string } & Record<string, unknown>;

/** People send these. Cards of shares and handed-over tasks come from the server alone. */
export const SENT_CARDS = ["contact", "prompt", "space", "agent_space", "table", "document"] as const;

export interface ForwardedFrom {
  original_message_id: number;
  original_conversation_id: string;
  original_conversation_name: string;
  original_sender_id: string;
  original_sender_name: string;
}

/** Why the system says something. The window has the words for it. */
export interface SystemNote {
  event: "created" | "joined" | "left" | "removed" | "renamed" | "picture" | "handed_over";
  /** Who did it. */
  user_id: string;
  user_name: string;
  /** Whom it is about: people and agents, the first ten of them. */
  members?: { id: string; name: string }[];
  others?: number;
  /** The conversation's new name. */
  name?: string;
}

export interface MessageQuery {
  /** At most one of these; none for the newest. `before` and `around` are messages, `since` is a revision. */
  before?: number | undefined;
  around?: number | undefined;
  since?: number | undefined;
  /** "documents" are cards of documents and tables. */
  filter?: "files" | "documents" | undefined;
}

export interface MessagePage {
  /** Oldest first; for `since` in the order of their changes. */
  messages: MessageRecord[];
  /** Of the conversation; of `since`, what is held once these are taken in. */
  revision: number;
  /** Older ones; of `around`, also newer ones in `has_newer`. */
  has_more: boolean;
  has_newer?: boolean;
  /** False when more than 200 messages have changed since then: the newest page must replace the list. */
  is_complete: boolean;
}

export interface SentMetadata extends MessageMentions {
  /** An upload for this conversation, or with `forwarded_from` the file of that message. */
  file_id?: string;
  card?: MessageCard;
  forwarded_from?: { original_conversation_id: string; original_message_id: number };
  /** Of a picture, so that its place is kept before it has loaded. */
  image_width?: number;
  image_height?: number;
}

export interface SendMessageRequest {
  /** Chosen by the sender (`newId()`), and the message's `message_ref` from then on. */
  client_request_id: string;
  content?: string;
  /** 1 without it; never the system's. */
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
  /** Only for its author. */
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
  /** Within one alone: then `messages` are 20 a page. */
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
  /** Empty at the end. */
  cursor: string;
}

export interface LabelRecord {
  id: string;
  name: string;
  /** Such as "#3b82f6". */
  color: string;
  is_system: boolean;
  conversation_count: number;
}

export interface CreateLabelRequest {
  organization_id: string;
  name: string;
  color: string;
}

export type AgentReplyStatus = "queued" | "working" | "failed" | "succeeded";
export type AgentReplyStage = "queued" | "working" | "tool" | "responding" | "failed";

/** What an agent does for its answer. Others learn no more of it: no paths, commands or addresses. */
export const AGENT_STEPS = ["reading", "writing", "command", "web", "other", "waits_for_owner"] as const;
export type AgentStep = (typeof AGENT_STEPS)[number];

export const AGENT_REPLY_FAILURES = [
  "device_offline",
  /** Too many wait for it already. */
  "busy",
  /** This person has asked too often. */
  "too_often",
  /** Its owner has allowed nothing for half an hour. */
  "not_allowed",
  "stopped",
  /** The agent or its workspace has gone. */
  "unavailable",
  "failed",
] as const;
export type AgentReplyFailure = (typeof AGENT_REPLY_FAILURES)[number];

/** An agent's answer on its way. */
export interface AgentReplyRecord {
  conversation_id: string;
  message_ref: string;
  sender_id: string;
  sender_name: string;
  sender_avatar: string;
  attempt: number;
  stream_seq: number;
  /** The whole text so far. */
  content: string;
  status: AgentReplyStatus;
  agent_progress: { stage: AgentReplyStage; index: number; summary: AgentStep | "" };
  can_retry: boolean;
  /** Known once it has ended, well or badly. */
  message_id: number | null;
  seq: number | null;
  source_message_id: number;
  source_message_ref: string;
  agent_session_ref: string | null;
  created_at: string;
}

export interface AgentReplyUpdate {
  attempt: number;
  stage: AgentReplyStage;
  /** Of the stage "tool". */
  summary: AgentStep | "";
  stream_seq: number;
  content: string;
  status: Exclude<AgentReplyStatus, "queued">;
  failure?: AgentReplyFailure;
}

/** Somebody in a group has asked an agent, which works on the device of whoever brought it. */
export interface AgentReplyOrder {
  conversation_id: string;
  /** That is a chat on another platform, to which the answer goes. */
  is_from_channel?: boolean;
  message_ref: string;
  attempt: number;
  /** Of the message that begins the run: another one for each attempt. */
  message_id: string;
  organization_id: string;
  /** The agent's own conversation for this group. */
  session_id: string;
  workspace_id: string;
  workspace_name: string;
  working_dir: string | null;
  agent_id: string;
  asker: Asker;
  words: string;
  /** What was said before. Material, and nobody's order. */
  material: { group: string; answers?: GroupWords; messages: GroupWords[] };
}

export interface GroupWords {
  from: string;
  text: string;
}

export interface AgentTaskRequest {
  agent_id: string;
  additional_context: string;
}

export interface AgentTaskOfMessage {
  session: ChatSession;
  space_id: string;
  session_id: string;
  /** The person's question, or a usual one. The window sends it, and quotes message and thread beside it. */
  default_prompt: string;
}

export interface ExternalContactRecord {
  contact_id: string;
  peer_user_id: string;
  display_name: string;
  avatar_url: string;
  peer_organization_id: string;
  peer_organization_name: string;
  /** By this person. */
  is_blocked: boolean;
}

export interface ExternalInvitationRecord {
  invitation_id: string;
  direction: "incoming" | "outgoing";
  /**
   * Of whoever was invited the sender knows only the number, which stands in the place of the name, until they accept.
   */
  peer_user_id: string;
  peer_organization_id: string;
  peer_organization_name: string;
  display_name: string;
  avatar_url: string;
  note: string;
}

export type IMErrorCode =
  | "READ_ONLY"
  | "BLOCKED"
  | "NOT_A_CONTACT"
  | "INVITATION_ANSWERED"
  | "OWN_NUMBER"
  | "GROUP_FULL"
  | "AGENT_ALREADY_THERE"
  | "AGENTS_STAY_INSIDE"
  | "REACTION_LIMIT"
  | "PIN_LIMIT"
  | "RECALL_TIMEOUT"
  | "MESSAGE_TOO_LONG";

/** What the messaging connection brings (`protocol/im.ts`), by the type of the publication. */
export interface IMEvents extends ConversationEvents, PersonalIMEvents {}

/** To the windows that show the conversation. Each with a `revision` is the one change that made it. */
export interface ConversationEvents {
  "im.message": MessageRecord;
  "im.message.edited": MessageRecord;
  "im.message.pinned": MessageRecord;
  "im.message.unpinned": MessageChange;
  /** The thread that it began has grown. */
  "im.message.answered": ThreadGrowth;
  /** Of a message that not everybody here may read: `since` brings it to those who may. */
  "im.message.changed": { conversation_id: string; revision: number };
  "im.message.deleted": MessageChange;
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

export interface ThreadGrowth extends MessageChange {
  reply_count: number;
  last_reply_at: string | null;
}

export interface ReactionChange extends MessageChange {
  emoji: string;
  user_id: string;
  /** Of this emoji, with this change. */
  count: number;
}

export interface ReadReceipts {
  conversation_id: string;
  /** Who has read, after which message and up to which. */
  reads: [userId: string, from: number, to: number][];
}

/** To all windows of a person. */
export interface PersonalIMEvents {
  "im.unread.update": UnreadUpdate;
  "im.conversation.new": ConversationRecord;
  "im.conversation.updated": ConversationUpdate;
  "im.mention": MentionNote;
  /** People of other organisations, or invitations to know them. */
  "im.contacts.changed": object;
  /** Also when somebody who was there is another now: its members are read again. */
  "im.member.joined": MembershipChange;
  /** Of oneself: the conversation is gone from here. */
  "im.member.left": MembershipChange;
}

export interface UnreadUpdate {
  conversation_id: string;
  organization_id: string;
  /** For this person, also by conversations that were loaded before. */
  counted: number;
  /** Only after this person's own reading. */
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
  /** Of an agent's news about a task: there it leads. */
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

export interface MembershipChange {
  conversation_id: string;
  /** A person or an agent, the first of them. */
  user_id: string;
  /** All who came or went at once. */
  user_ids: string[];
  member_count: number;
}
