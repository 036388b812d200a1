import {
  type AgentReplyRecord,
  MESSAGE_TYPE,
  type MessageMetadata,
  type MessageRecord,
} from "#protocol/api/im.ts";
import { plainWords } from "#protocol/plainWords.ts";
import { text } from "#protocol/values.ts";
import type { TextKey } from "#src/locales/textKey.ts";
import i18n from "#src/services/i18n.ts";
import { PREVIEW_LENGTH, QUOTE_LENGTH } from "./constants.ts";

/** A message as the window shows it: the server's, and what isn't there yet. */
export interface IMMessage extends Omit<MessageRecord, "transport" | "metadata"> {
  /** The message's number; 0 until the server has given it one. */
  id: number;
  metadata: IMMessageMetadata;
  /** Whether the message is on its way, or waits for the connection. */
  _optimistic?: boolean;
  /** Whether the server refused the message, or it has waited too long. */
  _failed?: boolean;
  /** Why, in the server's code. */
  _failure?: string;
  /** Whether somebody has sent the message again. */
  _retrying?: boolean;
  /** What a recalled message said, so that its author can write it anew. */
  _recalledContent?: string;
}

export interface IMMessageMetadata extends Omit<Partial<MessageMetadata>, "kind" | "message_ref"> {
  /** Chosen by the sender: the message's identity, also before the server has numbered it. */
  message_ref: string;
  kind?: "agent_progress" | "agent_stream" | "agent_final";
  stream_seq?: number;
  agent_progress?: AgentProgress;
}

export type AgentProgress = Partial<Omit<AgentReplyRecord["agent_progress"], "summary">> & {
  summary?: string;
};

/** Tells a message from all others, for rows and what is remembered of them. */
export const getIMMessageKey = ({
  conversation_id,
  metadata,
}: Pick<IMMessage, "conversation_id"> & { metadata: { message_ref: string } }): string =>
  `${conversation_id}:${metadata.message_ref}`;

export const isSameIMMessage = (one: IMMessage, other: IMMessage): boolean =>
  one.metadata.message_ref === other.metadata.message_ref;

/** The order of messages: the oldest first; what has no number yet stands at the end. */
export const compareIMMessages = (one: IMMessage, other: IMMessage): number =>
  (one.id || Infinity) === (other.id || Infinity) ? 0 : (one.id || Infinity) - (other.id || Infinity);

/** Joins two copies of a message: the one with the higher revision counts. */
export function mergeIMMessage(held: IMMessage, incoming: IMMessage): IMMessage {
  if (held.revision > incoming.revision) return held;
  return {
    ...incoming,
    read_receipt: furtherRead(held.read_receipt, incoming.read_receipt),
    ...(incoming.is_deleted &&
      held._recalledContent !== undefined && { _recalledContent: held._recalledContent }),
  };
}

/** Who reads changes no revision. */
function furtherRead(held: IMMessage["read_receipt"], incoming: IMMessage["read_receipt"]) {
  if (!held || !incoming) return held ?? incoming;
  return held.read_count >= incoming.read_count ? held : incoming;
}

/** A message of this window; what isn't said has its usual value. */
export function newMessage(
  fields: Pick<IMMessage, "conversation_id" | "sender_id" | "metadata"> & Partial<IMMessage>,
): IMMessage {
  return {
    id: 0,
    seq: 0,
    sender_type: "user",
    sender_name: "",
    sender_avatar: "",
    content: "",
    message_type: MESSAGE_TYPE.TEXT,
    reply_to_id: null,
    reply_to_ref: null,
    reply_to_preview: null,
    has_attachment: false,
    created_at: new Date().toISOString(),
    is_deleted: false,
    is_pinned: false,
    pinned_at: null,
    edited_at: null,
    reactions: {},
    reaction_counts: {},
    read_receipt: null,
    revision: 0,
    reply_count: 0,
    last_reply_at: null,
    ...fields,
  };
}

/** What an answer to the message quotes of it. */
export const quoteOf = (message: IMMessage): NonNullable<IMMessage["reply_to_preview"]> => ({
  sender_id: message.sender_id,
  sender_name: message.sender_name,
  content: message.is_deleted ? "" : previewOf(message, QUOTE_LENGTH),
  message_type: message.message_type,
  ...(message.metadata.card && { card: message.metadata.card.type }),
  is_deleted: message.is_deleted,
});

/** Quotations follow the messages that they quote. Those that are right already stay the same objects. */
export function resolveReplyPreviews(messages: readonly IMMessage[]): readonly IMMessage[] {
  if (!messages.some((message) => message.reply_to_ref)) return messages;
  const byRef = new Map(messages.map((message) => [message.metadata.message_ref, message]));
  return messages.map((message) => {
    const quoted = message.reply_to_ref ? byRef.get(message.reply_to_ref) : undefined;
    if (!quoted) return message;
    const preview = quoteOf(quoted);
    const held = message.reply_to_preview;
    const isRight = held?.content === preview.content && held.is_deleted === preview.is_deleted;
    return isRight ? message : { ...message, reply_to_preview: preview };
  });
}

/** What a list shows of a message, without what its type puts in front: as the server says it of the last one. */
export function previewOf(
  { content, metadata: { file_name = "", card } }: IMMessage,
  length = PREVIEW_LENGTH,
): string {
  // tasks have a title
  const name = text(card?.["name"]) ?? text(card?.["title"]) ?? file_name;
  const words = content.slice(0, length * 4).trim();
  // some say nothing but signs
  return (plainWords(words) || words || name).slice(0, length);
}

const CARD_KINDS: Partial<Record<string, TextKey>> = {
  codex_session: "kivchat:codexSessionShare.kind",
  table: "kivchat:resourceCardTable",
  document: "kivchat:resourceCardDocument",
  contact: "kivchat:contactCard",
  prompt: "kivchat:promptCardBadge",
  session_share_v2: "kivchat:sessionShareCardTitle",
  session_continuation: "kivchat:handedOverCardTitle",
};

export const summaryOf = (message: IMMessage): string =>
  buildIMPreviewText(message.message_type, previewOf(message), message.metadata.card?.type);

/** A message in a few words, for lists and notices. Its names must have loaded ("kivchat"). */
export function buildIMPreviewText(messageType: number, preview: string, card = ""): string {
  if (messageType === MESSAGE_TYPE.IMAGE) return i18n.t("kivchat:imageMessage", "[图片]");
  const kind = CARD_KINDS[card];
  if (kind) return `[${i18n.t(kind)}] ${preview}`.trim();
  if (messageType === MESSAGE_TYPE.FILE)
    return `${i18n.t("kivchat:fileMessage", "[文件]")} ${preview}`.trim();
  // only an agent's answer that has failed says nothing
  if (messageType === MESSAGE_TYPE.TEXT && !preview)
    return i18n.t("kivchat:agentReplyFailed", "助手未能完成回复");
  return preview;
}

/** A reply that an agent is still working on. */
export const isUnderWay = ({ metadata }: IMMessage): boolean =>
  metadata.kind === "agent_progress" || metadata.kind === "agent_stream";

/** A mention in a message's text, as `[@Ann](mention:user/ID)`. */
export const MENTION_MARKUP = /\[(@[^\]]*)\]\((mention:(?:all|(?:user|agent)\/[^)\s]+))\)/g;

/** A message's text as people read it. */
export const plainContent = (content: string): string => content.replaceAll(MENTION_MARKUP, "$1");
