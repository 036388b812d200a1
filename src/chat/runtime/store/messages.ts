import { type ById, without } from "#src/services/byId.ts";
import type { ChatMessage } from "../types.ts";
import type { SliceAccess } from "./slice.ts";

export interface MessagesSlice {
  /** A missing entry means not loaded yet, an empty list means loaded and empty. Oldest first. */
  messagesBySessionId: ById<readonly ChatMessage[]>;
  /** Whether older messages of a session exist on the server. */
  hasMoreBySessionId: ById<boolean>;
  isLoadingMoreBySessionId: ById<boolean>;

  setSessionMessages(sessionId: string, messages: readonly ChatMessage[]): void;
  /** Changes a session's messages. Returning the given list changes nothing. */
  updateSessionMessages(
    sessionId: string,
    change: (messages: readonly ChatMessage[]) => readonly ChatMessage[],
  ): void;
  applyLoadedMessages(sessionId: string, messages: readonly ChatMessage[], hasMore?: boolean): void;
  prependOlderMessages(sessionId: string, older: readonly ChatMessage[], hasMore: boolean): void;
  setLoadingMore(sessionId: string, isLoading: boolean): void;
  /** Adds the answer's message unless it stands there; called with every piece of a stream. */
  ensureAssistantMessage(sessionId: string, message: ChatMessage): void;
  patchMessageById(
    sessionId: string,
    messageId: string,
    patch: Partial<ChatMessage> | ((message: ChatMessage) => ChatMessage),
  ): void;
  /** Puts a person's message on the timeline, or over the copy that already stands there. */
  upsertObservedUserMessage(sessionId: string, message: ChatMessage): void;
}

export function messagesSlice({ get, set }: SliceAccess): MessagesSlice {
  const update: MessagesSlice["updateSessionMessages"] = (sessionId, change) =>
    set((state) => {
      const before = state.messagesBySessionId[sessionId];
      const after = change(before ?? NO_MESSAGES);
      if (after === before || (!before && after === NO_MESSAGES)) return state;
      return { messagesBySessionId: { ...state.messagesBySessionId, [sessionId]: after } };
    });

  return {
    messagesBySessionId: {},
    hasMoreBySessionId: {},
    isLoadingMoreBySessionId: {},

    setSessionMessages: (sessionId, messages) => update(sessionId, () => messages),
    updateSessionMessages: update,

    applyLoadedMessages: (sessionId, messages, hasMore) =>
      set((state) => ({
        messagesBySessionId: { ...state.messagesBySessionId, [sessionId]: messages },
        ...(hasMore !== undefined && {
          hasMoreBySessionId: { ...state.hasMoreBySessionId, [sessionId]: hasMore },
        }),
      })),

    prependOlderMessages: (sessionId, older, hasMore) =>
      set((state) => {
        const shown = state.messagesBySessionId[sessionId] ?? [];
        const shownIds = new Set(shown.map(({ id }) => id));
        const added = older.filter(({ id }) => !shownIds.has(id));
        return {
          messagesBySessionId: { ...state.messagesBySessionId, [sessionId]: [...added, ...shown] },
          hasMoreBySessionId: { ...state.hasMoreBySessionId, [sessionId]: hasMore },
        };
      }),

    setLoadingMore: (sessionId, isLoading) =>
      set((state) => ({
        isLoadingMoreBySessionId: isLoading
          ? { ...state.isLoadingMoreBySessionId, [sessionId]: true }
          : without(state.isLoadingMoreBySessionId, sessionId),
      })),

    ensureAssistantMessage(sessionId, message) {
      // the last messages are looked at first: that is where a streaming one stands
      const isThere = get().messagesBySessionId[sessionId]?.findLast(({ id }) => id === message.id);
      if (!isThere) update(sessionId, (messages) => [...messages, message]);
    },

    patchMessageById: (sessionId, messageId, patch) =>
      update(sessionId, (messages) => {
        const at = messages.findLastIndex(({ id }) => id === messageId);
        const message = messages[at];
        if (!message) return messages;
        const patched = typeof patch === "function" ? patch(message) : { ...message, ...patch };
        return patched === message ? messages : messages.with(at, patched);
      }),

    upsertObservedUserMessage: (sessionId, message) =>
      update(sessionId, (messages) => {
        const at = messages.findLastIndex((other) => isSameMessage(other, message));
        const known = messages[at];
        if (!known) return [...messages, message];
        const metadata = { ...known.metadata, ...message.metadata };
        return messages.with(at, { ...known, ...message, metadata, id: known.id });
      }),
  };
}

/** One empty list for every session that isn't loaded. */
const NO_MESSAGES: readonly ChatMessage[] = [];

/** A message keeps its id on its way to the server; older ones may still carry the window's own beside it. */
function isSameMessage(one: ChatMessage, other: ChatMessage): boolean {
  const idsOf = ({ id, client_event_id, metadata }: ChatMessage) => [
    id,
    client_event_id,
    metadata?.client_message_id,
  ];
  const known = new Set(idsOf(one).filter(Boolean));
  return idsOf(other).some((id) => id && known.has(id));
}
