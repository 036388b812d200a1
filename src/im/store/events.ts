import { accounts } from "#src/services/accountsPort.ts";
import { raised } from "#src/services/byId.ts";
import { type IMMessage, isSameMessage, isUnderWay, mergeMessages } from "../messages.ts";
import {
  replaceMessages,
  withConversation,
  withDeletion,
  withMessages,
  withReaction,
  withReader,
} from "./changes.ts";
import { log, markRead, reloadLater } from "./loading.ts";
import type { IMActions, IMState, IMStoreApi } from "./state.ts";

type EventActions = Pick<
  IMActions,
  | "onRealtimeMessage"
  | "onMessageEdited"
  | "onMessageDeleted"
  | "onMessagePinned"
  | "onMessageUnpinned"
  | "onReactionUpdated"
  | "onReadReceipt"
  | "onUnreadUpdate"
>;

/** What the realtime connection reports. */
export const eventActions = ({ get, set }: IMStoreApi): EventActions => ({
  onRealtimeMessage(conversationId, message, { incrementUnread = true } = {}) {
    const state = get();
    if (!state.conversations.some(({ id }) => id === conversationId))
      return log.warn("dropping realtime message for inaccessible conversation:", conversationId, message.id);

    const isKnown = state.messages[conversationId]?.some((held) => isSameMessage(held, message));
    set(withMessages(state, conversationId, [message]));
    if (isKnown || !incrementUnread || isUnderWay(message) || message.sender_type === "system") return;
    if (isConversationVisibleForRead(conversationId, state)) markRead({ get, set }, conversationId);
    else set({ unreadCounts: raised(state.unreadCounts, conversationId) });
  },

  onMessageEdited: (conversationId, message) =>
    set((state) => (state.messages[conversationId] ? withMessages(state, conversationId, [message]) : state)),

  onMessageDeleted(conversationId, message, recalledContent) {
    set((state) => {
      const held = state.messages[conversationId];
      return held
        ? replaceMessages(state, conversationId, withDeletion(held, message, recalledContent))
        : state;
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
    const isMeant = ({ id, metadata }: IMMessage) => metadata.message_ref === ref || String(id) === ref;
    set((state) => {
      const held = state.messages[conversationId];
      if (!ref || !held?.some(isMeant)) return state;
      const messages = held.map((message) =>
        isMeant(message) ? withReaction(message, emoji, userId, action) : message,
      );
      return { messages: { ...state.messages, [conversationId]: messages } };
    });
  },

  onReadReceipt(conversationId, userId, lastReadMessageId, lastReadSeq, previousLastReadSeq = 0) {
    const { readPositions, messages, conversations } = get();
    const positions = readPositions[conversationId];
    if (lastReadMessageId <= (positions?.[userId] ?? 0)) return;
    set({
      readPositions: {
        ...readPositions,
        [conversationId]: { ...positions, [userId]: lastReadMessageId },
      },
    });

    const [held, me] = [messages[conversationId], accounts().userId()];
    const members = conversations.find(({ id }) => id === conversationId)?.member_count ?? 2;
    if (!held || me === userId) return;
    const to = lastReadSeq ?? lastReadMessageId;
    const read = withReader(held, { authorId: me, from: previousLastReadSeq, to, recipients: members - 1 });
    set({ messages: { ...messages, [conversationId]: read } });
  },

  onUnreadUpdate(conversationId, info) {
    const state = get();
    if (isConversationVisibleForRead(conversationId, state)) markRead({ get, set }, conversationId);
    else if (info?.preview)
      set({
        unreadCounts: raised(state.unreadCounts, conversationId),
        conversations: withConversation(state, conversationId, {
          last_message_preview: info.preview,
          last_message_at: new Date().toISOString(),
        }),
      });
    const conversation = state.conversations.find(({ id }) => id === conversationId);
    const organizationId = info?.organizationId ?? conversation?.organization_id;
    if (organizationId) reloadLater({ get, set }, organizationId);
  },
});

/** Whether what arrives in the conversation counts as read at once. */
export function isConversationVisibleForRead(conversationId: string, state: IMState): boolean {
  const isShown = state.isIMActive && state.imSidebarView === "inbox";
  return isShown && state.currentConversationId === conversationId && document.visibilityState === "visible";
}
