import { create } from "zustand";
import { accounts } from "#src/services/accountsPort.ts";
import { changeOnly } from "#src/services/changeOnly.ts";
import { keyedQueue } from "#src/services/flow.ts";
import { createLogger } from "#src/services/log.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { type AgentReplyEvent, buildAgentReplyMessage } from "./agentReply.ts";
import {
  type IMConversation,
  type IMMessage,
  isSameMessage,
  isUnderWay,
  lastVisibleMessage,
  mergeMessages,
  positionOf,
} from "./messages.ts";
import { imServer } from "./server.ts";

type ByConversation<Value> = Readonly<Record<string, Value>>;
export type IMConnectionStatus = "connecting" | "connected" | "disconnected";

export interface UnreadInfo {
  senderId?: string;
  senderName?: string;
  preview?: string;
  organizationId?: string;
  mention?: boolean;
}

interface IMData {
  conversations: readonly IMConversation[];
  currentConversationId: string | null;
  messages: ByConversation<readonly IMMessage[]>;
  pinnedMessages: ByConversation<readonly IMMessage[]>;
  unreadCounts: ByConversation<number>;
  /** By conversation and reader: the last position read. */
  readPositions: ByConversation<Readonly<Record<string, number>>>;
  isLoadingConversations: boolean;
  loadError: string | null;
  isIMActive: boolean;
  imSidebarView: "inbox" | "contacts";
  connectionStatus: IMConnectionStatus;
  connectionReason: string | null;
  /** The message that the open conversation should show. */
  scrollToMessageId: number | null;
  /** They rise when a handed-over task, a list of shared sessions or one share has changed. */
  handoffVersions: Readonly<Record<string, number>>;
  sessionShareListVersions: ByConversation<number>;
  sessionShareDetailVersions: Readonly<Record<string, number>>;
}

