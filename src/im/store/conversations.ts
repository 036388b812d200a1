import {
  type ConversationPage,
  EXTERNAL_CONTACT,
  IM,
  IM_LIMITS,
  MESSAGE_TYPE,
  type UnreadUpdate,
} from "#protocol/api/im.ts";
import { newId } from "#protocol/ids.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { useUserProfileCache } from "#src/accounts/userProfileCache.ts";
import { notificationEmitter } from "#src/notifications/notificationEmitter.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { apiService } from "#src/services/api.ts";
import { type ById, keepEntries, without } from "#src/services/byId.ts";
import { singleFlight } from "#src/services/flow.ts";
import i18n, { loadTexts } from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { listed } from "#src/services/phrases.ts";
import { watchAccount } from "#src/services/watchAccount.ts";
import { lostWords } from "#src/ui/lostWords.ts";
import { toast } from "#src/ui/toast.tsx";
import { NAMES_OF_GROUP, READ_REPORT_MS, RELOAD_MS } from "../model/constants.ts";
import { byActivity, hasLabels, type IMConversation, isGroup } from "../model/conversations.ts";
import { dropDrafts, dropOutbox, imDrafts } from "../model/drafts.ts";
import { clearLog } from "../model/log.ts";
import { type IMMessage, plainContent } from "../model/messages.ts";
import { openMessages } from "../openMessages.ts";
import { referenceTo, withConversation, withConversations, withLog } from "./changes.ts";
import type { ConversationActions, IMData, IMStoreApi } from "./state.ts";

const log = createLogger("IM");

const readings = singleFlight<void>();
const reloads = new Map<string, ReturnType<typeof setTimeout>>();
/** How far the server knows that the person has read each conversation, and when it hears the rest. */
const reports = new Map<string, { told: number; timer?: ReturnType<typeof setTimeout> }>();

export function forgetReports(): void {
  for (const timer of reloads.values()) clearTimeout(timer);
  for (const { timer } of reports.values()) clearTimeout(timer);
  reloads.clear();
  reports.clear();
  readings.forget();
}

