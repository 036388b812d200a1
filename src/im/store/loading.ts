import { without } from "#src/services/byId.ts";
import { keyedQueue } from "#src/services/flow.ts";
import { createLogger } from "#src/services/log.ts";
import { watchAccount } from "#src/services/watchAccount.ts";
import { type AgentReplyEvent, buildAgentReplyMessage } from "../agentReply.ts";
import { type IMConversation, lastVisibleMessage, positionOf } from "../messages.ts";
import { imServer } from "../server.ts";
import { byLastMessage, withMessages } from "./changes.ts";
import type { IMActions, IMStoreApi } from "./state.ts";

type LoadingActions = Pick<
  IMActions,
  "loadConversations" | "loadMessages" | "loadAgentReplies" | "onNewConversation"
>;

/** Several unread notices in a row bring one reload. */
const RELOAD_DELAY_MS = 2_000;

export const log = createLogger("IM");
const inOrder = keyedQueue();
const reloadTimers = new Map<string, ReturnType<typeof setTimeout>>();

export function forgetLoads(): void {
  for (const timer of reloadTimers.values()) clearTimeout(timer);
  reloadTimers.clear();
}

export const loadingActions = ({ get, set }: IMStoreApi): LoadingActions => ({
  async loadConversations(organizationId) {
    const server = imServer();
    if (!server) return;
    const isSameAccount = watchAccount();
    set({ isLoadingConversations: true, loadError: null });
    try {
      const fetched = await server.listConversations(organizationId);
      if (!isSameAccount()) return;
      const isElsewhere = (held: IMConversation) => held.organization_id !== organizationId;
      set(({ conversations }) => ({
        conversations: [...conversations.filter(isElsewhere), ...fetched].sort(byLastMessage),
      }));
    } catch (error) {
      log.error("Failed to load conversations:", error);
      if (isSameAccount()) set({ loadError: "loadConversationsFailed" });
    } finally {
      if (isSameAccount()) set({ isLoadingConversations: false });
    }
  },

  loadMessages: (conversationId, cursor, { force = false } = {}) =>
    inOrder(conversationId, async () => {
      const oldest = get().messages[conversationId]?.[0];
      if (cursor !== undefined && !force && oldest && positionOf(oldest) <= cursor) return;
      const isSameAccount = watchAccount();
      try {
        const page = await imServer()?.listMessages(conversationId, cursor);
        if (page && isSameAccount()) set((state) => withMessages(state, conversationId, page));
      } catch (error) {
        log.error("Failed to load messages:", conversationId, error);
        if (isSameAccount()) set({ loadError: "loadMessagesFailed" });
      }
    }),

  async loadAgentReplies(conversationId) {
    const isSameAccount = watchAccount();
    try {
      const replies = (await imServer()?.listAgentReplies(conversationId)) ?? [];
      if (isSameAccount()) for (const reply of replies) applyReply(get, conversationId, reply);
    } catch (error) {
      log.warn("Failed to restore Agent reply status", error);
    }
  },

  async onNewConversation(conversation) {
    const { id, organization_id, is_external } = conversation;
    if (!organization_id) return log.warn("a new conversation names no organisation", id);
    if (!id) return get().loadConversations(organization_id);
    const isKnown = () => get().conversations.some((held) => held.id === id);
    if (isKnown()) return;

    const isSameAccount = watchAccount();
    // only the server knows under which organisation an external conversation is listed here
    const server = is_external ? imServer() : undefined;
    const record = server ? await server.getConversation(id) : (conversation as IMConversation);
    if (!isSameAccount() || isKnown()) return;
    set(({ conversations }) => ({ conversations: [...conversations, record].sort(byLastMessage) }));
  },
});

/** Also tells the server, whose answer nobody waits for. */
export function markRead({ get, set }: IMStoreApi, conversationId: string): void {
  const { messages, unreadCounts } = get();
  set({ unreadCounts: without(unreadCounts, conversationId) });
  imServer()
    ?.markRead(conversationId, lastVisibleMessage(messages[conversationId] ?? []))
    .catch((error) => {
      log.error("Failed to mark as read:", conversationId, error);
      set({ loadError: "markReadFailed" });
    });
}

export function reloadLater({ get }: IMStoreApi, organizationId: string): void {
  clearTimeout(reloadTimers.get(organizationId));
  const reload = () => void get().loadConversations(organizationId);
  reloadTimers.set(organizationId, setTimeout(reload, RELOAD_DELAY_MS));
}

function applyReply(
  get: IMStoreApi["get"],
  conversationId: string,
  reply: AgentReplyEvent & { status?: string },
): void {
  const { messages, onRealtimeMessage } = get();
  const held = messages[conversationId]?.find(
    ({ metadata }) => metadata.message_ref && metadata.message_ref === reply.message_ref,
  );
  const message = buildAgentReplyMessage(held, reply.status === "succeeded" ? "final" : "progress", reply);
  if (message) onRealtimeMessage(conversationId, message, { incrementUnread: false });
}
