import { useTranslation } from "react-i18next";
import { createLogger } from "#src/services/log.ts";
import { toastFailure } from "#src/ui/failureToast.ts";
import { toast } from "#src/ui/toast.tsx";
import type { IMConversation } from "../model/conversations.ts";
import { useIMStore } from "../useIMStore.ts";

const log = createLogger("KivChat");

/** What people set for themselves in a conversation. Each says by itself when it didn't work, and answers whether it did. */
export function useOwnActions({ id, labels }: Pick<IMConversation, "id" | "labels">) {
  const { t } = useTranslation("kivchat");
  const im = useIMStore.getState();

  async function attempt(work: Promise<unknown>, whatFailed: string): Promise<boolean> {
    try {
      await work;
      return true;
    } catch (error) {
      log.error("a conversation's setting could not be changed:", id, error);
      toastFailure(error, whatFailed);
      return false;
    }
  }

  return {
    setMuted: (isMuted: boolean) =>
      attempt(im.setConversationMuted(id, isMuted), t("muteFailed", "更改免打扰设置失败，请稍后重试")),
    setPinned: (isPinned: boolean) =>
      attempt(im.setConversationPinned(id, isPinned), t("pinFailed", "置顶失败")),
    toggleLabel(labelId: string) {
      const isOn = labels.some((label) => label.id === labelId);
      return isOn
        ? attempt(
            im.removeLabelFromConversation(id, labelId),
            t("labelRemoveFailed", "移除标签失败，请稍后重试"),
          )
        : attempt(im.addLabelsToConversation(id, [labelId]), t("labelAddFailed", "添加标签失败，请稍后重试"));
    },
    async clearHistory() {
      const isDone = await attempt(
        im.clearHistory(id),
        t("clearHistoryFailed", "清空消息记录失败，请稍后重试"),
      );
      if (isDone) toast.success(t("clearHistoryDone", "消息记录已清空"));
      return isDone;
    },
    async leave() {
      const isDone = await attempt(
        im.leaveConversation(id),
        t("leaveGroupFailed", "退出群组失败，请稍后重试"),
      );
      if (isDone) toast.success(t("leaveGroupDone", "已退出群组"));
      return isDone;
    },
  };
}
