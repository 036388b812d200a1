/*
 * Pins, unpins and recalls messages through the store, and turns a refusal into a toast rather
 * than a rejected promise. Callers can therefore start these actions without waiting for them or
 * catching anything.
 */
import { failureText } from "#src/services/failureText.ts";
import { singleFlight } from "#src/services/flow.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { isFocusLost } from "#src/ui/focus.ts";
import { toast } from "#src/ui/toast.tsx";
import { focusField } from "../composer/focusField.ts";
import { getIMMessageKey, type IMMessage } from "../model/messages.ts";
import { useIMStore } from "../useIMStore.ts";

const log = createLogger("KivChat");
/**
 * Pinning and recalling share this one and use the same key for a message, so the two are not
 * independent of each other.
 */
const changes = singleFlight<void>();

/** Says so when it is refused; pressed again meanwhile, it does nothing. */
export const togglePin = (message: IMMessage): Promise<void> =>
  changes.run(getIMMessageKey(message), async () => {
    const { pinMessage, unpinMessage, loadPinnedMessages } = useIMStore.getState();
    try {
      // The direction comes from the message as it was when pressed, and the wording of a failure
      // below follows the same value.
      await (message.is_pinned ? unpinMessage : pinMessage)(message);
    } catch (error) {
      log.error("Failed to toggle pin:", error);
      const title = message.is_pinned
        ? i18n.t("kivchat:unpinFailed", "取消置顶失败")
        : i18n.t("kivchat:pinFailed", "置顶失败");
      toast({ title: failureText(error, title), variant: "destructive" });
      // After a refusal the pins shown may differ from the server's, so they are fetched again. If
      // that fails too, it is passed over, as the person has been told already.
      await loadPinnedMessages(message.conversation_id).catch(() => undefined);
    }
  });

export const recallMessage = (message: IMMessage): Promise<void> =>
  changes.run(getIMMessageKey(message), async () => {
    try {
      // Focus is looked at one frame later, when the message's buttons may have gone, and moves to
      // the field only if nothing else holds it.
      await useIMStore.getState().recallMessage(message);
      // its actions have gone with it, from which the keyboard came
      requestAnimationFrame(() => isFocusLost() && focusField());
    } catch (error) {
      log.error("Failed to recall message:", error);
      const title = i18n.t("kivchat:recallFailed", "撤回失败，请稍后重试");
      toast({ title: failureText(error, title), variant: "destructive" });
    }
  });
