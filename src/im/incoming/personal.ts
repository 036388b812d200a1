import { PROFILE_UPDATED_EVENT, type ProfileUpdatedPayload } from "#protocol/api/auth.ts";
import type { PersonalIMEvents } from "#protocol/api/im.ts";
import type { IMPublication } from "#protocol/im.ts";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { useUserProfileCache } from "#src/accounts/userProfileCache.ts";
import { accounts } from "#src/services/accountsPort.ts";
import i18n, { loadTexts } from "#src/services/i18n.ts";
import { tellProjectGone } from "#src/spaces/useProjectStore.ts";
import { toast } from "#src/ui/toast.tsx";
import { openConversationOrTell } from "../openMessages.ts";
import { reloadExternalContacts } from "../people/externalContacts.ts";
import { useIMStore } from "../useIMStore.ts";
import { log } from "./log.ts";
import { settleMention, notifyUnreadIMUpdate } from "./notices.ts";

const im = useIMStore.getState;

/** What concerns the user, wherever they are. One that can't be understood is dropped. */
export async function handlePersonalPublication(publication: IMPublication): Promise<void> {
  try {
    const { type, data } = publication;
    const react = REACTIONS[type as keyof PersonalIMEvents] as ((data: unknown) => unknown) | undefined;
    if (data) await react?.(data);
  } catch (error) {
    log.error("failed to process personal publication:", error);
  }
}

const REACTIONS: {
  [Type in keyof PersonalIMEvents]: (data: PersonalIMEvents[Type]) => unknown;
} & Record<typeof PROFILE_UPDATED_EVENT, (data: ProfileUpdatedPayload) => void> = {
  async "im.unread.update"(update) {
    await im().onUnreadUpdate(update);
    await notifyUnreadIMUpdate(update);
  },
  "im.mention": settleMention,
  "im.conversation.new": (conversation) => im().onNewConversation(conversation),
  "im.conversation.updated": (update) => im().onConversationUpdated(update),
  "im.contacts.changed": reloadExternalContacts,
  "im.member.joined": (change) => im().onMembershipChange(change),

  async "im.ai.suggest_task"({ agent_name, conversation_id: conversationId, message_id: messageId }) {
    await loadTexts(["kivchat"]);
    toast({
      title: i18n.t("kivchat:aiSuggestTaskTitle", "建议交给 Agent 单独处理"),
      description: i18n.t(
        "kivchat:aiSuggestTaskDescription",
        "{{name}} 认为这条请求更适合单独处理，请在频道消息上点击「询问 Agent」。",
        { name: agent_name || "AI" },
      ),
      // whoever has gone on to something else decides by themselves when to look
      action: {
        label: i18n.t("kivchat:viewMessage", "查看消息"),
        onClick: () => void openConversationOrTell(conversationId, messageId),
      },
    });
  },

  async "im.member.left"(change) {
    const { conversation_id: conversationId, user_id } = change;
    if (user_id !== accounts().userId()) return im().onMembershipChange(change);
    const conversation = im().conversations.find(({ id }) => id === conversationId);
    // whoever leaves by themselves has taken it away already
    if (!conversation) return;
    im().removeConversation(conversationId);
    const { space_id: projectId, space_name: name } = conversation;
    await loadTexts([projectId ? "project" : "kivchat"]);
    if (projectId) return tellProjectGone({ id: projectId, name });
    const title = i18n.t("kivchat:removedFromGroup", "你已不在此群聊中");
    toast({ title, ...(conversation.name && { description: conversation.name }) });
  },

  [PROFILE_UPDATED_EVENT]({ organization_id: organizationId, ...profile }) {
    const { user, followProfile } = useAuthStore.getState();
    if (profile.id === user?.id) void followProfile(profile.revision);
    // each organisation tells of the change, with the name that the person carries there
    const { selectedOrganization, applyMemberProfile } = useOrganizationStore.getState();
    if (organizationId !== selectedOrganization?.id) return;
    useUserProfileCache.getState().upsertProfile(profile);
    applyMemberProfile(profile);
  },
};
