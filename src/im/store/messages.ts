import { IM, type MessagePage, type MessageQuery, type MessageRecord } from "#protocol/api/im.ts";
import { subscribeChat, unsubscribeChat } from "#src/realtime/imClient.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { ApiError, apiService } from "#src/services/api.ts";
import { keepEntries, without } from "#src/services/byId.ts";
import { keyedQueue } from "#src/services/flow.ts";
import { createLogger } from "#src/services/log.ts";
import { watchAccount } from "#src/services/watchAccount.ts";
import { type AgentReplyStage, buildAgentReplyMessage } from "../model/agentReply.ts";
import {
  ASK_AGAIN_MS,
  GAP_MS,
  KEPT_CONVERSATIONS,
  KEPT_MESSAGES,
  TYPING_GROUP,
  TYPING_MS,
} from "../model/constants.ts";
import {
  type Change,
  clearLog,
  EMPTY_LOG,
  type Log,
  take,
  takePage,
  type Taken,
  trimLog,
  unlearn,
} from "../model/log.ts";
import type { IMMessage } from "../model/messages.ts";
import { withLog, withUnnumbered } from "./changes.ts";
import { withReaction } from "./reactions.ts";
import { refusalOf } from "./refusals.ts";
import type { IMData, IMStoreApi, MessageActions } from "./state.ts";

const log = createLogger("IM");

/** Conversations on screen, with how many places show each. */
const watched = new Map<string, number>();
/** Has questions about a conversation asked one after another. */
const inTurn = keyedQueue();
const questions = new Map<string, ReturnType<typeof setTimeout>>();
/** When people count as writing no longer, by conversation and person. */
const typingEnds = new Map<string, ReturnType<typeof setTimeout>>();
const typingTold = new Map<string, number>();

export const isOnScreen = (conversationId: string): boolean => watched.has(conversationId);

export function forgetQuestions(): void {
  for (const timers of [questions, typingEnds]) {
    for (const timer of timers.values()) clearTimeout(timer);
    timers.clear();
  }
  typingTold.clear();
}

