/*
 * Chooses one sentence by testing the possible reasons in a fixed order: the project first, then
 * whether the other person is still a member, then how the contact stands.
 */
import { useTranslation } from "react-i18next";
import type { IMConversation } from "../model/conversations.ts";
import { useExternalContacts } from "../people/externalContacts.ts";

/** Stands in the place of the field below a conversation in which nobody can write, and says why. */
export function ReadOnlyNote({ conversation }: { conversation: IMConversation }) {
  return <p className="px-5 pb-4 text-center text-muted text-pretty">{useReason(conversation)}</p>;
}

function useReason(conversation: IMConversation): string {
  const { t } = useTranslation("kivchat");
  const { space_id: projectId, is_external: isExternal, organization_id: organizationId } = conversation;
  const { dm_peer_user_id: peer, dm_peer_organization_id: peerOrganization } = conversation;
  // Hooks have to run on each render, so this one is called before the reasons are tested, also
  // where its answer isn't used.
  const { data, isPending } = useExternalContacts(isExternal ? organizationId : "");
  if (projectId) return t("projectIsArchived", "项目已归档，会话只能查看");
  // Whatever isn't "active" ends here, null included, so the contacts matter only for an active
  // peer.
  if (conversation.dm_peer_membership_status !== "active")
    return t("peerHasLeft", "对方已不在组织中，无法再发送消息");
  if (isPending) return t("checkingExternalContactRelationship", "正在确认联系人状态…");
  // Both ids have to match, so a block on the same person under another organisation doesn't
  // count.
  const isBlocked = data?.contacts.some(
    (contact) =>
      contact.is_blocked &&
      contact.peer_user_id === peer &&
      contact.peer_organization_id === peerOrganization,
  );
  return isBlocked
    ? t("blockedContactCannotMessage", "你已屏蔽此联系人，无法发消息")
    : t("removedExternalContactCannotMessage", "你们已不是联系人，无法发消息");
}
