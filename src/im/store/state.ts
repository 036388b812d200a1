import type {
  AddedMembers,
  AddMembersRequest,
  AgentToBring,
  ConversationUpdate,
  CreateLabelRequest,
  EditMessageRequest,
  MembershipChange,
  ReadReceipts,
  UnreadUpdate,
  UpdateConversationRequest,
} from "#protocol/api/im.ts";
import type { Unsubscribe } from "#protocol/host/envelope.ts";
import type { ById } from "#src/services/byId.ts";
import type { IMConversation, IMConversationMember, IMLabel } from "../model/conversations.ts";
import type { Change, Log } from "../model/log.ts";
import type { IMMessage, IMMessageMetadata } from "../model/messages.ts";

type ByConversation<Value> = ById<Value>;

/** What couldn't be loaded, by its text in "kivchat", such as `kivchat:loadMessagesFailed`. */
type IMLoadError = "loadConversationsFailed" | "loadMessagesFailed" | "markReadFailed";

export interface IMData {
  /** The conversations of all organisations that were open in this window, in the order of the list. */
  conversations: readonly IMConversation[];
  isLoadingConversations: boolean;
  /** From where each organisation's older conversations are asked for; null when all are there. */
  olderConversations: ById<string | null>;
  /** What is unread in conversations that aren't loaded, by organisation. */
  unlistedUnread: ById<number>;
  loadError: IMLoadError | null;

  currentConversationId: string | null;
  lastOpenedConversationIdByOrganization: ById<string>;
  imSidebarView: "inbox" | "contacts";
  /** The message that its conversation should bring into sight; the list calls `clearScrollTarget` then. */
  scrollTarget: { conversationId: string; messageId: number } | null;

  /** The messages as they stand on screen: the numbered ones, then what is on its way, oldest first. */
  messages: ByConversation<readonly IMMessage[]>;
  /** What `messages` are made of. `hasMore` and `hasNewer` say whether there are others around them. */
  logs: ByConversation<Log>;
  pending: ByConversation<readonly IMMessage[]>;
  messageLoadingByConversation: ByConversation<boolean>;
  /** The pinned messages, those pinned last first; missing until `loadPinnedMessages`. */
  pinnedMessages: ByConversation<readonly IMMessage[]>;
  /** Who writes right now. */
  typing: ByConversation<readonly string[]>;

  /** The members by conversation; missing until `refreshConversationMembers`. */
  conversationMembers: ByConversation<readonly IMConversationMember[]>;

  /** The labels of `labelsLoadedOrganizationId`, "@me" first. */
  labels: readonly IMLabel[];
  labelsLoadedOrganizationId: string | null;
  activeLabelFilters: readonly string[];
  /**
   * The conversation that was chosen among those with these labels: it stays in sight while it is open, also once it
   * was read.
   */
  chosenByFilter: string | null;
}

export interface MessageToSend {
  convId: string;
  content?: string;
  messageType?: number;
  replyTo?: IMMessage | null;
  /** Mentions, `card`, `file_id` with what the window shows of the file, or `forwarded_from`. */
  metadata?: Partial<IMMessageMetadata>;
  /** The request's id: the same one again never makes a second message. */
  clientRequestId?: string;
}

export interface ConversationToCreate {
  organizationId: string;
  kind: "dm" | "group";
  memberIds?: readonly string[];
  externalContactIds?: readonly string[];
  /** Agents to bring into a group, each with one of the person's workspaces. */
  agents?: readonly AgentToBring[];
  groupName?: string;
  /** Whether to open the conversation, too; so without it. */
  activate?: boolean;
  clientRequestId?: string;
}

export interface ConversationActions {
  /** Loads the conversations. Never fails: `loadError` says what went wrong. */
  loadConversations(organizationId: string): Promise<void>;
  /** The next page of older ones. */
  loadMoreConversations(organizationId: string): Promise<void>;
  /** Brings in one that the list doesn't have yet. Fails for whoever isn't in it. */
  ensureConversation(conversationId: string): Promise<IMConversation>;
  createConversationAndActivate(options: ConversationToCreate): Promise<string>;
  setCurrentConversation(conversationId: string | null): void;
  setImSidebarView(view: IMData["imSidebarView"]): void;
  dismissLoadError(): void;
  /** Name and picture, for everybody. */
  changeConversation(conversationId: string, changes: UpdateConversationRequest): Promise<void>;
  /**
   * Mutes a conversation for the person alone. This and the next ones show at once, and are taken back when refused.
   */
  setConversationMuted(conversationId: string, isMuted: boolean): Promise<void>;
  setConversationPinned(conversationId: string, isPinned: boolean): Promise<void>;
  clearHistory(conversationId: string): Promise<void>;
  leaveConversation(conversationId: string): Promise<void>;
  /**
   * Removes a conversation that is gone for this person, with its messages and notices. They get what they were writing
   * there, and find it in the field should they come back.
   */
  removeConversation(conversationId: string): void;
  /**
   * Marks messages as read, up to this one; without one, everything. Called by the list for what it has drawn in a
   * visible window.
   */
  markAsRead(conversationId: string, upTo?: number): void;

