import { CHAT, type ChatSession } from "#protocol/api/chat.ts";
import { askAgent } from "#src/chat/runtime/elsewhere.ts";
import { copyApprovalMode } from "#src/chat/runtime/useApprovalModeStore.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { apiService } from "#src/services/api.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { SentenceError } from "#src/services/sentenceError.ts";
import { toast } from "#src/ui/toast.tsx";
import { enterChatSession } from "./enterSession.ts";

const log = createLogger("Chat");

let isForking = false;

/**
 * Goes on in a copy of the conversation, whole or up to the end of one message's turn. Files stay as they are: going back
 * over what the copy began with takes back words alone. Null when it failed, which the person has been told.
 */
export async function forkSession(
  spaceId: string,
  sessionId: string,
  messageId?: string,
): Promise<ChatSession | null> {
  if (isForking) {
    toast({ title: i18n.t("chat:session.forkInProgressToast", "正在分叉中，请稍候…") });
    return null;
  }
  isForking = true;
  try {
    // its folder, where that isn't the workspace's own, only the device with the files knows
    const forked = await askAgent(sessionId, "forkLocalSession", messageId ? { messageId } : {});
    if (!forked.success) throw new Error(`${forked.code}: ${forked.error}`);
    copyApprovalMode(sessionId, forked.session.id);
    // it says itself what keeps the person from there
    if (await enterChatSession(spaceId, forked.session.id))
      toast.success(i18n.t("chat:session.forkSuccessToast", "会话已分叉，已切换到新分支"));
    return useChatStore.getState().getSessionById(forked.session.id) ?? null;
  } catch (error) {
    log.error("a conversation was not forked", error);
    const whatFailed = i18n.t("chat:session.forkFailedToast", "分叉失败，请重试");
    toast.error(error instanceof SentenceError ? error.message : whatFailed);
    return null;
  } finally {
    isForking = false;
  }
}

/** A fork becomes a conversation like any other. */
export async function unforkSession(spaceId: string, sessionId: string): Promise<ChatSession | null> {
  try {
    const session = await apiService.call(CHAT.UNFORK(sessionId), { method: "POST" });
    const { getSessionById, upsertSessionInSpace } = useChatStore.getState();
    if (getSessionById(sessionId)) upsertSessionInSpace(spaceId, session);
    toast.success(i18n.t("chat:session.unforkSuccessToast", "已弹出为独立对话"));
    return session;
  } catch (error) {
    log.error("a fork was not made independent", error);
    toast.error(i18n.t("chat:session.unforkFailedToast", "弹出失败，请重试"));
    return null;
  }
}
