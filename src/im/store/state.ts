import type { ById } from "#src/services/byId.ts";
import type { IMConversation, IMMessage } from "../messages.ts";

type ByConversation<Value> = ById<Value>;
export type IMConnectionStatus = "connecting" | "connected" | "disconnected";

export interface UnreadInfo {
  senderId?: string;
  senderName?: string;
  preview?: string;
  organizationId?: string;
  mention?: boolean;
}

export interface IMData {
  conversations: readonly IMConversation[];
  currentConversationId: string | null;
  messages: ByConversation<readonly IMMessage[]>;
  pinnedMessages: ByConversation<readonly IMMessage[]>;
  unreadCounts: ByConversation<number>;
  /** By conversation and reader: the last position read. */
  readPositions: ByConversation<ById<number>>;
  isLoadingConversations: boolean;
  loadError: string | null;
  isIMActive: boolean;
  imSidebarView: "inbox" | "contacts";
  connectionStatus: IMConnectionStatus;
  connectionReason: string | null;
  /** The message that the open conversation should show. */
  scrollToMessageId: number | null;
  /** They rise when a handed-over task, a list of shared sessions or one share has changed. */
  handoffVersions: ById<number>;
  sessionShareListVersions: ByConversation<number>;
  sessionShareDetailVersions: ById<number>;
}

export interface IMActions {
  openIM(): void;
  closeIM(): void;
  setCurrentConversation(conversationId: string | null): void;
  navigateToMessage(conversationId: string, messageId: number): void;
  resetIMState(): void;
  setConnectionStatus(status: IMConnectionStatus, reason?: string): void;
  loadConversations(organizationId: string): Promise<void>;
  loadMessages(conversationId: string, cursor?: number, options?: { force?: boolean }): Promise<void>;
  loadAgentReplies(conversationId: string): Promise<void>;
  onNewConversation(conversation: Partial<IMConversation>): Promise<void>;
  updateConversation(conversationId: string, changes: Partial<IMConversation>): void;
  removeConversation(conversationId: string): void;
  onRealtimeMessage(
    conversationId: string,
    message: IMMessage,
    options?: { incrementUnread?: boolean },
  ): void;
  onMessageEdited(conversationId: string, message: IMMessage): void;
  onMessageDeleted(conversationId: string, message: IMMessage, recalledContent?: string): void;
  onMessagePinned(conversationId: string, message: IMMessage): void;
  onMessageUnpinned(conversationId: string, messageId: number): void;
  onReactionUpdated(
    conversationId: string,
    messageRef: string,
    emoji: string,
    userId: string,
    action: "add" | "remove",
    source: "local" | "remote",
  ): void;
  onReadReceipt(
    conversationId: string,
    userId: string,
    lastReadMessageId: number,
    lastReadSeq?: number,
    previousLastReadSeq?: number,
  ): void;
  onUnreadUpdate(conversationId: string, info?: UnreadInfo): void;
  bumpHandoffVersion(handoffId: string): void;
  bumpSessionShareListVersion(conversationId: string): void;
  bumpSessionShareDetailVersion(shareId: string): void;
}

export type IMState = IMData & IMActions;

/** Nothing of anybody's. */
export const EMPTY: IMData = {
  conversations: [],
  currentConversationId: null,
  messages: {},
  pinnedMessages: {},
  unreadCounts: {},
  readPositions: {},
  isLoadingConversations: false,
  loadError: null,
  isIMActive: false,
  imSidebarView: "inbox",
  connectionStatus: "disconnected",
  connectionReason: null,
  scrollToMessageId: null,
  handoffVersions: {},
  sessionShareListVersions: {},
  sessionShareDetailVersions: {},
};

export interface IMStoreApi {
  get(): IMState;
  set(change: Partial<IMState> | ((state: IMState) => Partial<IMState>)): void;
}