export const messageActions = (api: IMStoreApi): MessageActions => {
  const { get, set } = api;
  const send = async (request: Promise<{ message: MessageRecord; revision: number }>) =>
    takeAnswer(api, await request);

  return {
    watchConversation(conversationId) {
      const count = watched.get(conversationId) ?? 0;
      watched.set(conversationId, count + 1);
      if (count === 0) {
        set((state) => withoutOldest(state, conversationId));
        subscribeChat(conversationId);
        void get().loadMessages(conversationId);
      }
      let isWatching = true;
      return () => {
        if (!isWatching) return;
        isWatching = false;
        const left = watched.get(conversationId)! - 1;
        if (left > 0) return void watched.set(conversationId, left);
        watched.delete(conversationId);
        unsubscribeChat(conversationId);
      };
    },

    loadMessages: (conversationId) =>
      ask(api, conversationId, ({ revision }) => (revision === null ? {} : { since: revision })),
    loadOlderMessages: (conversationId) =>
      ask(api, conversationId, ({ messages: [first], hasMore }) =>
        first && hasMore ? { before: first.id } : undefined,
      ),
    loadNewerMessages: (conversationId) =>
      ask(api, conversationId, ({ messages, hasNewer }) =>
        hasNewer && messages.length > 0 ? { around: messages.at(-1)!.id } : undefined,
      ),
    reloadMessages: (conversationId) => ask(api, conversationId, () => ({})),
    loadLatestMessages: (conversationId) =>
      ask(api, conversationId, ({ revision, hasNewer }) => (hasNewer || revision === null ? {} : undefined)),

    async navigateToMessage(conversationId, messageId) {
      const isThere = () => get().messages[conversationId]?.some(({ id }) => id === messageId) ?? false;
      get().setCurrentConversation(conversationId);
      await ask(api, conversationId, () => (isThere() ? undefined : { around: messageId }));
      if (!isThere() || get().currentConversationId !== conversationId) return isThere();
      set({ scrollTarget: { conversationId, messageId } });
      return true;
    },
    clearScrollTarget: () => set({ scrollTarget: null }),

    dropOldMessages(conversationId) {
      const held = get().logs[conversationId];
      if (held) set((state) => withLog(state, conversationId, trimLog(held, KEPT_MESSAGES)));
    },

    editMessage: ({ conversation_id, id }, body) =>
      send(apiService.call(IM.EDIT(conversation_id, String(id)), { method: "PATCH", body })),
    async recallMessage({ conversation_id, id }) {
      const answer = await apiService.call(IM.RECALL(conversation_id, String(id)), { method: "DELETE" });
      takeAnswer(api, answer);
      if (answer.recalled_content !== null)
        changeOne(api, conversation_id, id, (held) => ({
          ...held,
          _recalledContent: answer.recalled_content!,
        }));
    },
    pinMessage: ({ conversation_id, id }) =>
      send(apiService.call(IM.PIN(conversation_id, String(id)), { method: "PUT" })),
    unpinMessage: ({ conversation_id, id }) =>
      send(apiService.call(IM.UNPIN(conversation_id, String(id)), { method: "DELETE" })),

    async toggleReaction({ conversation_id, id, reactions }, emoji) {
      const me = accounts().userId();
      if (!me || !id) return;
      const isThere = reactions[emoji]?.includes(me) ?? false;
      const since = get().logs[conversation_id]?.revision;
      const isSameAccount = watchAccount();
      const show = (on: boolean) =>
        changeOne(api, conversation_id, id, (held) => withReaction(held, emoji, me, on));
      show(!isThere);
      try {
        await send(
          isThere
            ? apiService.call(IM.UNREACT(conversation_id, String(id), emoji), { method: "DELETE" })
            : apiService.call(IM.REACT(conversation_id, String(id), emoji), { method: "PUT" }),
        );
      } catch (error) {
        if (!isSameAccount()) return;
        show(isThere);
        const held = get().logs[conversation_id];
        if (refusalOf(error) !== undefined || !held || typeof since !== "number") throw error;
        // it may have arrived, and only the answer was lost
        set((state) => withLog(state, conversation_id, unlearn(held, since, id)));
        await get().loadMessages(conversation_id);
        const kept = get().messages[conversation_id]?.find((message) => message.id === id);
        if ((kept?.reactions[emoji]?.includes(me) ?? false) === isThere) throw error;
      }
    },

    async loadPinnedMessages(conversationId) {
      const isSameAccount = watchAccount();
      const { messages } = await apiService.call(IM.PINS(conversationId));
      if (isSameAccount())
        set((state) => ({ pinnedMessages: { ...state.pinnedMessages, [conversationId]: messages } }));
    },

    tellTyping(conversationId) {
      const conversation = get().conversations.find(({ id }) => id === conversationId);
      const isTold = Date.now() - (typingTold.get(conversationId) ?? 0) < TYPING_MS.told;
      if (!conversation || conversation.member_count > TYPING_GROUP || isTold) return;
      typingTold.set(conversationId, Date.now());
      // nobody misses it
      apiService.call(IM.TYPING(conversationId), { method: "POST" }).catch(() => undefined);
    },

    async loadAgentReplies(conversationId) {
      const isSameAccount = watchAccount();
      try {
        const { replies } = await apiService.call(IM.AGENT_REPLIES(conversationId));
        if (isSameAccount()) for (const reply of replies) takeReply(api, reply);
      } catch (error) {
        log.warn("Failed to restore Agent reply status", error);
      }
    },
    async retryAgentReply({ conversation_id, metadata }) {
      const isSameAccount = watchAccount();
      const reply = await apiService.call(IM.RETRY_AGENT_REPLY(conversation_id, metadata.message_ref), {
        method: "POST",
      });
      if (isSameAccount()) takeReply(api, reply);
    },

    onMessageChanges(conversationId, changes) {
      const held = get().logs[conversationId];
      if (!held) return;
      const complete = changes.map((change) => withReceipt(get(), change));
      const { mustAsk } = put(api, conversationId, (current) => take(current, complete), complete);
      for (const { message } of changes)
        if (message && typeof message !== "function") stopTyping(api, message);
      if (mustAsk) askLater(api, conversationId, GAP_MS);
    },

    onAgentReply: (message) => set((state) => withUnnumbered(state, message)),

    onReadReceipts({ conversation_id: conversationId, reads }) {
      const held = get().logs[conversationId];
      const me = accounts().userId();
      const others = reads.filter(([userId]) => userId !== me);
      if (!held || others.length === 0) return;
      const messages = held.messages.map((message) =>
        message.sender_id === me ? others.reduce(withReader, message) : message,
      );
      set((state) => withLog(state, conversationId, { ...held, messages }));
    },

    onTyping(conversationId, userId) {
      if (userId === accounts().userId()) return;
      const key = `${conversationId}:${userId}`;
      const others = (get().typing[conversationId] ?? []).filter((id) => id !== userId);
      clearTimeout(typingEnds.get(key));
      typingEnds.set(
        key,
        setTimeout(
          () => stopTyping(api, { conversation_id: conversationId, sender_id: userId }),
          TYPING_MS.shown,
        ),
      );
      set(({ typing }) => ({ typing: { ...typing, [conversationId]: [...others, userId] } }));
    },
  };
};

