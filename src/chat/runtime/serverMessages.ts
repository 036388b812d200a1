import type { MessagePage } from "#protocol/api/chat.ts";
import { isMessageOpen, listOpenMessages } from "./events/openMessages.ts";
import { mergeServerMessages } from "./messages/mergeMessages.ts";
import { commitServerMerge } from "./messageWriteGate.ts";
import { useChatStore } from "./useChatStore.ts";

/**
 * Writes the newest page of a session's messages into its list. `epoch` is that of the moment when the page was asked
 * for; `dropped` tells that messages were taken out meanwhile, and nothing was written.
 */
export function reconcileServerMessages(
  sessionId: string,
  epoch: number,
  page: MessagePage,
): { newCount: number; changed: boolean; dropped: boolean } {
  const { messagesBySessionId, hasMoreBySessionId, applyLoadedMessages } = useChatStore.getState();
  const local = messagesBySessionId[sessionId];
  const merged = mergeServerMessages(local ?? [], page.messages, (id) => isMessageOpen(sessionId, id));
  const outcome = commitServerMerge(sessionId, epoch, () => {
    const known = hasMoreBySessionId[sessionId];
    const hasMore = merged.startsWithPage ? page.has_more : known;
    if (merged.changed || !local || hasMore !== known)
      applyLoadedMessages(sessionId, merged.messages, hasMore);
    listOpenMessages(sessionId);
  });
  const { newCount, changed } = merged;
  return outcome === "committed"
    ? { newCount, changed, dropped: false }
    : { newCount: 0, changed: false, dropped: true };
}
