import { MEMBER_ROLE } from "#protocol/api/im.ts";
import { type IMConversation, type IMConversationMember, isGroup } from "../model/conversations.ts";
import { idOfMember, isAgentMember } from "../model/members.ts";

type Place = Pick<IMConversation, "type" | "space_id" | "my_role" | "can_send">;

/** What somebody may do with another member. People of a project come and go with it. */
export function memberRights(conversation: Place, member: IMConversationMember, me: string | null) {
  const { my_role: myRole, space_id: projectId } = conversation;
  const isAgent = isAgentMember(member);
  const isOther = idOfMember(member) !== me;
  const isOpen = isGroup(conversation) && conversation.can_send;
  const isManager = myRole >= MEMBER_ROLE.ADMIN;
  return {
    canRemove:
      isOpen &&
      isOther &&
      (isAgent ? isManager || member.owner_user_id === me : isManager && !projectId && member.role < myRole),
    canHandOver: isOpen && isOther && !isAgent && !projectId && myRole === MEMBER_ROLE.OWNER,
    canRebind: isAgent && member.can_rebind === true,
  };
}

/** Name and picture are everybody's, so that only few change them. */
export const mayManage = (conversation: Place): boolean =>
  isGroup(conversation) && !conversation.space_id && conversation.my_role >= MEMBER_ROLE.ADMIN;
