import { create } from "zustand";
import { CHAT, type MessagePage, type MessageQuery } from "#protocol/api/chat.ts";
import { subagentOf } from "#protocol/agent/subagents.ts";
import { norvane } from "#src/bridge/host.ts";
import { commitServerMerge, getMessagesEpoch, removeMessages } from "#src/chat/runtime/messageWriteGate.ts";
import { isSessionBusy } from "#src/chat/runtime/runState.ts";
import { reconcileServerMessages } from "#src/chat/runtime/serverMessages.ts";
import { reconcileSessionMessages } from "#src/chat/runtime/sessionMessages.ts";
import { applyStoredInteraction } from "#src/chat/runtime/sessionQuestions.ts";
import { useSharedSessionAccessStore } from "#src/chat/runtime/sharedSessionAccess.ts";
import { fetchSubagentMessages } from "#src/chat/runtime/subagents.ts";
import type { ChatMessage } from "#src/chat/runtime/types.ts";
import { useBillingStore } from "#src/chat/runtime/useBillingStore.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { apiService } from "#src/services/api.ts";
import { singleFlight } from "#src/services/flow.ts";
import { createLogger } from "#src/services/log.ts";
import { registerStoreReset } from "#src/services/resets.ts";
import { watchAccount } from "#src/services/watchAccount.ts";
import { FIRST_PAGE, OLDER_PAGE } from "./constants.ts";
import { forgetSession, isUnauthorizedSessionError } from "./forgetSession.ts";
import { generateTitle } from "./sessionActions.ts";

const log = createLogger("Chat");
const loads = singleFlight<void>();

/** Sessions whose messages could not be loaded, while the window has none of them. */
export const useMessageLoadStore = create<{ failedSessionIds: readonly string[] }>()(() => ({
  failedSessionIds: [],
}));
registerStoreReset("message-loads", useMessageLoadStore);

/**
 * The messages of a session that is opened: as this computer keeps them, then as the server does. Fails with the
 * server's refusal when the session is gone.
 */
export function loadSessionMessages(sessionId: string): Promise<void> {
  return loads.run(sessionId, async () => {
    const isSameAccount = watchAccount();
    const isLoaded = () => Boolean(useChatStore.getState().messagesBySessionId[sessionId]);
    noteFailure(sessionId, false);
    if (!isLoaded()) await showKeptMessages(sessionId);
    try {
      await reconcileSessionMessages(sessionId, { force: true, reason: "opened" });
      // the window that sent the first message may have ended before it asked for a name
      if (isSameAccount() && useChatStore.getState().getSessionById(sessionId)?.title_is_default)
        generateTitle(sessionId);
    } catch (error) {
      if (isUnauthorizedSessionError(error)) throw error;
      log.warn("messages could not be loaded", sessionId.slice(0, 8), error);
      if (isSameAccount() && !isLoaded()) noteFailure(sessionId, true);
    }
  });
}

function noteFailure(sessionId: string, hasFailed: boolean): void {
  useMessageLoadStore.setState(({ failedSessionIds }) => {
    const others = failedSessionIds.filter((id) => id !== sessionId);
    return { failedSessionIds: hasFailed ? [...others, sessionId] : others };
  });
}

/** The newest page, merged into what the window shows. */
export async function fetchLatestMessages(sessionId: string) {
  if (subagentOf(sessionId)) return fetchSubagentMessages(sessionId);
  const isSameAccount = watchAccount();
  const epoch = getMessagesEpoch(sessionId);
  try {
    const page = await readMessages(sessionId, { limit: FIRST_PAGE });
    if (!isSameAccount()) return { newCount: 0, changed: false };
    const { dropped, ...result } = reconcileServerMessages(sessionId, epoch, page);
    if (dropped) throw new Error("messages were taken out meanwhile");
    await dropWithdrawn(sessionId, page);
    restoreHitlPanelsFromMessages(sessionId, page);
    return result;
  } catch (error) {
    if (isUnauthorizedSessionError(error) && isSameAccount()) forgetSession(sessionId);
    throw error;
  }
}

/**
 * Loads a session's messages as the server has them, and no others: some were taken back, or came again. Those that are
 * only now being sent stay. Never fails: the next look at the session asks again.
 */
export async function reloadMessages(sessionId: string): Promise<void> {
  const before = useChatStore.getState().messagesBySessionId[sessionId];
  if (!before) return;
  const isSameAccount = watchAccount();
  try {
    const page = await readMessages(sessionId, { limit: FIRST_PAGE });
    if (!isSameAccount()) return;
    const gone = lackingIn(page, before);
    if (gone.length > 0) removeMessages(sessionId, gone, "no longer on the server");
    reconcileServerMessages(sessionId, getMessagesEpoch(sessionId), page);
  } catch (error) {
    log.warn("messages could not be read anew", sessionId.slice(0, 8), error);
  }
}

