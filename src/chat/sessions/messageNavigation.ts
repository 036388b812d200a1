/*
 * Brings a message into view by loading older pages until it is among the shown ones.
 * scrollToMessage opens the session where needed, has loadUpTo fill the gap, then sets the store's
 * scroll target or shows a toast. A newer request may start during the waits, so an older one
 * checks that it is still the latest before it acts.
 */
import { commitServerMerge, getMessagesEpoch } from "#src/chat/runtime/messageWriteGate.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { ApiError } from "#src/services/api.ts";
import { latestOnly } from "#src/services/flow.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { toast } from "#src/ui/toast.tsx";
import { SEARCH_PAGE } from "./constants.ts";
import { readMessages } from "./messageLoading.ts";
import { selectSession } from "./sessionCore.ts";

const log = createLogger("Chat");
const navigations = latestOnly();

export interface ScrollOptions {
  highlight?: boolean;
  /** Words to mark inside of the message. */
  highlightTerms?: readonly string[];
}

/**
 * Brings a message into view, however far up it stands, and its session with it. Says so when it isn't there. The last
 * one asked for wins.
 */
export async function scrollToMessage(
  sessionId: string,
  messageId: string,
  { highlight = true, highlightTerms = [] }: ScrollOptions = {},
): Promise<void> {
  const isLatest = navigations.start();
  try {
    const { currentSessionId, getSessionById } = useChatStore.getState();
    const spaceId = getSessionById(sessionId)?.space_id;
    if (spaceId && currentSessionId !== sessionId) await selectSession(spaceId, sessionId);
    const isFound = isLatest() && (await loadUpTo(sessionId, messageId, isLatest));
    // A request that was overtaken also has isFound false. Without this check it would claim that
    // the message is gone.
    if (!isLatest()) return;
    if (isFound)
      useChatStore
        .getState()
        .setScrollTarget(messageId, highlight, highlightTerms.length > 0 ? highlightTerms : null);
    else toast.warning(i18n.t("chat:navigate.messageNotFound", "此消息已不在对话中"));
  } catch (error) {
    log.warn("scrollToMessage failed", messageId, error);
    if (isLatest()) toast.error(i18n.t("chat:navigate.messageLoadFailed", "消息加载失败，请稍后重试"));
  }
}

/** Loads everything from the shown messages up to this one, so that the list has no hole. */
export async function loadUpTo(
  sessionId: string,
  messageId: string,
  isWanted: () => boolean,
): Promise<boolean> {
  if (has(sessionId, messageId)) return true;
  // Asked before any paging, so that a message that no longer exists doesn't make the whole
  // history load.
  if (!(await exists(sessionId, messageId))) return false;
  while (isWanted() && !has(sessionId, messageId)) {
    const { messagesBySessionId, hasMoreBySessionId, prependOlderMessages } = useChatStore.getState();
    const oldest = messagesBySessionId[sessionId]?.[0];
    if (!oldest || !hasMoreBySessionId[sessionId]) return false;
    // Read anew in each round and before the request, so that the commit is measured against the
    // list that the page was asked for. Any outcome but "committed" ends the search.
    const epoch = getMessagesEpoch(sessionId);
    const page = await readMessages(sessionId, { limit: SEARCH_PAGE, before: oldest.id });
    if (!isWanted()) return false;
    const outcome = commitServerMerge(sessionId, epoch, () =>
      prependOlderMessages(sessionId, page.messages, page.has_more),
    );
    if (outcome !== "committed") return false;
  }
  return has(sessionId, messageId);
}

const has = (sessionId: string, messageId: string) =>
  useChatStore.getState().messagesBySessionId[sessionId]?.some(({ id }) => id === messageId) === true;

async function exists(sessionId: string, messageId: string): Promise<boolean> {
  try {
    // The page itself is dropped; only whether the server finds the message matters.
    await readMessages(sessionId, { limit: 1, around: messageId });
    return true;
  } catch (error) {
    if (error instanceof ApiError && error.code === "MESSAGE_GONE") return false;
    // Other failures say nothing about the message. Thrown on, they lead to the toast about
    // loading instead of the one about a missing message.
    throw error;
  }
}
