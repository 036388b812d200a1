import {
  CONVERSATION_TYPE,
  type ConversationRecord,
  type LabelRecord,
  type MemberRecord,
} from "#protocol/api/im.ts";

export type IMConversation = ConversationRecord;
export type IMConversationMember = MemberRecord;
export type IMLabel = LabelRecord;

/** Stands before the person's own labels: conversations in which somebody has mentioned them since they last read. */
export const MENTION_LABEL: IMLabel = {
  id: "@me",
  name: "@me",
  color: "#ef4444",
  is_system: true,
  conversation_count: 0,
};

export const isGroup = ({ type }: Pick<IMConversation, "type">): boolean => type === CONVERSATION_TYPE.GROUP;

/** The order of conversations: pinned ones first, then by the last message. */
export function byActivity(one: IMConversation, other: IMConversation): number {
  if (one.pinned !== other.pinned) return one.pinned ? -1 : 1;
  const [a, b] = [one.last_message_at ?? one.created_at, other.last_message_at ?? other.created_at];
  return a === b ? 0 : a < b ? 1 : -1;
}

/**
 * What is held, with what has come. Answers and events may overtake each other: the last message and the counts only
 * go forward.
 */
export function mergeIMConversation(held: IMConversation, incoming: Partial<IMConversation>): IMConversation {
  const isOlder = (incoming.last_seq ?? Infinity) < held.last_seq;
  const merged = {
    ...held,
    ...incoming,
    ...(isOlder && {
      last_seq: held.last_seq,
      last_message_at: held.last_message_at,
      last_message_preview: held.last_message_preview,
      last_message_type: held.last_message_type,
      last_message_card: held.last_message_card,
      last_message_reference: held.last_message_reference,
      last_message_sender_id: held.last_message_sender_id,
      last_message_sender_name: held.last_message_sender_name,
    }),
    counted: Math.max(held.counted, incoming.counted ?? 0),
    read_counted: Math.max(held.read_counted, incoming.read_counted ?? 0),
    read_seq: Math.max(held.read_seq, incoming.read_seq ?? 0),
    mention_seq: isOlder ? held.mention_seq : (incoming.mention_seq ?? held.mention_seq),
  };
  return { ...merged, unread_count: Math.max(0, merged.counted - merged.read_counted) };
}

export const isMentioned = ({ mention_seq, read_seq }: IMConversation): boolean => mention_seq > read_seq;

/** Whether a conversation has the labels that the person has chosen above the list; all do without any. */
export const hasLabels = (conversation: IMConversation, labelIds: readonly string[]): boolean =>
  labelIds.every((id) =>
    id === MENTION_LABEL.id
      ? isMentioned(conversation)
      : conversation.labels.some((label) => label.id === id),
  );
