/*
 * Delivers a turn to its conversation and makes that conversation first if there is none. A turn
 * that rewrites an older message rewinds the conversation before anything is sent, and a refusal
 * at either step ends the sending with a reason. For a new task, the draft's belongings move to
 * the conversation's scope key before the turn goes out. The stores are read again after each wait
 * that matters, because the person can write, switch or begin another task in the meantime.
 */
import { changeComposer, composerContent, parted } from "#src/chat/runtime/composerState.ts";
import type { SendResult, Turn } from "#src/chat/runtime/types.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { reviveSession } from "#src/chat/sessions/archiveSession.ts";
import { ensureSessionForSpace, showSession } from "#src/chat/sessions/sessionCore.ts";
import { newTasksAsked } from "#src/chat/sessions/newTask.ts";
import { requestRewindPreview } from "#src/chat/sessions/timeline.ts";
import { useDraftMessageStore } from "#src/chat/sessions/useDraftMessageStore.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { conversationScopeKey } from "#src/shell/conversationScopes.ts";
import { tabScope } from "#src/shell/useSpaceContextTabsStore.ts";
import { toast } from "#src/ui/toast.tsx";
import { canBeginIn, sendMessage } from "./sendMessage.ts";
import { syncContext } from "../syncContext.ts";
import type { ComposerPlace } from "../composer.tsx";
import { rehomeDraftScopeResources } from "./rehomeDraftScopeResources.ts";

const log = createLogger("SendMessage");

/** Sends to the conversation on screen. The first message of a new task makes a conversation of it. */
export async function sendTurn(place: ComposerPlace, turn: Turn): Promise<SendResult> {
  const sessionId = place.sessionId ?? (await ensureSessionForSend(place));
  if (!sessionId) return { accepted: false, reason: "no_session" };
  // The rewind has to succeed first, or the new words would follow the old message instead of
  // replacing it.
  if (turn.rewrites && !(await goBackTo(turn.rewrites, sessionId)))
    return { accepted: false, reason: "not_rewound" };
  // The tabs are read under the conversation's key, which works for a new task only because its
  // draft has been moved there by now. The sync isn't awaited, so the message doesn't wait for it.
  void syncContext(sessionId, place.spaceId, tabScope(conversationScopeKey(sessionId)));
  const result = await sendMessage(sessionId, turn);
  if (result.accepted) void reviveSession(sessionId);
  return result;
}

/** Whatever becomes of the new words: the old message has gone then, and isn't taken back twice. */
async function goBackTo(messageId: string, sessionId: string): Promise<boolean> {
  const request = { sessionId, targetMessageId: messageId, keep: "before", intent: "edit" } as const;
  const isBack = await requestRewindPreview(request);
  const isThere = useChatStore.getState().messagesBySessionId[sessionId]?.some(({ id }) => id === messageId);
  // If the rewind fails but the old message is gone, the mark is cleared and this sending still
  // ends; the next one then goes without a rewind. If the message is still there, the mark stays
  // and the next try asks again. A session without a loaded list counts as gone.
  if (isBack || !isThere) changeComposer(conversationScopeKey(sessionId), { rewrites: null });
  return isBack;
}

async function ensureSessionForSend({
  spaceId,
  organizationId,
  scopeKey,
}: ComposerPlace): Promise<string | null> {
  const { executionWorkspaceId = spaceId } = useDraftMessageStore.getState().draftMessages[scopeKey] ?? {};
  // Checked before a session is asked for, so that a refusal here doesn't leave an empty
  // conversation behind.
  if (!canBeginIn(executionWorkspaceId)) return null;
  // Count and expert are taken before the wait. Compared afterwards, the count tells whether
  // another task was begun; the expert is the one that the sent message had, whatever the composer
  // holds by then.
  const asked = newTasksAsked(spaceId);
  const { expert } = composerContent(scopeKey);
  let sessionId: string;
  try {
    ({ sessionId } = await ensureSessionForSpace(spaceId, organizationId));
  } catch (error) {
    log.error("a conversation could not begin", error);
    toast.error(failureText(error, i18n.t("chat:errors.draftMessageCommitFailed", "发送前准备失败，请重试")));
    return null;
  }
  const rehome = () => rehomeDraftScopeResources(scopeKey, conversationScopeKey(sessionId));
  if (asked !== newTasksAsked(spaceId)) {
    // the person has begun another task meanwhile, for which they write now
    const { sent, next } = parted(composerContent(scopeKey), expert);
    // The order matters, as `rehome` works on the scope as a whole: first only the sent part
    // stands in the draft, then that is moved, then the new task's part is put back. The new
    // conversation isn't shown, because the person is busy with the other task.
    changeComposer(scopeKey, sent);
    rehome();
    changeComposer(scopeKey, next);
    return sessionId;
  }
  rehome();
  // somebody who has opened another conversation meanwhile stays there
  if (!useChatStore.getState().currentSessionIdBySpaceId[spaceId]) showSession(spaceId, sessionId);
  return sessionId;
}