export const conversationActions = (api: IMStoreApi): ConversationActions => {
  const { get, set } = api;
  const find = (conversationId: string) => get().conversations.find(({ id }) => id === conversationId);
  const change = (conversationId: string, changes: Partial<IMConversation>) =>
    set((state) => withConversation(state, conversationId, changes));

  return {
    loadConversations: (organizationId) =>
      readings.runAnew(`newest:${organizationId}`, async () => {
        const isSameAccount = watchAccount();
        const known = new Set(get().conversations.map(({ id }) => id));
        set({ isLoadingConversations: true, loadError: null });
        try {
          const page = await apiService.call(IM.CONVERSATIONS, {
            query: { organization_id: organizationId },
          });
          if (!isSameAccount()) return;
          const { conversations } = withNewestPage(get(), organizationId, page, known);
          for (const { id } of get().conversations)
            if (!conversations.some((held) => held.id === id)) get().removeConversation(id);
          set((state) => withNewestPage(state, organizationId, page, known));
        } catch (error) {
          log.error("Failed to load conversations:", organizationId, error);
          if (isSameAccount()) set({ loadError: "loadConversationsFailed" });
        } finally {
          if (isSameAccount()) set({ isLoadingConversations: false });
        }
      }),

    loadMoreConversations: (organizationId) =>
      readings.run(`older:${organizationId}`, async () => {
        const before = get().olderConversations[organizationId];
        if (!before) return;
        const isSameAccount = watchAccount();
        const query = { organization_id: organizationId, before };
        const page = await apiService.call(IM.CONVERSATIONS, { query });
        if (isSameAccount()) set((state) => withPage(state, organizationId, page));
      }),

    async ensureConversation(conversationId) {
      const held = find(conversationId);
      if (held) return held;
      const isSameAccount = watchAccount();
      const { members, ...conversation } = await apiService.call(IM.CONVERSATION(conversationId));
      if (!isSameAccount()) return conversation;
      set((state) => ({
        ...withConversations(state, [conversation]),
        conversationMembers: { ...state.conversationMembers, [conversationId]: members },
      }));
      // it was counted among those that aren't loaded
      countLater(api, conversation.organization_id);
      return conversation;
    },

    async createConversationAndActivate({
      organizationId,
      kind,
      memberIds = [],
      externalContactIds = [],
      agents = [],
      groupName = "",
      activate = true,
      clientRequestId = newId(),
    }) {
      const [contact] = externalContactIds;
      const [member] = memberIds;
      if (kind === "dm" && !contact && !member)
        throw new Error("KivChat createConversationAndActivate requires a target user for DM");
      const { conversation_id: conversationId } = await (kind === "group"
        ? apiService.call(IM.CREATE, {
            body: {
              organization_id: organizationId,
              name: groupName.trim() || (await nameOfGroup(organizationId, memberIds, externalContactIds)),
              member_ids: [...memberIds],
              external_contact_ids: [...externalContactIds],
              agents: [...agents],
              client_request_id: clientRequestId,
            },
          })
        : apiService.call(IM.DIRECT, {
            body: {
              organization_id: organizationId,
              ...(contact ? { external_contact_id: contact } : { user_id: member! }),
            },
          }));
      await get().ensureConversation(conversationId);
      if (activate) {
        get().setCurrentConversation(conversationId);
        openMessages();
      }
      return conversationId;
    },

    setCurrentConversation(conversationId) {
      const conversation = conversationId ? find(conversationId) : undefined;
      const fits = ({ chosenByFilter, activeLabelFilters }: IMData) =>
        chosenByFilter === conversationId || (conversation && hasLabels(conversation, activeLabelFilters));
      set((state) => ({
        currentConversationId: conversationId,
        chosenByFilter: fits(state) ? conversationId : null,
        scrollTarget: null,
        ...(conversationId && { imSidebarView: "inbox" }),
        ...(conversation && {
          lastOpenedConversationIdByOrganization: {
            ...state.lastOpenedConversationIdByOrganization,
            [conversation.organization_id]: conversation.id,
          },
        }),
      }));
    },
    setImSidebarView: (imSidebarView) => set({ imSidebarView }),
    dismissLoadError: () => set({ loadError: null }),

    async changeConversation(conversationId, body) {
      const isSameAccount = watchAccount();
      const { members, ...conversation } = await apiService.call(IM.UPDATE(conversationId), {
        method: "PATCH",
        body,
      });
      if (isSameAccount())
        set((state) => ({
          ...withConversation(state, conversationId, conversation),
          conversationMembers: { ...state.conversationMembers, [conversationId]: members },
        }));
    },
    setConversationMuted: (conversationId, isMuted) => changeMine(api, conversationId, { is_muted: isMuted }),
    setConversationPinned: (conversationId, isPinned) =>
      changeMine(api, conversationId, { pinned: isPinned }),

    async clearHistory(conversationId) {
      const isSameAccount = watchAccount();
      const body = { clear_history: true } as const;
      const conversation = await apiService.call(IM.MINE(conversationId), { method: "PATCH", body });
      if (!isSameAccount()) return;
      const held = get().logs[conversationId];
      const cleared = held && clearLog(held, conversation.last_seq);
      set((state) => ({
        ...(cleared && withLog(state, conversationId, cleared)),
        pinnedMessages: without(state.pinnedMessages, conversationId),
      }));
      // the list may show an empty preview from now on, although the message is the same
      set((state) => withConversation(state, conversationId, conversation));
    },

    async leaveConversation(conversationId) {
      const me = accounts().userId();
      if (!me) return;
      await apiService.call(IM.REMOVE_MEMBER(conversationId, me), { method: "DELETE" });
      dropDrafts(conversationId);
      set(({ pending }) => ({ pending: without(pending, conversationId) }));
      get().removeConversation(conversationId);
    },

    removeConversation(conversationId) {
      const conversation = find(conversationId);
      if (conversation) void tellUnsent(conversation, get().pending[conversationId]);
      set((state) => ({
        ...WITH_CONVERSATION.reduce<Partial<IMData>>(
          (rest, name) => ({ ...rest, [name]: without(state[name] as ById<unknown>, conversationId) }),
          {},
        ),
        conversations: state.conversations.filter(({ id }) => id !== conversationId),
        lastOpenedConversationIdByOrganization: keepEntries(
          state.lastOpenedConversationIdByOrganization,
          (_organizationId, id) => id !== conversationId,
        ),
        ...(state.currentConversationId === conversationId && { currentConversationId: null }),
      }));
      dropOutbox(conversationId);
      notificationEmitter.conversationIsRead(conversationId);
      if (conversation) countLater(api, conversation.organization_id);
    },

    markAsRead(conversationId, upTo) {
      const conversation = find(conversationId);
      const seq = upTo ?? conversation?.last_seq ?? 0;
      if (!conversation || seq <= conversation.read_seq) return;
      const isAll = seq >= conversation.last_seq;
      change(conversationId, { read_seq: seq, ...(isAll && { read_counted: conversation.counted }) });
      if (isAll) notificationEmitter.conversationIsRead(conversationId);
      reportReading(api, conversationId);
    },

    async onUnreadUpdate(update) {
      const { conversation_id: conversationId, organization_id: organizationId } = update;
      if (!find(conversationId)) {
        // the list of an organisation that was never open here has nobody who looks at it, but people hear what is new
        const isNews = update.preview !== undefined && update.sender_id !== accounts().userId();
        const isListed = organizationId in get().olderConversations;
        if (isNews || isListed) await get().ensureConversation(conversationId);
        else countLater(api, organizationId);
        return;
      }
      const { counted, read_counted, message_id: seq, mention, mention_seq } = update;
      const isRead = seq !== undefined && seq <= find(conversationId)!.read_seq;
      change(conversationId, {
        counted,
        ...(isRead ? { read_counted: counted } : read_counted !== undefined && { read_counted }),
        ...lastWordsIn(update),
        ...(mention_seq !== undefined && { mention_seq }),
        ...(mention && seq !== undefined && { mention_seq: seq }),
      });
      if (find(conversationId)?.unread_count === 0) notificationEmitter.conversationIsRead(conversationId);
    },

    onNewConversation(conversation) {
      set((state) => withConversations(state, [conversation]));
      const peer = conversation.dm_peer_user_id;
      if (peer) useUserProfileCache.getState().ensureProfiles([peer]);
    },
    onConversationUpdated({ conversation_id: conversationId, ...changes }) {
      const { last_message_reference: before } = find(conversationId) ?? {};
      change(conversationId, changes);
      if (changes.last_message_reference !== undefined && before)
        notificationEmitter.lastWordsAreGone(conversationId);
      // cleared in another window, or its only message was recalled
      if (before && changes.last_message_reference === null && get().logs[conversationId]) {
        set((state) => ({ pinnedMessages: without(state.pinnedMessages, conversationId) }));
        void get().reloadMessages(conversationId);
      }
    },

    onMembershipChange({ conversation_id: conversationId, member_count }) {
      change(conversationId, { member_count });
      if (get().conversationMembers[conversationId]) void get().refreshConversationMembers(conversationId);
    },
  };
};

