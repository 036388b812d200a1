import { MESSAGE_TYPE } from "#protocol/api/im.ts";
import { without } from "#src/services/byId.ts";
import { byActivity, type IMConversation, mergeIMConversation } from "../model/conversations.ts";
import { EMPTY_LOG, type Log } from "../model/log.ts";
import {
  compareIMMessages,
  type IMMessage,
  isSameIMMessage,
  previewOf,
  resolveReplyPreviews,
} from "../model/messages.ts";
import type { IMData } from "./state.ts";

/** What becomes of the store's data. */

export function withLog(state: IMData, conversationId: string, log: Log): Partial<IMData> {
  if ((state.logs[conversationId] ?? EMPTY_LOG) === log) return state;
  const pending = withoutArrived(state.pending[conversationId] ?? [], log.messages);
  return {
    logs: { ...state.logs, [conversationId]: log },
    ...withPending(state, conversationId, pending, log.messages),
    ...withNewest(state, conversationId, log),
  };
}

function withPending(
  state: IMData,
  conversationId: string,
  pending: readonly IMMessage[],
  numbered = state.logs[conversationId]?.messages,
): Partial<IMData> {
  return {
    pending:
      pending.length > 0
        ? { ...state.pending, [conversationId]: pending }
        : without(state.pending, conversationId),
    // those of a conversation that was never opened aren't loaded: what is on its way alone would look like all
    ...(numbered && {
      messages: { ...state.messages, [conversationId]: resolveReplyPreviews(joined(numbered, pending)) },
    }),
  };
}

/** Adds messages that have no number yet, or takes newer copies of them in. */
export const withUnnumbered = (state: IMData, message: IMMessage): Partial<IMData> => {
  const held = state.pending[message.conversation_id] ?? [];
  const at = held.findIndex((other) => isSameIMMessage(other, message));
  const pending = at < 0 ? [...held, message] : held.with(at, message);
  return withPending(state, message.conversation_id, pending);
};

export function withoutUnnumbered(state: IMData, message: IMMessage): Partial<IMData> {
  const held = state.pending[message.conversation_id] ?? [];
  const left = held.filter((other) => !isSameIMMessage(other, message));
  return withPending(state, message.conversation_id, left);
}

export function withConversation(
  { conversations }: IMData,
  conversationId: string,
  changes: Partial<IMConversation>,
): Pick<IMData, "conversations"> {
  const at = conversations.findIndex(({ id }) => id === conversationId);
  const held = conversations[at];
  if (!held) return { conversations };
  return {
    conversations: conversations.with(at, mergeIMConversation(held, changes)).toSorted(byActivity),
  };
}

/** The list with these conversations, each in it once. */
export function withConversations(
  { conversations }: IMData,
  incoming: readonly IMConversation[],
): Pick<IMData, "conversations"> {
  const byId = new Map(conversations.map((conversation) => [conversation.id, conversation]));
  for (const conversation of incoming) {
    const held = byId.get(conversation.id);
    byId.set(conversation.id, held ? mergeIMConversation(held, conversation) : conversation);
  }
  return { conversations: [...byId.values()].sort(byActivity) };
}

export const referenceTo = (
  messageId: number,
  messageRef: string,
): IMConversation["last_message_reference"] => ({
  kind: "norvane_ref",
  message_ref: messageRef,
  norvane_message_id: String(messageId),
});

/** What shows of the newest message in its conversation's row. */
export function lastMessageFields(message: IMMessage): Partial<IMConversation> {
  return {
    last_seq: message.id,
    last_message_at: message.created_at,
    last_message_preview: previewOf(message),
    last_message_type: message.message_type,
    last_message_card: message.metadata.card?.type ?? "",
    last_message_reference: referenceTo(message.id, message.metadata.message_ref),
    last_message_sender_id: message.sender_id,
    last_message_sender_name: message.sender_name,
  };
}

/**
 * The server has told this window of the message before it told of the conversation. What the system notes shows in no
 * list.
 */
function withNewest(state: IMData, conversationId: string, { messages, hasNewer }: Log): Partial<IMData> {
  const newest = messages.findLast(({ message_type: type }) => type !== MESSAGE_TYPE.SYSTEM);
  const conversation = state.conversations.find(({ id }) => id === conversationId);
  if (!newest || hasNewer || !conversation || newest.id <= conversation.last_seq) return {};
  return withConversation(state, conversationId, lastMessageFields(newest));
}

/** A message leaves once the server has numbered it; an agent's next try stays until that has ended, too. */
function withoutArrived(pending: readonly IMMessage[], numbered: readonly IMMessage[]): readonly IMMessage[] {
  if (pending.length === 0) return pending;
  const attempts = new Map(numbered.map(({ metadata }) => [metadata.message_ref, attemptOf(metadata)]));
  return pending.filter(({ metadata }) => attemptOf(metadata) > (attempts.get(metadata.message_ref) ?? -1));
}

function joined(numbered: readonly IMMessage[], pending: readonly IMMessage[]): readonly IMMessage[] {
  if (pending.length === 0) return numbered;
  const refs = new Set(pending.map(({ metadata }) => metadata.message_ref));
  return [...numbered.filter(({ metadata }) => !refs.has(metadata.message_ref)), ...pending].sort(
    compareIMMessages,
  );
}

const attemptOf = ({ agent_attempt: attempt }: IMMessage["metadata"]) => attempt ?? 0;
