/*
 * Asks the person whether the work on another device should move here, and if so asks the server
 * for it. The caller gets true only after the server call has succeeded.
 */
import { CHAT } from "#protocol/api/chat.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { notify } from "#src/ui/notify.ts";
import { toast } from "#src/ui/toast.tsx";

/** An agent works in the conversation on another device. False: the person leaves it to that. */
export async function offerToTakeOver(sessionId: string): Promise<boolean> {
  const isWanted = await notify.confirm({
    title: i18n.t("chat:takeOver.title", "在这里继续？"),
    description: i18n.t(
      "chat:takeOver.description",
      "另一台设备上的 Agent 正在此对话中工作。它会在那里停止，然后在这里处理你的消息。",
    ),
    confirmLabel: i18n.t("chat:takeOver.confirm", "在这里继续"),
  });
  return isWanted && takeOver(sessionId);
}

async function takeOver(sessionId: string): Promise<boolean> {
  try {
    await apiService.call(CHAT.TAKE_OVER(sessionId), { method: "POST" });
    return true;
  } catch (error) {
    // The failure is told here and then returned as false, just like a "no" in the dialog, so the
    // caller can't tell the two apart and needn't report anything.
    toast.error(failureText(error, i18n.t("chat:input.stopFailed", "停止失败，请重试")));
    return false;
  }
}
