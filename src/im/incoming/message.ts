import type { IMMessage } from "../messages.ts";

/** A published message, as the conversations hold it. What the server leaves out gets its usual value. */
export function toMessage(conversationId: string, record: Record<string, unknown>): IMMessage {
  const published = record as Partial<IMMessage>;
  return {
    content: "",
    message_type: 1,
    reply_to_id: null,
    reply_to_ref: null,
    has_attachment: false,
    created_at: new Date().toISOString(),
    is_deleted: false,
    ...published,
    id: Number(published.id) || 0,
    conversation_id: conversationId,
    sender_id: String(published.sender_id ?? ""),
    sender_type: published.sender_type ?? "user",
    metadata: published.metadata ?? {},
  };
}

/** Stands in for a deleted message of which only the number is known. */
export const deletedMessage = (conversationId: string, messageId: unknown): IMMessage =>
  toMessage(conversationId, { id: messageId, seq: Number(messageId), is_deleted: true });

/** Which try of an agent this answer comes from. */
export const attemptOf = ({ metadata }: IMMessage): number => Number(metadata.agent_attempt) || 0;