/** Messages that the newest page would have, if the server had them. */
function lackingIn(page: MessagePage, shown: readonly ChatMessage[]): string[] {
  const known = new Set(page.messages.map(({ id }) => id));
  const first = shown.findIndex(({ id }) => known.has(id));
  return shown
    .slice(Math.max(first, 0))
    .filter(({ id, sendStatus = "sent" }) => !known.has(id) && sendStatus === "sent")
    .map(({ id }) => id);
}

/**
 * Drops messages that the server no longer has. What it lacks may only not have reached it yet, or was taken back on
 * another device while this one was away: the host finds out.
 */
async function dropWithdrawn(sessionId: string, page: MessagePage): Promise<void> {
  const lacking = lackingIn(page, useChatStore.getState().messagesBySessionId[sessionId] ?? []);
  if (lacking.length === 0 || isSessionBusy(sessionId)) return;
  const kept = await readKept(sessionId, { limit: page.messages.length + lacking.length, isLevel: true });
  const gone = lacking.filter((id) => !kept?.messages.some((message) => message.id === id));
  if (kept?.exists && gone.length > 0) removeMessages(sessionId, gone, "taken back elsewhere");
}

/** The page before the oldest message that is shown. Never fails: whoever scrolls up again tries again. */
export async function loadMoreMessages(sessionId: string): Promise<void> {
  const { messagesBySessionId, hasMoreBySessionId, isLoadingMoreBySessionId, setLoadingMore } =
    useChatStore.getState();
  const oldest = messagesBySessionId[sessionId]?.[0];
  if (!oldest || !hasMoreBySessionId[sessionId] || isLoadingMoreBySessionId[sessionId]) return;

  const isSameAccount = watchAccount();
  const epoch = getMessagesEpoch(sessionId);
  setLoadingMore(sessionId, true);
  try {
    const page = await readMessages(sessionId, { limit: OLDER_PAGE, before: oldest.id }).catch(
      async (error) => {
        const kept = await readKeptBefore(sessionId, oldest.id);
        if (!kept) throw error;
        return kept;
      },
    );
    if (!isSameAccount()) return;
    commitServerMerge(sessionId, epoch, () =>
      useChatStore.getState().prependOlderMessages(sessionId, page.messages, page.has_more),
    );
  } catch (error) {
    log.warn("older messages could not be loaded", sessionId.slice(0, 8), error);
  } finally {
    if (isSameAccount()) setLoadingMore(sessionId, false);
  }
}

export async function readMessages(sessionId: string, query: MessageQuery): Promise<MessagePage> {
  const access = useSharedSessionAccessStore.getState().bySessionId[sessionId];
  const page = await apiService.call(CHAT.MESSAGES(sessionId), {
    query: { ...query, ...(access?.role === "grantee" && { share_id: access.shareId }) },
  });
  useBillingStore.getState().setShowPerMessageCost(page.show_per_message_cost === true);
  return page;
}

/** Shows what the host has on its disk: that is there at once, also without a connection. */
async function showKeptMessages(sessionId: string): Promise<void> {
  const epoch = getMessagesEpoch(sessionId);
  const { messages, hasEarlier = false } = (await readKept(sessionId, { limit: FIRST_PAGE })) ?? {
    messages: [],
  };
  if (messages.length > 0)
    reconcileServerMessages(sessionId, epoch, { messages, has_more: hasEarlier, total: messages.length });
}

/** Reads earlier messages from the host's disk, on which people read on without a connection. */
async function readKeptBefore(
  sessionId: string,
  messageId: string,
): Promise<Pick<MessagePage, "messages" | "has_more"> | undefined> {
  const shown = useChatStore.getState().messagesBySessionId[sessionId]?.length ?? 0;
  const { messages = [], hasEarlier = false } =
    (await readKept(sessionId, { limit: shown + OLDER_PAGE })) ?? {};
  const place = messages.findIndex(({ id }) => id === messageId);
  return place > 0 ? { messages: messages.slice(0, place), has_more: hasEarlier } : undefined;
}

/** Nothing where the host can't be asked, or for an account that has ended meanwhile. */
async function readKept(sessionId: string, options: { limit: number; isLevel?: boolean }) {
  const organizationId = useChatStore.getState().getSessionById(sessionId)?.organization_id;
  const readTranscript = norvane()?.agentEngine?.readTranscript;
  if (!organizationId || !readTranscript) return undefined;
  const isSameAccount = watchAccount();
  try {
    const kept = await readTranscript({ sessionId, organizationId, ...options });
    return isSameAccount() ? kept : undefined;
  } catch (error) {
    log.warn("the host's copy of a session could not be read", sessionId.slice(0, 8), error);
    return undefined;
  }
}

/** Brings back what an agent has asked while no window heard it. */
function restoreHitlPanelsFromMessages(sessionId: string, { messages }: MessagePage): void {
  for (const { metadata } of messages) if (metadata?.hitl) applyStoredInteraction(sessionId, metadata.hitl);
}
