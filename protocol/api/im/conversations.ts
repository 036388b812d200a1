import { get, patch, post, put, remove } from "../path.ts";
import type {
  AgentReplyRecord,
  AgentReplyUpdate,
  AgentTaskRequest,
  AgentTaskOfMessage,
} from "./agentReplies.ts";
import type {
  IMMessageReference,
  MessageRecord,
  MessageQuery,
  MessagePage,
  SendMessageRequest,
  EditMessageRequest,
  ChangedMessage,
  RecalledMessage,
  MessageReceipts,
  MessageThread,
  ReadAnswer,
  MessageSearchQuery,
  MessageSearchPage,
} from "./messages.ts";

/** Conversations between people, and with their agents. */
export const IM = {
  CONVERSATIONS: get<ConversationPage, ConversationQuery>`/im/conversations`,
  /** Creates a group; the same request again answers the same one. */
  CREATE: post<{ conversation_id: string }, CreateGroupRequest>`/im/conversations`,
  /** The conversation of two people, which is the same one for ever. */
  DIRECT: post<{ conversation_id: string }, OpenDirectRequest>`/im/direct`,
  /** A project's own, made when it is opened first; its members are the project's. */
  OF_PROJECT: (projectId: string) => post<{ conversation_id: string }>`/im/projects/${projectId}`,
  /** A conversation with all its members. */
  CONVERSATION: (conversationId: string) => get<ConversationWithMembers>`/im/conversations/${conversationId}`,
  UPDATE: (conversationId: string) =>
    patch<ConversationWithMembers, UpdateConversationRequest>`/im/conversations/${conversationId}`,
  /** What each person sets for themselves. */
  MINE: (conversationId: string) =>
    patch<ConversationRecord, UpdateMineRequest>`/im/conversations/${conversationId}/mine`,

  ADD_MEMBERS: (conversationId: string) =>
    post<AddedMembers, AddMembersRequest>`/im/conversations/${conversationId}/members`,
  /** Chooses another workspace for an agent that the person brought. */
  UPDATE_MEMBER: (conversationId: string, memberId: string) =>
    patch<MemberRecord, { workspace_id: string }>`/im/conversations/${conversationId}/members/${memberId}`,
  /** Puts a member out; oneself, it leaves. */
  REMOVE_MEMBER: (conversationId: string, memberId: string) =>
    remove`/im/conversations/${conversationId}/members/${memberId}`,

  /** Has somebody else look after the group from now on; asked by whoever does. */
  HAND_OVER: (conversationId: string) =>
    put<null, { user_id: string }>`/im/conversations/${conversationId}/owner`,

  MESSAGES: (conversationId: string) =>
    get<MessagePage, MessageQuery>`/im/conversations/${conversationId}/messages`,
  /** Sends a message; the same request again answers the same one. */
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
  /** Who has read a message; only for one's own. */
  RECEIPTS: (conversationId: string, messageId: string) =>
    get<MessageReceipts>`/im/conversations/${conversationId}/messages/${messageId}/receipts`,
  /** The thread of any message that stands in it. */
  THREAD: (conversationId: string, messageId: string) =>
    get<MessageThread>`/im/conversations/${conversationId}/messages/${messageId}/thread`,
  /** The pinned messages; those pinned last come first. */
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

  /** The answers of agents that are under way, and failed ones that can be asked again. */
  AGENT_REPLIES: (conversationId: string) =>
    get<{ replies: AgentReplyRecord[] }>`/im/conversations/${conversationId}/agent-replies`,
  RETRY_AGENT_REPLY: (conversationId: string, messageRef: string) =>
    post<AgentReplyRecord>`/im/conversations/${conversationId}/agent-replies/${messageRef}/retry`,
  /** An agent's answer as it grows, sent by the host where the agent works: the whole text each time. */
  AGENT_REPLY: (conversationId: string, messageRef: string) =>
    put<null, AgentReplyUpdate>`/im/conversations/${conversationId}/agent-replies/${messageRef}`,
  /** Who of these people, and of those in these conversations, can't open a resource; nobody for who couldn't change that. */
  CARD_ACCESS: post<{ user_ids: string[] }, CardAccessRequest>`/im/card-access`,
  /** Begins a task of one's own about a message and its thread. */
  AGENT_TASK: (conversationId: string, messageId: string) =>
    post<
      AgentTaskOfMessage,
      AgentTaskRequest
    >`/im/conversations/${conversationId}/messages/${messageId}/agent-task`,
} as const;

