/*
 * Archives a session behind a toast that offers to undo it, and restores one with a notice of the
 * outcome. Sharing is ended first, then the session is archived, then a timer and the toast start
 * with the same duration. Either the undo action stops the timer, or the timer lets the store
 * forget the session.
 */
import type { ChatSession } from "#protocol/api/chat.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { toast, ToastAction } from "#src/ui/toast.tsx";
import { deleteSession, restoreSession } from "./archiveSession.ts";
import { ARCHIVE_UNDO_MS } from "./constants.ts";
import { enterChatSession } from "./enterSession.ts";
import { endSharing } from "./share/endSharing.ts";

/**
 * Archives a session and offers to bring it back, onto the screen too if it was there. Says what went wrong.
 */
export async function archiveSessionWithUndo(session: ChatSession): Promise<void> {
  const { id, space_id, title } = session;
  // Read before archiving, because that moves the screen on to another session or a new task.
  const wasOnScreen = shownSessionId() === id;
  try {
    // A falsy answer ends it here without a toast, and the session isn't archived.
    if (!(await endSharing(session))) return;
    await deleteSession(space_id, id);
  } catch (error) {
    const text = i18n.t("chat:session.archiveFailed", "归档失败，请重试");
    toast.error(text, { description: failureText(error, text) });
    return;
  }
  const timer = setTimeout(() => {
    // The session may have come back by another way than this toast; then it must not be
    // forgotten.
    const isBack = useChatStore.getState().getSessionById(id) !== undefined;
    if (!isBack) useChatStore.getState().forgetSessions([id]);
  }, ARCHIVE_UNDO_MS);
  // What took the session's place. Undo compares it with the screen later, so somebody who has
  // moved on meanwhile isn't pulled back.
  const shownInstead = shownSessionId();
  const undo = async () => {
    clearTimeout(timer);
    const isBack = await restoreWithNotice(space_id, id);
    if (isBack && wasOnScreen && shownSessionId() === shownInstead) await enterChatSession(space_id, id);
  };
  toast.success(
    i18n.t(
      "chat:session.archiveSuccessToast",
      "「{{title}}」已归档，可在「设置 → 归档对话」中恢复或彻底删除",
      {
        title: title || i18n.t("chat:panel.newChat", "新任务"),
      },
    ),
    {
      duration: ARCHIVE_UNDO_MS,
      action: (
        <ToastAction
          altText={i18n.t("chat:session.restoreArchivedActionAlt", "恢复对话")}
          onClick={() => void undo()}
        >
          {i18n.t("chat:session.restoreArchivedAction", "恢复")}
        </ToastAction>
      ),
    },
  );
}

const shownSessionId = () => useChatStore.getState().currentSessionId;

/** Brings a session back, and says whether that worked. */
export async function restoreWithNotice(spaceId: string, sessionId: string): Promise<boolean> {
  try {
    await restoreSession(spaceId, sessionId);
    toast.success(i18n.t("chat:session.restoreSuccess", "已恢复对话"));
    // Failures become false instead of an exception, so callers need no catch of their own.
    return true;
  } catch (error) {
    toast.error(failureText(error, i18n.t("chat:session.restoreFailed", "恢复失败，请重试")));
    return false;
  }
}