/** Takes in what the server answers to a change of one's own: its event may come later, or has come. */
export function takeAnswer(
  api: IMStoreApi,
  { message, revision }: { message: MessageRecord; revision: number },
): void {
  api.get().onMessageChanges(message.conversation_id, [{ revision, messageId: message.id, message }]);
}

/** Asks for a page and takes it in. Without an answer it is asked again while the conversation is on screen. */
async function ask(
  api: IMStoreApi,
  conversationId: string,
  choose: (held: Log) => MessageQuery | undefined,
): Promise<void> {
  const { get, set } = api;
  const isSameAccount = watchAccount();
  await inTurn(conversationId, async () => {
    if (!isSameAccount()) return;
    const query = choose(get().logs[conversationId] ?? EMPTY_LOG);
    if (!query) return;
    const setLoading = (isLoading: boolean) =>
      set((state) => ({
        messageLoadingByConversation: isLoading
          ? { ...state.messageLoadingByConversation, [conversationId]: true }
          : without(state.messageLoadingByConversation, conversationId),
      }));
    if (query.since === undefined) setLoading(true);
    try {
      await get().ensureConversation(conversationId);
      let [asked, page] = [query, await readPage(conversationId, query)];
      // too much has happened: the newest page takes the place of the list
      if (!page.is_complete && query.since !== undefined)
        [asked, page] = [{}, await readPage(conversationId, {})];
      const isHeld = get().conversations.some(({ id }) => id === conversationId);
      if (!isSameAccount() || !isHeld) return;
      const { mustAsk } = put(api, conversationId, (held) => takePage(held, page, asked), toChanges(page));
      if (page.messages.length === 0 && asked.since === undefined) noteCleared(api, conversationId);
      if (mustAsk) askLater(api, conversationId, 0);
    } catch (error) {
      if (!isSameAccount()) return;
      log.error("Failed to load messages:", conversationId, error);
      // whoever jumped to a message hears that it isn't there
      if (query.around !== undefined) return;
      // somebody has put the person out while the connection was away
      if (error instanceof ApiError && error.status === 404) return get().removeConversation(conversationId);
      if (!get().logs[conversationId]) set({ loadError: "loadMessagesFailed" });
      askLater(api, conversationId, ASK_AGAIN_MS);
    } finally {
      if (isSameAccount()) setLoading(false);
    }
  });
}

/**
 * Notes that a conversation is cleared: whoever sees nothing where there are messages may not read those, or doesn't
 * want to.
 */
function noteCleared({ get, set }: IMStoreApi, conversationId: string): void {
  const { logs, conversations } = get();
  const held = logs[conversationId];
  const lastSeq = conversations.find(({ id }) => id === conversationId)?.last_seq ?? 0;
  if (held?.messages.length === 0) set((state) => withLog(state, conversationId, clearLog(held, lastSeq)));
}

const readPage = (conversationId: string, query: MessageQuery) =>
  apiService.call(IM.MESSAGES(conversationId), { query });

function askLater({ get }: IMStoreApi, conversationId: string, ms: number): void {
  clearTimeout(questions.get(conversationId));
  const question = setTimeout(() => {
    questions.delete(conversationId);
    // what was missing may have come by itself
    const isAnswered = ms === GAP_MS && get().logs[conversationId]?.waiting.length === 0;
    if (watched.has(conversationId) && !isAnswered) void get().loadMessages(conversationId);
  }, ms);
  questions.set(conversationId, question);
}

const toChanges = ({ messages }: MessagePage): Change[] =>
  messages.map((message) => ({ revision: message.revision, messageId: message.id, message }));

function put(
  { get, set }: IMStoreApi,
  conversationId: string,
  work: (held: Log) => Taken,
  /** All changes that were told, also those that the log doesn't hold. */
  told: readonly Change[],
): Taken {
  const before = get().logs[conversationId] ?? EMPTY_LOG;
  const taken = work(before);
  set((state) => ({
    ...withLog(state, conversationId, taken.log),
    pinnedMessages: withPins(state.pinnedMessages, conversationId, { before, after: taken.log, told }),
  }));
  return taken;
}