  onUnreadUpdate(update: UnreadUpdate): Promise<void>;
  onNewConversation(conversation: IMConversation): void;
  onConversationUpdated(update: ConversationUpdate): void;
  onMembershipChange(change: MembershipChange): void;
}

export interface PeopleActions {
  refreshConversationMembers(conversationId: string): Promise<void>;
  addConversationMembers(conversationId: string, people: AddMembersRequest): Promise<AddedMembers>;
  removeConversationMember(conversationId: string, memberId: string): Promise<void>;
  /** Gives an agent that the person has brought another workspace. */
  rebindAgent(conversationId: string, agentId: string, workspaceId: string): Promise<void>;

  loadLabels(organizationId: string, force?: boolean): Promise<void>;
  setLabelFilters(labelIds: readonly string[]): void;
  createLabel(label: CreateLabelRequest): Promise<IMLabel>;
  updateLabel(labelId: string, changes: { name?: string; color?: string }): Promise<void>;
  deleteLabel(labelId: string): Promise<void>;
  addLabelsToConversation(conversationId: string, labelIds: readonly string[]): Promise<void>;
  removeLabelFromConversation(conversationId: string, labelId: string): Promise<void>;
}

export interface MessageActions {
  /** Loads a conversation and keeps it current, until the answer is called: for as long as it is on screen. */
  watchConversation(conversationId: string): Unsubscribe;
  /** The newest ones, or what has changed since they were loaded. */
  loadMessages(conversationId: string): Promise<void>;
  loadOlderMessages(conversationId: string): Promise<void>;
  /** Loads the messages that follow the page to which somebody has jumped. */
  loadNewerMessages(conversationId: string): Promise<void>;
  /** All anew: the person has cleared the conversation in another window. */
  reloadMessages(conversationId: string): Promise<void>;
  /** Goes back to the newest messages from one far back. */
  loadLatestMessages(conversationId: string): Promise<void>;
  /** Opens the conversation at a message. False when it isn't there any more. */
  navigateToMessage(conversationId: string, messageId: number): Promise<boolean>;
  clearScrollTarget(): void;
  /** Drops old messages of a list that follows the newest ones and grows long. */
  dropOldMessages(conversationId: string): void;

  /** Edits a message. This and the next ones fail with the server's reason. */
  editMessage(message: IMMessage, changes: EditMessageRequest): Promise<void>;
  recallMessage(message: IMMessage): Promise<void>;
  pinMessage(message: IMMessage): Promise<void>;
  unpinMessage(message: IMMessage): Promise<void>;
  /** Adds or takes back a reaction. It shows at once, and is taken back when refused. */
  toggleReaction(message: IMMessage, emoji: string): Promise<void>;
  loadPinnedMessages(conversationId: string): Promise<void>;
  /** Called at each letter: tells now and then that the person writes. */
  tellTyping(conversationId: string): void;

  loadAgentReplies(conversationId: string): Promise<void>;
  retryAgentReply(message: IMMessage): Promise<void>;

  onMessageChanges(conversationId: string, changes: readonly Change[]): void;
  onAgentReply(message: IMMessage): void;
  onReadReceipts(receipts: ReadReceipts): void;
  onTyping(conversationId: string, userId: string): void;
}

export interface SendingActions {
  /**
   * Shows the message at once, and sends it in its turn; without a connection it waits, also for the next start.
   * Answers whether the server has it.
   */
  sendMessage(message: MessageToSend): Promise<boolean>;
  retryFailedMessage(message: IMMessage): Promise<boolean>;
  /** Takes a message away that couldn't be sent. */
  discardFailedMessage(message: IMMessage): void;
  /** Sends what still waits on this computer. */
  sendWaitingMessages(): void;
}

interface IMActions extends ConversationActions, PeopleActions, MessageActions, SendingActions {
  resetIMState(): void;
}

export type IMState = IMData & IMActions;

/** Data for a store that holds nothing of anybody's. */
export const EMPTY: IMData = {
  conversations: [],
  isLoadingConversations: false,
  olderConversations: {},
  unlistedUnread: {},
  loadError: null,
  currentConversationId: null,
  lastOpenedConversationIdByOrganization: {},
  imSidebarView: "inbox",
  scrollTarget: null,
  messages: {},
  logs: {},
  pending: {},
  messageLoadingByConversation: {},
  pinnedMessages: {},
  typing: {},
  conversationMembers: {},
  labels: [],
  labelsLoadedOrganizationId: null,
  activeLabelFilters: [],
  chosenByFilter: null,
};

export interface IMStoreApi {
  get(): IMState;
  set(change: Partial<IMState> | ((state: IMState) => Partial<IMState>)): void;
}
