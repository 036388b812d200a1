import i18n, { loadTexts } from "#src/services/i18n.ts";
import { toast } from "#src/ui/toast.tsx";
import { useIMStore } from "../useIMStore.ts";

/** Opens the conversation at this message, however far back it lies, and says so when it isn't there any more. */
export async function jumpToMessage(conversationId: string, messageId: number): Promise<void> {
  if (await useIMStore.getState().navigateToMessage(conversationId, messageId)) return;
  // somebody has gone on to another conversation meanwhile
  if (useIMStore.getState().currentConversationId !== conversationId) return;
  await loadTexts(["kivchat"]);
  toast({
    title: i18n.t("kivchat:searchMessageLocateFailed", "定位目标消息失败，请稍后重试"),
    variant: "destructive",
  });
}
