import { IM_LIMITS, MEMBER_ROLE, MESSAGE_TYPE, SENT_CARDS } from "#protocol/api/im.ts";
import type { IMConversation, IMConversationMember } from "../model/conversations.ts";
import type { IMMessage } from "../model/messages.ts";

export interface AllowedActions {
  canReact: boolean;
  canReply: boolean;
  canForward: boolean;
  canPin: boolean;
  canEdit: boolean;
  canRecall: boolean;
  canAskAgent: boolean;
}

const HOUR_MS = 60 * 60 * 1_000;

/** What the person may do with a message now. The server judges it again. */
export function allowedActions(
  message: IMMessage,
  conversation: Pick<IMConversation, "can_send" | "is_external" | "my_role">,
  /** Who owns the agent that said the message. */
  sender: Pick<IMConversationMember, "owner_user_id"> | undefined,
  ownId: string | undefined,
  now = Date.now(),
): AllowedActions {
  const { message_type: type, sender_type: senderType, metadata } = message;
  const isThere = message.id > 0 && !message.is_deleted && type !== MESSAGE_TYPE.SYSTEM;
  const canWrite = isThere && conversation.can_send;
  const isMine = senderType === "user" && message.sender_id === ownId;
  const isOfOwnAgent = senderType === "agent" && sender?.owner_user_id === ownId;
  const isFresh = now - Date.parse(message.created_at) < IM_LIMITS.recallHours * HOUR_MS;
  return {
    canReact: canWrite,
    canReply: canWrite,
    canForward: isThere && isForwardable(message),
    canPin: canWrite,
    canEdit: canWrite && isMine && isFresh && type === MESSAGE_TYPE.TEXT && !metadata.forwarded_from,
    canRecall:
      isThere && (conversation.my_role >= MEMBER_ROLE.ADMIN || ((isMine || isOfOwnAgent) && isFresh)),
    // what outsiders say stays out of the organisation's tasks
    canAskAgent: isThere && senderType === "user" && !conversation.is_external,
  };
}

/** A share is for one person. */
const isForwardable = ({ metadata: { card } }: IMMessage) =>
  !card || SENT_CARDS.some((type) => type === card.type);

/** Whether a message may go outside. Cards tell of people and things inside the organisation. */
export const mayGoOutside = (message: IMMessage): boolean => !message.metadata.card;

/**
 * Whether a message is lost when recalled, as others' words, files and cards are: nobody gets them back by writing them
 * again.
 */
export const isLostWhenRecalled = (message: IMMessage, ownId: string | undefined): boolean =>
  message.sender_id !== ownId || message.message_type !== MESSAGE_TYPE.TEXT;