/** The last words as the list shows them; nothing where only the counts have changed. */
function lastWordsIn({ message_id: seq, preview, ...update }: UnreadUpdate): Partial<IMConversation> {
  if (seq === undefined || preview === undefined) return {};
  return {
    last_seq: seq,
    last_message_preview: preview,
    last_message_type: update.message_type ?? MESSAGE_TYPE.TEXT,
    last_message_card: update.message_card ?? "",
    last_message_reference: referenceTo(seq, update.message_ref ?? ""),
    last_message_at: update.last_message_at ?? new Date().toISOString(),
    last_message_sender_id: update.sender_id ?? "",
    last_message_sender_name: update.sender_name ?? "",
  };
}

/** The people in it, for a group to which nobody gave a name. */
async function nameOfGroup(
  organizationId: string,
  memberIds: readonly string[],
  contactIds: readonly string[],
): Promise<string> {
  const find = (userId: string) =>
    useOrganizationStore.getState().members.find(({ user_id }) => user_id === userId)?.user;
  if (!memberIds.every(find)) await useOrganizationStore.getState().loadMembers(organizationId);
  const outside =
    contactIds.length > 0
      ? await apiService
          .call(EXTERNAL_CONTACT.LIST, { query: { organization_id: organizationId } })
          .catch(() => undefined)
      : undefined;
  const names = [
    ...memberIds.map((id) => find(id)?.nickname || find(id)?.username),
    ...(outside?.contacts ?? [])
      .filter(({ contact_id: id }) => contactIds.includes(id))
      .map(({ display_name: name }) => name),
  ];
  await loadTexts(["kivchat"]);
  const shown = listed(names.flatMap((name) => name || []).slice(0, NAMES_OF_GROUP));
  return shown.slice(0, IM_LIMITS.name) || i18n.t("kivchat:group", "群组");
}

/** Gives somebody the words that they had written in a conversation in which they are no longer. */
async function tellUnsent({ id, name }: IMConversation, pending: readonly IMMessage[] = []): Promise<void> {
  const { content = "", editing } = imDrafts.read(id) ?? {};
  const me = accounts().userId();
  const unsent = pending.flatMap((message) => (message.sender_id === me ? message.content : []));
  const words = [...unsent, content, editing?.content ?? ""]
    .map((text) => plainContent(text).trim())
    .filter(Boolean)
    .join("\n");
  if (!words) return;
  await loadTexts(["kivchat"]);
  const title = i18n.t("kivchat:unsentThere", "你在「{{name}}」中尚未发送的内容", {
    name: name || i18n.t("kivchat:group", "群组"),
  });
  toast({ id: `im-unsent:${id}`, title, ...lostWords(words) });
}

/** What is kept of each conversation. */
const WITH_CONVERSATION = [
  "messages",
  "logs",
  "pending",
  "messageLoadingByConversation",
  "pinnedMessages",
  "typing",
  "conversationMembers",
] as const satisfies (keyof IMData)[];

/** How many messages are unread, over all conversations that aren't muted. */
export function totalsOf({ conversations, unlistedUnread }: IMData): ById<number> {
  const totals: Record<string, number> = { ...unlistedUnread };
  for (const { organization_id: id, is_muted, unread_count } of conversations)
    if (!is_muted) totals[id] = (totals[id] ?? 0) + unread_count;
  return totals;
}