export interface CardAccessRequest {
  resource_type: string;
  resource_id: string;
  conversation_ids: readonly string[];
  user_ids: readonly string[];
}

export const CONVERSATION_TYPE = { DIRECT: 1, GROUP: 2 } as const;

/** Roles in a conversation. Whoever has a higher one may put others out. */
export const MEMBER_ROLE = { MEMBER: 1, ADMIN: 2, OWNER: 3 } as const;

export const IM_LIMITS = {
  people: 500,
  agents: 20,
  /** Most characters of a message. */
  content: 10_000,
  /** Most kinds of reactions on one message. */
  reactions: 20,
  pins: 50,
  /** Most characters of a conversation's name. */
  name: 100,
  labelName: 30,
  labels: 50,
  /** Characters with an invitation to somebody of another organisation. */
  invitationNote: 200,
  /** How many people a group has at most in which all hear of each other's reading, and everybody can speak to all. */
  quietGroup: 50,
  /** Characters: of the last message in the list, and of a message that another one answers. */
  preview: 80,
  quote: 120,
  /** How many hours one's own words can be changed and recalled. */
  recallHours: 24,
} as const;

/** A conversation as the person who asks sees it. */
export interface ConversationRecord {
  id: string;
  /** The organisation under which this person has the conversation. */
  organization_id: string;
  participant_organization_id: string | null;
  /** The project whose conversation it is, if any. */
  space_id: string | null;
  space_name: string;
  is_team_space_channel: boolean;
  is_external: boolean;
  type: (typeof CONVERSATION_TYPE)[keyof typeof CONVERSATION_TYPE];
  /**
   * The conversation's name. Empty for a direct one between colleagues: there it is the other person's, as the window
   * knows them.
   */
  name: string;
  avatar_url: string;
  /** Two people of a group other than this one, whose faces are its picture while it has none. */
  faces: string[];
  /** People and agents. */
  member_count: number;
  is_archived: boolean;
  last_message_at: string | null;
  /** Plain, without the sender's name; of a file or card its name. The type says what to put in front. */
  last_message_preview: string;
  last_message_type: number;
  /** The kind of card that the last message brings. */
  last_message_card: string;
  last_message_reference: IMMessageReference | null;
  /** Who wrote the last message; empty when the system or nobody did. */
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
  /** The organisation for which a member from elsewhere speaks. */
  organization_name?: string;
  joined_at: string;

  // ---- Of agents
  /** The person who brought the agent. */
  owner_user_id?: string;
  owner_display_name?: string;
  /** Whether the device of the agent's workspace listens. */
  is_execution_online?: boolean;
  workspace_id?: string | null;
  workspace_name?: string;
  /** Whether the agent can work; false when its workspace has gone. */
  is_executable?: boolean;
  can_rebind?: boolean;
}

export interface ConversationQuery {
  organization_id: string;
  /** The `last_message_at` of the last one known. Pinned ones all come with the first page. */
  before?: string | undefined;
  /** How many conversations to answer, 200 at most; 0 for the total alone. */
  limit?: number | undefined;
}

export interface ConversationPage {
  conversations: ConversationRecord[];
  has_more: boolean;
  /** How many messages are unread in all conversations that aren't muted. */
  total_unread: number;
}

export interface AgentToBring {
  agent_id: string;
  /** The agent's workspace: one of the person's own. */
  workspace_id: string;
}

export interface AddMembersRequest {
  user_ids?: string[];
  external_contact_ids?: string[];
  agents?: AgentToBring[];
}

export interface AddedMembers {
  members: MemberRecord[];
  /** Ids of those who weren't added, as they were there or can't be. */
  skipped: string[];
}

export interface CreateGroupRequest {
  organization_id: string;
  /** The group's name; where it is empty, windows show the group's people. */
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
  /** Whether to clear the conversation for oneself alone. */
  clear_history?: true;
}

export interface LabelRecord {
  id: string;
  name: string;
  /** The label's colour, such as "#3b82f6". */
  color: string;
  is_system: boolean;
  conversation_count: number;
}

export interface CreateLabelRequest {
  organization_id: string;
  name: string;
  color: string;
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
