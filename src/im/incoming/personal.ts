import { PROFILE_UPDATED_EVENT, type ProfileUpdatedPayload } from "#protocol/api/auth.ts";
import type { IMPublication } from "#protocol/im.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { useUserProfileCache } from "#src/accounts/userProfileCache.ts";
import { notificationEmitter } from "#src/notifications/notificationEmitter.ts";
import i18n, { loadTexts } from "#src/services/i18n.ts";
import { toast } from "#src/ui/toast.tsx";
import type { IMConversation } from "../messages.ts";
import { isConversationVisibleForRead, useIMStore } from "../useIMStore.ts";
import { log } from "./log.ts";

type Data = Record<string, unknown>;

const im = () => useIMStore.getState();
const textOf = (value: unknown): string => (typeof value === "string" ? value : "");

/** What concerns the user, wherever they are. One that can't be understood is dropped. */
export async function receivePersonalPublication(publication: IMPublication): Promise<void> {
  try {
    const { type, data } = publication;
    if (data) await REACTIONS[type]?.(data);
  } catch (error) {
    log.error("failed to process personal publication:", error);
  }
}

const REACTIONS: Record<string, ((data: Data) => void | Promise<void>) | undefined> = {
  "im.unread.update"(data) {
    const preview = textOf(data["preview"]);
    im().onUnreadUpdate(
      data["conversation_id"] as string,
      preview
        ? {
            senderId: textOf(data["sender_id"]),
            senderName: textOf(data["sender_name"]),
            preview,
            organizationId: data["organization_id"] as string | undefined,
            mention: data["mention"] === true,
          }
        : undefined,
    );
  },

  "im.conversation.new": (data) => im().onNewConversation(data as Partial<IMConversation>),
  [PROFILE_UPDATED_EVENT](data) {
    // each organisation tells of the change, with the name that the person carries there
    const { organization_id: organizationId, ...profile } = data as unknown as ProfileUpdatedPayload;
    if (organizationId === useOrganizationStore.getState().selectedOrganization?.id)
      useUserProfileCache.getState().upsertProfile(profile);
  },

  async "im.mention"(data) {
    const conversationId = data["conversation_id"] as string;
    const conversation = im().conversations.find(({ id }) => id === conversationId);
    const isBeforeTheUser = isConversationVisibleForRead(conversationId, im()) && document.hasFocus();
    if (data["is_muted"] || conversation?.is_muted || isBeforeTheUser) return;
    await loadTexts(["kivchat"]);
    notificationEmitter.imMention({
      title: `${textOf(data["sender_name"])} ${i18n.t("kivchat:mentionedYou", "提到了你")}`,
      body: textOf(data["content_preview"]),
      conversationId,
      organizationId: textOf(data["organization_id"]) || conversation?.organization_id,
    });
  },

  async "im.ai.error"({ agent_name, reason }) {
    await loadTexts(["kivchat"]);
    toast({
      title: i18n.t("kivchat:aiReplyFailed", "{{name}} 回复失败", { name: textOf(agent_name) || "AI" }),
      description: textOf(reason).trim() || undefined,
      variant: "destructive",
    });
  },

  async "im.ai.suggest_task"({ agent_name, conversation_id, message_id }) {
    await loadTexts(["kivchat"]);
    const name = textOf(agent_name) || "AI";
    toast({
      title: i18n.t("kivchat:aiSuggestTaskTitle", "建议交给 Agent 单独处理"),
      description: i18n.t(
        "kivchat:aiSuggestTaskDescription",
        "{{name}} 认为这条请求更适合单独处理，请在频道消息上点击「询问 Agent」。",
        { name },
      ),
    });
    const conversationId = textOf(conversation_id);
    if (!conversationId) return;
    if (typeof message_id === "number" && message_id > 0) im().navigateToMessage(conversationId, message_id);
    else im().setCurrentConversation(conversationId);
  },
};
