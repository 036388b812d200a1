/** Conversations between people and agents, their messages, and how copies of one message come together. */

export interface IMConversation {
  id: string;
  organization_id: string;
  /** The project space whose channel it is. */
  space_id?: string | null;
  is_external?: boolean;
  type: "dm" | "group";
  name: string;
  member_count: number;
  is_muted?: boolean;
  last_message_at: string | null;
  last_message_preview: string;
}

export interface IMMessage {
  /** 0 until the server has numbered it. */
  id: number;
  seq?: number;
  conversation_id: string;
  sender_id: string;
  sender_type: "user" | "agent" | "system";
  sender_name?: string;
  sender_avatar?: string;
  content: string;
  /** 1 is text. */
  message_type: number;
  reply_to_id: number | null;
  reply_to_ref: string | null;
  reply_to_preview?: { sender_id: string; content: string; message_type: number } | null;
  has_attachment: boolean;
  metadata: IMMessageMetadata;
  created_at: string;
  is_deleted: boolean;
  is_pinned?: boolean;
  reactions?: Record<string, string[]>;
  read_receipt?: { read_count: number; recipient_count: number };
  /** What a recalled message said, so that its author can write it anew. */
  _recalledContent?: string;
}

export interface IMMessageMetadata {
  /** Chosen by the sender; the message's identity before the server has numbered it. */
  message_ref?: string;
  kind?: string;
  agent_session_ref?: string;
  agent_attempt?: number;
  stream_seq?: number;
  agent_progress?: AgentProgress;
  agent_can_retry?: boolean;
  ai_error?: boolean;
  [key: string]: unknown;
}

export interface AgentProgress {
  stage: string;
  index?: number;
  summary?: string;
}

/** The position in its conversation; unnumbered messages stand at the end. */
export const positionOf = (message: IMMessage) => message.seq || message.id || Infinity;

export function isSameMessage(a: IMMessage, b: IMMessage): boolean {
  const [refA, refB] = [a.metadata.message_ref, b.metadata.message_ref];
  return refA && refB ? refA === refB : a.id > 0 && a.id === b.id;
}

/** Lays messages over a list: each stands in it once, oldest first. */
export function mergeMessages(held: readonly IMMessage[], incoming: readonly IMMessage[]): IMMessage[] {
  const merged = [...held];
  for (const message of incoming) {
    const at = merged.findIndex((other) => isSameMessage(other, message));
    if (at < 0) merged.push(message);
    else merged[at] = mergeMessage(merged[at]!, message);
  }
  return merged.sort((a, b) => (positionOf(a) === positionOf(b) ? 0 : positionOf(a) - positionOf(b)));
}

function mergeMessage(held: IMMessage, incoming: IMMessage): IMMessage {
  return {
    ...held,
    ...incoming,
    id: incoming.id || held.id,
    // a reply of an agent is made from the held copy already, and a finished one drops its progress
    metadata:
      incoming.sender_type === "agent" ? incoming.metadata : { ...held.metadata, ...incoming.metadata },
    reactions: incoming.reactions ?? held.reactions,
    read_receipt: incoming.read_receipt ?? held.read_receipt,
  };
}

/** The newest message that a list of conversations may show. */
export function lastVisibleMessage(messages: readonly IMMessage[]): IMMessage | undefined {
  return messages.findLast((message) => !message.is_deleted && !isUnderWay(message));
}

/** A reply that an agent is still working on. */
export const isUnderWay = ({ metadata }: IMMessage) =>
  metadata.kind === "agent_progress" || metadata.kind === "agent_stream";