interface IMActions {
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

/** Several unread notices in a row bring one reload. */
const UNREAD_RELOAD_DELAY_MS = 2_000;

const EMPTY: IMData = {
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

const log = createLogger("IM");
const inOrder = keyedQueue();
const reloadTimers = new Map<string, ReturnType<typeof setTimeout>>();
/** Changes when the state is reset: what was asked before belongs to somebody else. */
let owner = {};

export const useIMStore = create<IMState>()((set, get) => ({
  ...EMPTY,

  openIM: () => set({ isIMActive: true }),
  closeIM: () => set({ isIMActive: false }),
  setConnectionStatus: (connectionStatus, reason) =>
    set((state) => changeOnly(state, { connectionStatus, connectionReason: reason ?? null })),

  setCurrentConversation(conversationId) {
    set({ currentConversationId: conversationId, scrollToMessageId: null });
    if (!conversationId) return;
    set({ imSidebarView: "inbox" });
    markRead(conversationId);
  },

  navigateToMessage(conversationId, messageId) {
    get().setCurrentConversation(conversationId);
    set({ scrollToMessageId: messageId });
    void get().loadMessages(conversationId, messageId, { force: true });
  },

  resetIMState() {
    owner = {};
    for (const timer of reloadTimers.values()) clearTimeout(timer);
    reloadTimers.clear();
    set(EMPTY);
  },

  async loadConversations(organizationId) {
    const server = imServer();
    if (!server) return;
    const askedBy = owner;
    set({ isLoadingConversations: true, loadError: null });
    try {
      const fetched = await server.listConversations(organizationId);
      if (askedBy !== owner) return;
      set((state) => ({
        conversations: [
          ...state.conversations.filter((held) => held.organization_id !== organizationId),
          ...fetched,
        ].sort(byLastMessage),
      }));
    } catch (error) {
      log.error("Failed to load conversations:", error);
      if (askedBy === owner) set({ loadError: "loadConversationsFailed" });
    } finally {
      if (askedBy === owner) set({ isLoadingConversations: false });
    }
  },

  loadMessages: (conversationId, cursor, { force = false } = {}) =>
    inOrder(conversationId, async () => {
      const oldest = get().messages[conversationId]?.[0];
      if (cursor !== undefined && !force && oldest && positionOf(oldest) <= cursor) return;
      const askedBy = owner;
      try {
        const page = await imServer()?.listMessages(conversationId, cursor);
        if (page && askedBy === owner) set((state) => withMessages(state, conversationId, page));
      } catch (error) {
        log.error("Failed to load messages:", conversationId, error);
        if (askedBy === owner) set({ loadError: "loadMessagesFailed" });
      }
    }),

  async loadAgentReplies(conversationId) {
    const askedBy = owner;
    try {
      const replies = (await imServer()?.listAgentReplies(conversationId)) ?? [];
      if (askedBy === owner) for (const reply of replies) applyAgentReply(conversationId, reply);
    } catch (error) {
      log.warn("Failed to restore Agent reply status", error);
    }
  },

  async onNewConversation(conversation) {
    const { id, organization_id } = conversation;
    if (!organization_id) return log.warn("a new conversation names no organisation", id);
    if (!id) return get().loadConversations(organization_id);
    if (get().conversations.some((held) => held.id === id)) return;
    const askedBy = owner;
    // only the server knows under which organisation an external conversation is listed here
    const server = conversation.is_external ? imServer() : undefined;
    const record = server ? await server.getConversation(id) : (conversation as IMConversation);
    if (askedBy === owner && !get().conversations.some((held) => held.id === id))
      set((state) => ({ conversations: [...state.conversations, record].sort(byLastMessage) }));
  },

  updateConversation: (conversationId, changes) =>
    set((state) => ({ conversations: changed(state, conversationId, changes) })),

  removeConversation: (conversationId) =>
    set((state) => ({
      conversations: state.conversations.filter(({ id }) => id !== conversationId),
      messages: without(state.messages, conversationId),
      pinnedMessages: without(state.pinnedMessages, conversationId),
      unreadCounts: without(state.unreadCounts, conversationId),
      readPositions: without(state.readPositions, conversationId),
      ...(state.currentConversationId === conversationId && { currentConversationId: null }),
    })),

  onRealtimeMessage(conversationId, message, { incrementUnread = true } = {}) {
    const state = get();
    if (!state.conversations.some(({ id }) => id === conversationId))
      return log.warn("dropping realtime message for inaccessible conversation:", conversationId, message.id);

    const isKnown = state.messages[conversationId]?.some((held) => isSameMessage(held, message));
    set(withMessages(state, conversationId, [message]));
    if (isKnown || !incrementUnread || isUnderWay(message) || message.sender_type === "system") return;
    if (isConversationVisibleForRead(conversationId, state)) markRead(conversationId);
    else set({ unreadCounts: raised(state.unreadCounts, conversationId) });
  },

  onMessageEdited: (conversationId, message) =>
    set((state) => (state.messages[conversationId] ? withMessages(state, conversationId, [message]) : state)),

  onMessageDeleted(conversationId, message, recalledContent) {
    const isReply = (held: IMMessage) =>
      held.reply_to_ref && message.metadata.message_ref
        ? held.reply_to_ref === message.metadata.message_ref
        : held.reply_to_id === message.id;
    set((state) => {
      const held = state.messages[conversationId];
      if (!held) return state;
      const messages = held.map((other): IMMessage => {
        if (isSameMessage(other, message))
          return { ...other, is_deleted: true, content: "", _recalledContent: recalledContent };
        if (other.reply_to_preview && isReply(other))
          return { ...other, reply_to_preview: { ...other.reply_to_preview, content: "消息内容不可用" } };
        return other;
      });
      return replaceMessages(state, conversationId, messages);
    });
    get().onMessageUnpinned(conversationId, message.id);
  },

  onMessagePinned: (conversationId, message) =>
    set(({ pinnedMessages }) => ({
      pinnedMessages: {
        ...pinnedMessages,
        [conversationId]: mergeMessages(pinnedMessages[conversationId] ?? [], [message]),
      },
    })),

  onMessageUnpinned: (conversationId, messageId) =>
    set((state) => {
      const pinned = state.pinnedMessages[conversationId];
      if (!pinned?.some(({ id }) => id === messageId)) return state;
      const left = pinned.filter(({ id }) => id !== messageId);
      return { pinnedMessages: { ...state.pinnedMessages, [conversationId]: left } };
    }),

  onReactionUpdated(conversationId, messageRef, emoji, userId, action) {
    const ref = messageRef.trim();
    if (!ref) return;
    const isMeant = (message: IMMessage) =>
      message.metadata.message_ref === ref || String(message.id) === ref;
    set((state) => {
      const held = state.messages[conversationId];
      if (!held?.some(isMeant)) return state;
      const messages = held.map((message) => {
        if (!isMeant(message)) return message;
        const users = (message.reactions?.[emoji] ?? []).filter((id) => id !== userId);
        if (action === "add") users.push(userId);
        const reactions = { ...message.reactions, [emoji]: users };
        if (users.length === 0) delete reactions[emoji];
        return { ...message, reactions };
      });
      return { messages: { ...state.messages, [conversationId]: messages } };
    });
  },

  onReadReceipt(conversationId, userId, lastReadMessageId, lastReadSeq, previousLastReadSeq = 0) {
    const state = get();
    const positions = state.readPositions[conversationId];
    if (lastReadMessageId <= (positions?.[userId] ?? 0)) return;
    const readUpTo = lastReadSeq ?? lastReadMessageId;
    const me = accounts().userId();
    const isNewlyRead = (message: IMMessage) =>
      me !== userId &&
      message.sender_id === me &&
      positionOf(message) > previousLastReadSeq &&
      positionOf(message) <= readUpTo;
    const others = (state.conversations.find(({ id }) => id === conversationId)?.member_count ?? 1) - 1;
    set({
      readPositions: {
        ...state.readPositions,
        [conversationId]: { ...positions, [userId]: lastReadMessageId },
      },
      ...(state.messages[conversationId] && {
        messages: {
          ...state.messages,
          [conversationId]: state.messages[conversationId].map((message) =>
            isNewlyRead(message) ? withOneMoreReader(message, others) : message,
          ),
        },
      }),
    });
  },

  onUnreadUpdate(conversationId, info) {
    const state = get();
    if (isConversationVisibleForRead(conversationId, state)) markRead(conversationId);
    else if (info?.preview)
      set({
        unreadCounts: raised(state.unreadCounts, conversationId),
        conversations: changed(state, conversationId, {
          last_message_preview: info.preview,
          last_message_at: new Date().toISOString(),
        }),
      });
    const conversation = state.conversations.find(({ id }) => id === conversationId);
    const organizationId = info?.organizationId ?? conversation?.organization_id;
    if (organizationId) reloadLater(organizationId);
  },

  bumpHandoffVersion: (handoffId) =>
    set((state) => ({ handoffVersions: raised(state.handoffVersions, handoffId) })),
  bumpSessionShareListVersion: (conversationId) =>
    set((state) => ({ sessionShareListVersions: raised(state.sessionShareListVersions, conversationId) })),
  bumpSessionShareDetailVersion: (shareId) =>
    set((state) => ({ sessionShareDetailVersions: raised(state.sessionShareDetailVersions, shareId) })),
}));

registerResetAction("im", "reset", () => useIMStore.getState().resetIMState());

/** Whether what arrives in the conversation counts as read at once. */
export function isConversationVisibleForRead(conversationId: string, state: IMState): boolean {
  const isShown = state.isIMActive && state.imSidebarView === "inbox";
  return isShown && state.currentConversationId === conversationId && document.visibilityState === "visible";
}

function markRead(conversationId: string): void {
  const { messages, unreadCounts } = useIMStore.getState();
  const lastMessage = messages[conversationId] && lastVisibleMessage(messages[conversationId]);
  useIMStore.setState({ unreadCounts: without(unreadCounts, conversationId) });
  imServer()
    ?.markRead(conversationId, lastMessage)
    .catch((error) => {
      log.error("Failed to mark as read:", conversationId, error);
      useIMStore.setState({ loadError: "markReadFailed" });
    });
}

function applyAgentReply(conversationId: string, reply: AgentReplyEvent & { status?: string }): void {
  const { messages, onRealtimeMessage } = useIMStore.getState();
  const held = messages[conversationId]?.find(
    ({ metadata }) => metadata.message_ref && metadata.message_ref === reply.message_ref,
  );
  const message = buildAgentReplyMessage(held, reply.status === "succeeded" ? "final" : "progress", reply);
  if (message) onRealtimeMessage(conversationId, message, { incrementUnread: false });
}

function reloadLater(organizationId: string): void {
  clearTimeout(reloadTimers.get(organizationId));
  const reload = () => void useIMStore.getState().loadConversations(organizationId);
  reloadTimers.set(organizationId, setTimeout(reload, UNREAD_RELOAD_DELAY_MS));
}

const withMessages = (state: IMState, conversationId: string, incoming: readonly IMMessage[]) =>
  replaceMessages(state, conversationId, mergeMessages(state.messages[conversationId] ?? [], incoming));

/** The conversation's place and preview in the list follow its last message. */
function replaceMessages(state: IMState, conversationId: string, messages: IMMessage[]): Partial<IMData> {
  const last = lastVisibleMessage(messages);
  return {
    messages: { ...state.messages, [conversationId]: messages },
    conversations: changed(state, conversationId, {
      last_message_preview: last?.content ?? "",
      ...(last && { last_message_at: last.created_at }),
    }),
  };
}

function changed(state: IMState, conversationId: string, changes: Partial<IMConversation>): IMConversation[] {
  return state.conversations
    .map((conversation) =>
      conversation.id === conversationId ? { ...conversation, ...changes } : conversation,
    )
    .sort(byLastMessage);
}

const byLastMessage = (a: IMConversation, b: IMConversation) =>
  (b.last_message_at ?? "").localeCompare(a.last_message_at ?? "");

function withOneMoreReader(message: IMMessage, others: number): IMMessage {
  const { read_count, recipient_count } = message.read_receipt ?? { read_count: 0, recipient_count: others };
  return {
    ...message,
    read_receipt: { recipient_count, read_count: Math.min(read_count + 1, recipient_count) },
  };
}

const raised = (counts: Readonly<Record<string, number>>, key: string) => ({
  ...counts,
  [key]: (counts[key] ?? 0) + 1,
});

function without<Value>(map: ByConversation<Value>, conversationId: string): ByConversation<Value> {
  const { [conversationId]: _gone, ...rest } = map;
  return rest;
}
