import { IM_LIMITS, MEMBER_ROLE, type MessageMentions } from "#protocol/api/im.ts";
import { type IMConversation, type IMConversationMember, isGroup } from "../model/conversations.ts";
import { resolveMessageMentions } from "../model/mentions.ts";

/** Whether this person may call everybody: in large groups only those can who manage them. */
export const canMentionAll = (conversation: IMConversation): boolean =>
  isGroup(conversation) &&
  (conversation.member_count <= IM_LIMITS.quietGroup || conversation.my_role >= MEMBER_ROLE.ADMIN);

/** Whom a text calls; nothing of a kind of which there is nobody. */
export function mentionsOf(
  text: string,
  members: readonly IMConversationMember[],
  mayCallAll: boolean,
): MessageMentions {
  const found = resolveMessageMentions(text, members);
  return {
    ...(found.mentioned_user_ids.length > 0 && { mentioned_user_ids: found.mentioned_user_ids }),
    ...(found.mentioned_agent_ids.length > 0 && { mentioned_agent_ids: found.mentioned_agent_ids }),
    ...(found.mention_all && mayCallAll && { mention_all: true }),
  };
}
