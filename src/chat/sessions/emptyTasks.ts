import { CHAT, type ChatSession, isActiveRun } from "#protocol/api/chat.ts";
import { norvane } from "#src/bridge/host.ts";
import { composerContent, moveComposer } from "#src/chat/runtime/composerState.ts";
import { useSharedSessionAccessStore } from "#src/chat/runtime/sharedSessionAccess.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { getGateway } from "#src/realtime/gateway.ts";
import { apiService } from "#src/services/api.ts";
import { createLogger } from "#src/services/log.ts";
import { watchAccount } from "#src/services/watchAccount.ts";
import { conversationScopeKey, draftScopeKey } from "#src/shell/conversationScopes.ts";
import { useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { deleteSessionPermanently } from "./archiveSession.ts";

const log = createLogger("Chat");

/**
 * A window that ends in the moment of the first message leaves a task without one, and so does whoever takes that back.
 * Once its person is elsewhere it goes, and what they have written there stands in the new task.
 */
export function followEmptyTasks(): void {
  const left = new Set<string>();
  useChatStore.subscribe(({ currentSessionId: next }, { currentSessionId: before }) => {
    if (next === before) return;
    if (next) left.delete(next);
    if (!before || isAtWork(before)) return;
    left.add(before);
    void discardIfEmpty(before);
  });
  // who stops an agent and is gone at once is faster than the word that their message was taken back
  getGateway().on("chat.session.title_updated", ({ session_id, title_is_default }) => {
    if (title_is_default && left.delete(session_id)) void discardIfEmpty(session_id);
  });
}

async function discardIfEmpty(sessionId: string): Promise<void> {
  // how many messages there are, the list here may have from before one was taken back
  if (!useChatStore.getState().getSessionById(sessionId)?.title_is_default) return;
  const isSameAccount = watchAccount();
  try {
    // whoever knows of a message or of an agent at work has the last word
    const [session, { rewinds }, engine] = await Promise.all([
      apiService.call(CHAT.SESSION(sessionId)),
      apiService.call(CHAT.REWINDS(sessionId)),
      norvane()?.agentEngine?.getState?.({ sessionId }),
    ]);
    const isBack = useChatStore.getState().currentSessionId === sessionId;
    // what was taken back by going back can be had again
    if (
      !isSameAccount() ||
      isBack ||
      rewinds.length > 0 ||
      engine?.busy ||
      !isUntouched(session) ||
      isAtWork(sessionId)
    )
      return;
    const [from, to] = [conversationScopeKey(sessionId), draftScopeKey(session.space_id)];
    moveComposer(from, to);
    useSpaceContextTabsStore.getState().rehomeScopeTabs(from, to);
    await deleteSessionPermanently(session.space_id, sessionId);
  } catch (error) {
    log.warn("an empty task stays", sessionId.slice(0, 8), error);
  }
}

/** Whether nobody has said anything in a session, or named it. */
const isUntouched = (session: ChatSession): boolean =>
  session.message_count === 0 &&
  !(session.run_state && isActiveRun(session.run_state)) &&
  session.title_is_default &&
  !session.is_pinned &&
  !session.forked_from_id &&
  session.status === "active";

/** Whether an agent works in a session, of which the server may not know yet. */
const isAtWork = (sessionId: string): boolean =>
  composerContent(conversationScopeKey(sessionId)).attempt?.isOpen === true ||
  (useChatStore.getState().messagesBySessionId[sessionId]?.length ?? 0) > 0 ||
  sessionId in useSharedSessionAccessStore.getState().bySessionId;
