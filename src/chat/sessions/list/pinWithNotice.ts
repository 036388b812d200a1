import type { ChatSession } from "#protocol/api/chat.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { toast } from "#src/ui/toast.tsx";
import { setSessionPinned } from "../sessionActions.ts";

/** Pins a session, or takes it down again. Says when it stayed as it was. */
export async function togglePinned({ id, is_pinned }: ChatSession): Promise<void> {
  try {
    await setSessionPinned(id, !is_pinned);
  } catch (error) {
    toast.error(failureText(error, i18n.t("chat:sessionMenu.pinFailed", "置顶状态没有更改，请重试")));
  }
}
