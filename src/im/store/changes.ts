import { without } from "#src/services/byId.ts";
import {
  type IMConversation,
  type IMMessage,
  isSameMessage,
  lastVisibleMessage,
  mergeMessages,
  positionOf,
} from "../messages.ts";
import type { IMData } from "./state.ts";

/** What events make of the conversations and their messages. */

export const withMessages = (state: IMData, conversationId: string, incoming: readonly IMMessage[]) =>
  replaceMessages(state, conversationId, mergeMessages(state.messages[conversationId] ?? [], incoming));

/** The conversation's place and preview in the list follow its last message. */
export function replaceMessages(
  state: IMData,
  conversationId: string,
  messages: readonly IMMessage[],
): Pick<IMData, "messages" | "conversations"> {
  const last = lastVisibleMessage(messages);
  return {
    messages: { ...state.messages, [conversationId]: messages },
    conversations: withConversation(state, conversationId, {
      last_message_preview: last?.content ?? "",
      ...(last && { last_message_at: last.created_at }),
    }),
  };
}

export function withConversation(
  state: IMData,
  conversationId: string,
  changes: Partial<IMConversation>,
): IMConversation[] {
  return state.conversations
    .map((held) => (held.id === conversationId ? { ...held, ...changes } : held))
    .sort(byLastMessage);
}

export const byLastMessage = (a: IMConversation, b: IMConversation) =>
  (b.last_message_at ?? "").localeCompare(a.last_message_at ?? "");

/** A deleted message stays as an empty one, and replies no longer quote it. */
export function withDeletion(
  messages: readonly IMMessage[],
  deleted: IMMessage,
  recalledContent?: string,
): IMMessage[] {
  const { message_ref: ref } = deleted.metadata;
  const isReply = ({ reply_to_ref, reply_to_id }: IMMessage) =>
    reply_to_ref && ref ? reply_to_ref === ref : reply_to_id === deleted.id;
  return messages.map((message) => {
    if (isSameMessage(message, deleted))
      return { ...message, is_deleted: true, content: "", _recalledContent: recalledContent };
    if (message.reply_to_preview && isReply(message))
      return { ...message, reply_to_preview: { ...message.reply_to_preview, content: "消息内容不可用" } };
    return message;
  });
}

export function withReaction(
  message: IMMessage,
  emoji: string,
  userId: string,
  action: "add" | "remove",
): IMMessage {
  const users = (message.reactions?.[emoji] ?? []).filter((id) => id !== userId);
  if (action === "add") users.push(userId);
  const others = without(message.reactions ?? {}, emoji);
  return { ...message, reactions: users.length > 0 ? { ...others, [emoji]: users } : others };
}

/** One more person has read the author's messages after `from` and up to `to`. */
export function withReader(
  messages: readonly IMMessage[],
  read: { authorId: string | null; from: number; to: number; recipients: number },
): IMMessage[] {
  return messages.map((message) => {
    const position = positionOf(message);
    if (message.sender_id !== read.authorId || position <= read.from || position > read.to) return message;
    const { read_count = 0, recipient_count = read.recipients } = message.read_receipt ?? {};
    const readCount = Math.min(read_count + 1, recipient_count);
    return { ...message, read_receipt: { read_count: readCount, recipient_count } };
  });
}
