/*
 * Hands a reaction to the store and turns a failure into a toast, so callers get a promise that
 * resolves even when the store refuses.
 */
import { ApiError } from "#src/services/api.ts";
import i18n from "#src/services/i18n.ts";
import { toast } from "#src/ui/toast.tsx";
import type { IMMessage } from "../model/messages.ts";
import { useIMStore } from "../useIMStore.ts";

/** Sets one's own reaction, or takes it back. Says so when it is refused. */
export async function toggleReaction(message: IMMessage, emoji: string): Promise<void> {
  try {
    await useIMStore.getState().toggleReaction(message, emoji);
  } catch (error) {
    // Any other failure, a lost connection for example, gets the text that asks to try again.
    const isFull = error instanceof ApiError && error.code === "REACTION_LIMIT";
    toast({
      title: isFull
        ? i18n.t("kivchat:reactionLimitExceeded", "此消息的表情种类已达上限")
        : i18n.t("kivchat:reactionFailed", "表情回应失败，请稍后重试"),
      variant: "destructive",
    });
  }
}