async function changeMine(
  { get, set }: IMStoreApi,
  conversationId: string,
  body: { is_muted?: boolean; pinned?: boolean },
): Promise<void> {
  const before = get().conversations.find(({ id }) => id === conversationId);
  if (!before) return;
  const isSameAccount = watchAccount();
  set((state) => withConversation(state, conversationId, body));
  try {
    await apiService.call(IM.MINE(conversationId), { method: "PATCH", body });
  } catch (error) {
    const { is_muted, pinned } = before;
    if (isSameAccount()) set((state) => withConversation(state, conversationId, { is_muted, pinned }));
    throw error;
  }
}

/**
 * Conversations that the newest page should hold and doesn't are gone. What came or went after it was asked for, it may
 * not know: `knownBefore` are those of that moment.
 */
function withNewestPage(
  state: IMData,
  organizationId: string,
  asked: ConversationPage,
  knownBefore: ReadonlySet<string>,
): Page {
  const known = new Set(state.conversations.map(({ id }) => id));
  const page = {
    ...asked,
    conversations: asked.conversations.filter(({ id }) => known.has(id) || !knownBefore.has(id)),
  };
  const listed = new Set(page.conversations.map(({ id }) => id));
  const oldest = oldestOf(asked);
  const isKept = (held: IMConversation) =>
    held.organization_id !== organizationId ||
    listed.has(held.id) ||
    !knownBefore.has(held.id) ||
    (oldest !== null && !held.pinned && (held.last_message_at ?? held.created_at) <= oldest);
  const conversations = state.conversations.filter(isKept);
  return withPage({ ...state, conversations }, organizationId, page);
}

type Page = Pick<IMData, "conversations" | "olderConversations" | "unlistedUnread">;

function withPage(state: IMData, organizationId: string, page: ConversationPage): Page {
  const { conversations } = withConversations(state, page.conversations);
  return {
    conversations: conversations.toSorted(byActivity),
    olderConversations: { ...state.olderConversations, [organizationId]: oldestOf(page) },
    unlistedUnread: withTotal({ ...state, conversations }, organizationId, page.total_unread),
  };
}

/** The place from where the next page is asked for. */
function oldestOf({ conversations, has_more }: ConversationPage): string | null {
  return (has_more && conversations.findLast(({ pinned }) => !pinned)?.last_message_at) || null;
}

function withTotal(state: IMData, organizationId: string, total: number): ById<number> {
  const listed = totalsOf({ ...state, unlistedUnread: {} })[organizationId] ?? 0;
  return { ...state.unlistedUnread, [organizationId]: Math.max(0, total - listed) };
}

/** Reads the total anew, once after several changes. */
function countLater({ set }: IMStoreApi, organizationId: string): void {
  clearTimeout(reloads.get(organizationId));
  const isSameAccount = watchAccount();
  const count = async () => {
    reloads.delete(organizationId);
    const query = { organization_id: organizationId, limit: 0 };
    const { total_unread: total } = await apiService.call(IM.CONVERSATIONS, { query });
    if (isSameAccount()) set((state) => ({ unlistedUnread: withTotal(state, organizationId, total) }));
  };
  const countOrLog = () => void count().catch((error) => log.warn("Failed to load unread counts:", error));
  reloads.set(organizationId, setTimeout(countOrLog, RELOAD_MS));
}

/** Tells the server how far the person has read: at once, then with the newest state after a while. */
function reportReading(api: IMStoreApi, conversationId: string): void {
  const report = reports.get(conversationId);
  if (report?.timer) return;
  const conversation = api.get().conversations.find(({ id }) => id === conversationId);
  if (!conversation || conversation.read_seq <= (report?.told ?? 0)) return;

  const isSameAccount = watchAccount();
  const { read_seq: seq } = conversation;
  const isQuiet = isGroup(conversation) && conversation.member_count > IM_LIMITS.quietGroup;
  const next = setTimeout(
    () => {
      reports.set(conversationId, { told: reports.get(conversationId)?.told ?? 0 });
      reportReading(api, conversationId);
    },
    isQuiet ? READ_REPORT_MS.quiet : READ_REPORT_MS.usual,
  );
  reports.set(conversationId, { told: seq, timer: next });
  apiService.call(IM.READ(conversationId), { body: { seq } }).catch((error) => {
    log.error("Failed to mark as read:", conversationId, error);
    if (!isSameAccount()) return;
    // with the next one, or when the connection is back
    reports.set(conversationId, { told: 0 });
  });
}

/** What couldn't be told while the connection was away. */
export function reportReadingAgain(api: IMStoreApi): void {
  for (const conversationId of reports.keys()) reportReading(api, conversationId);
}