/** The list of pinned messages follows those that have changed, also those too far back to be held. */
function withPins(
  pinned: IMData["pinnedMessages"],
  conversationId: string,
  { before, after, told }: { before: Log; after: Log; told: readonly Change[] },
): IMData["pinnedMessages"] {
  const held = pinned[conversationId];
  if (!held) return pinned;
  const known = new Set(before.messages);
  const elsewhere = told.flatMap(({ message, messageId, revision }) => {
    const own = held.find(({ id }) => id === messageId);
    if (!message || (own && own.revision >= revision)) return [];
    if (typeof message !== "function") return message;
    return own ? { ...message(own), revision } : [];
  });
  const changed = new Map(
    [...elsewhere, ...after.messages.filter((message) => !known.has(message))].map((message) => [
      message.metadata.message_ref,
      message,
    ]),
  );
  const isPinned = (message: IMMessage) => message.is_pinned && !message.is_deleted;
  const pins = [...changed.values()].filter(isPinned);
  const others = held.filter(({ metadata }) => !changed.has(metadata.message_ref));
  if (pins.length === 0 && others.length === held.length) return pinned;
  const next = [...others, ...pins];
  next.sort((one, other) => (other.pinned_at ?? "").localeCompare(one.pinned_at ?? ""));
  return { ...pinned, [conversationId]: next };
}

function changeOne(
  { set }: IMStoreApi,
  conversationId: string,
  messageId: number,
  change: (held: IMMessage) => IMMessage,
): void {
  set((state) => {
    const held = state.logs[conversationId];
    const at = held?.messages.findLastIndex(({ id }) => id === messageId) ?? -1;
    if (!held || at < 0) return state;
    const messages = held.messages.with(at, change(held.messages[at]!));
    return withLog(state, conversationId, { ...held, messages });
  });
}

/** Adds who has read a message. What the person writes in another window comes as everybody hears it: without that. */
function withReceipt(state: IMData, change: Change): Change {
  const { message } = change;
  const isOwn = message && typeof message !== "function" && message.sender_id === accounts().userId();
  if (!isOwn || message.read_receipt) return change;
  const { conversation_id: conversationId, metadata } = message;
  const isSentHere = state.pending[conversationId]?.some(
    (held) => held.metadata.message_ref === metadata.message_ref,
  );
  const members = state.conversationMembers[conversationId];
  const people =
    members?.filter(({ member_type: type }) => type === "user").length ??
    state.conversations.find(({ id }) => id === conversationId)?.member_count;
  if (isSentHere || !people) return change;
  return {
    ...change,
    message: { ...message, read_receipt: { read_count: 0, recipient_count: people - 1 } },
  };
}

function withReader(
  message: IMMessage,
  [, from, to]: readonly [userId: string, from: number, to: number],
): IMMessage {
  const { read_receipt: receipt, id } = message;
  if (!receipt || id <= from || id > to || receipt.read_count >= receipt.recipient_count) return message;
  return { ...message, read_receipt: { ...receipt, read_count: receipt.read_count + 1 } };
}

function stopTyping(
  { get, set }: IMStoreApi,
  { conversation_id: conversationId, sender_id: userId }: Pick<IMMessage, "conversation_id" | "sender_id">,
): void {
  const held = get().typing[conversationId];
  if (!held?.includes(userId)) return;
  clearTimeout(typingEnds.get(`${conversationId}:${userId}`));
  typingEnds.delete(`${conversationId}:${userId}`);
  const left = held.filter((id) => id !== userId);
  set(({ typing }) => ({
    typing: left.length > 0 ? { ...typing, [conversationId]: left } : without(typing, conversationId),
  }));
}

function takeReply({ get, set }: IMStoreApi, reply: Parameters<typeof buildAgentReplyMessage>[2]): void {
  const held = get().messages[reply.conversation_id ?? ""]?.find(
    ({ metadata }) => metadata.message_ref === reply.message_ref,
  );
  const stage: AgentReplyStage = reply.status === "succeeded" ? "final" : "progress";
  const message = buildAgentReplyMessage(held, stage, reply);
  if (message) set((state) => withUnnumbered(state, message));
}

/** The messages of the conversations that were left longest ago make room; what isn't sent stays. */
function withoutOldest(state: IMData, opened: string): Partial<IMData> {
  const others = Object.keys(state.logs).filter((id) => id !== opened && !watched.has(id));
  const surplus = new Set(others.slice(0, Math.max(0, others.length - KEPT_CONVERSATIONS + 1)));
  const { [opened]: held, ...kept } = keepEntries(state.logs, (id) => !surplus.has(id));
  return {
    // the one opened last stands last
    logs: held ? { ...kept, [opened]: held } : kept,
    messages: keepEntries(state.messages, (id) => !surplus.has(id)),
  };
}
