import { type ChatGatewayEvents, isActiveRun } from "#protocol/api/chat.ts";
import { getGateway } from "#src/realtime/gateway.ts";
import { forgetComposer, moveComposer } from "#src/chat/runtime/composerState.ts";
import { isSessionBusy, projectionOf } from "#src/chat/runtime/runState.ts";
import { reconcileSharedMessageEdit } from "#src/chat/runtime/guestSessions.ts";
import { applySessionRunStateEvent } from "#src/chat/runtime/serverRunState.ts";
import { applySessionModelEvent } from "#src/chat/runtime/sessionModel.ts";
import { reconcileSessionMessages } from "#src/chat/runtime/sessionMessages.ts";
import { unseenEndOf } from "#src/chat/runtime/sessionRecord.ts";
import { stopAgents } from "#src/chat/runtime/stopAgents.ts";
import { hearRun } from "#src/chat/runtime/sessionStreams.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { notificationEmitter } from "#src/notifications/notificationEmitter.ts";
import i18n from "#src/services/i18n.ts";
import { conversationScopeKey, draftScopeKey } from "#src/shell/conversationScopes.ts";
import { useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { toast } from "#src/ui/toast.tsx";
import { MESSAGES_SETTLE_MS, WORDS_SAVED_MS } from "./constants.ts";
import { isArchiving } from "./archive/pendingArchives.ts";
import { forgetSession } from "./forgetSession.ts";
import { noteListChange } from "./lists/listChanges.ts";
import { reloadMessages } from "./messageLoading.ts";
import { nameAnew } from "./sessionActions.ts";
import { startDraftSessionForSpace } from "./sessionCore.ts";
import { tellRunEnd } from "./runNotices.ts";
import { applyTitle, refreshSession } from "./sessionLists.ts";
import { goingMessages } from "./timeline/goingMessages.ts";
import { readBroughtBack } from "./timeline/rewind.ts";

/** Keeps lists and open sessions as the person's other windows and devices leave them. */
export function followServer(): void {
  const gateway = getGateway();
  gateway.on("chat.session.changed", applyChange);
  gateway.on("chat.session.messages_updated", ({ session_id, edited_message_id: editedId }) =>
    editedId ? reconcileSharedMessageEdit(session_id, editedId) : readNewMessages(session_id),
  );
  gateway.on("chat.session.rewound", followRewind);
  gateway.on("chat.session.title_updated", ({ session_id, title, title_is_default }) => {
    void applyTitle(session_id, title, title_is_default);
    // another message may have waited behind the one that it was named after
    if (title_is_default) setTimeout(nameAnew, MESSAGES_SETTLE_MS, session_id);
  });
  gateway.on("chat.session.model_updated", ({ session_id, ...model }) =>
    applySessionModelEvent(session_id, model),
  );
  gateway.on("chat.session.run_state.updated", ({ session_id, run_state, is_automated }) => {
    // no list shows it, and its automation tells the person
    if (is_automated && useChatStore.getState().currentSessionId !== session_id) return;
    const isNews = applySessionRunStateEvent(session_id, run_state);
    // the session's record may have come first
    void tellRunEnd(session_id, run_state);
    if (!isNews) return;
    if (isActiveRun(run_state)) void hearRun(session_id);
    void refreshSession(session_id);
  });
}

let reading: ReturnType<typeof setTimeout> | undefined;

/**
 * An agent on another device, or one that a crash has cut off, is read of here. Of those at work on this computer the
 * window hears each word, and a conversation that isn't on screen is read when it is opened.
 */
function readNewMessages(sessionId: string): void {
  if (useChatStore.getState().currentSessionId !== sessionId || projectionOf(sessionId)?.runtimeBusy) return;
  clearTimeout(reading);
  reading = setTimeout(() => {
    void reconcileSessionMessages(sessionId, { force: true, silentOnError: true, reason: "told-by-server" });
  }, MESSAGES_SETTLE_MS);
}

/** Done in another window or on another device. Where this one's agent is at work again, the host has told it all. */
function followRewind({ session_id, ...rewind }: ChatGatewayEvents["chat.session.rewound"]): void {
  const { target_message_id, keep, is_undone } = rewind;
  const messages = useChatStore.getState().messagesBySessionId[session_id];
  if (!messages || isSessionBusy(session_id)) return;
  if (is_undone) void readBroughtBack(session_id);
  else if (goingMessages(messages, target_message_id, keep).length > 0) void reloadMessages(session_id);
}

function applyChange({ session_id, space_id, action }: ChatGatewayEvents["chat.session.changed"]): void {
  // what this window does itself comes back to it as well
  if (isArchiving(session_id)) return;
  if (action !== "deleted") {
    void refreshSession(session_id).then(() => {
      const session = useChatStore.getState().getSessionById(session_id);
      // perhaps the person has just read it elsewhere; of a failed run nobody notes that
      const isFailed = session?.run_state?.status === "failed";
      if (session && !isFailed && !unseenEndOf(session)) notificationEmitter.agentEndIsOld(session_id);
    });
    return;
  }
  stopAgents([session_id]);
  const wasOnScreen = useChatStore.getState().currentSessionId === session_id;
  noteListChange();
  forgetSession(session_id);
  const scopeKey = conversationScopeKey(session_id);
  useSpaceContextTabsStore.getState().clearSpaceTabs(scopeKey);
  if (!wasOnScreen) {
    // somebody may be writing in it in another window, which hears of this only now
    setTimeout(forgetComposer, WORDS_SAVED_MS, scopeKey);
    return;
  }
  // whoever was writing in it can still use the words
  moveComposer(scopeKey, draftScopeKey(space_id));
  startDraftSessionForSpace(space_id, true);
  toast.info(i18n.t("chat:session.deletedElsewhere", "此对话已在其他窗口或设备上删除"));
}
