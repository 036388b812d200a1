import type { IMPublication } from "#protocol/im.ts";
import { unsubscribeChat } from "#src/realtime/imClient.ts";
import { accounts } from "#src/services/accountsPort.ts";
import type { AgentReplyEvent } from "../agentReply.ts";
import { useIMStore } from "../useIMStore.ts";
import { agentReplyStage, noteEndedReply, receiveAgentReply } from "./agentReplies.ts";
import { log } from "./log.ts";
import { deletedMessage, toMessage } from "./message.ts";

type Data = Record<string, unknown>;
type Reaction = (conversationId: string, data: Data) => void;

const im = () => useIMStore.getState();

/** What happened in a conversation. One that can't be understood is dropped; the next ones still count. */
export function receiveChatPublication(conversationId: string, publication: IMPublication): void {
  try {
    const { type, data } = publication;
    if (!data) return;
    const stage = agentReplyStage(type);
    if (stage) receiveAgentReply(conversationId, stage, data as AgentReplyEvent);
    else REACTIONS[type]?.(conversationId, data);
  } catch (error) {
    log.error("failed to process chat publication:", error);
  }
}

const REACTIONS: Record<string, Reaction | undefined> = {
  "im.message"(conversationId, data) {
    const message = toMessage(conversationId, data);
    const isFromAgent = message.sender_type === "agent";
    if (isFromAgent) noteEndedReply(message);
    im().onRealtimeMessage(conversationId, message);
    if (isFromAgent && message.metadata.ai_error === true) void im().loadAgentReplies(conversationId);
  },

  "im.message.edited"(conversationId, data) {
    const message = toMessage(conversationId, data);
    const { agent_session_ref: session, ai_error: hasFailed } = message.metadata;
    if (message.sender_type !== "agent" || !session) return im().onMessageEdited(conversationId, message);
    im().onRealtimeMessage(conversationId, message, { incrementUnread: false });
    if (hasFailed === true) void im().loadAgentReplies(conversationId);
  },

  "im.message.deleted": (conversationId, { message_id, recalled_content }) =>
    im().onMessageDeleted(
      conversationId,
      deletedMessage(conversationId, message_id),
      recalled_content as string | undefined,
    ),

  "im.message.pinned": (conversationId, data) =>
    im().onMessagePinned(conversationId, toMessage(conversationId, data)),

  "im.message.unpinned": (conversationId, { message_id }) =>
    im().onMessageUnpinned(conversationId, Number(message_id)),

  "im.read.receipt"(conversationId, data) {
    if (!data["last_read_message_id"]) return;
    im().onReadReceipt(
      conversationId,
      data["user_id"] as string,
      data["last_read_message_id"] as number,
      data["last_read_seq"] as number | undefined,
      data["previous_last_read_seq"] as number | undefined,
    );
  },

  "im.reaction.added": (conversationId, data) => react(conversationId, data, "add"),
  "im.reaction.removed": (conversationId, data) => react(conversationId, data, "remove"),

  "im.conversation.updated": (conversationId, { conversation_id: _same, ...changes }) =>
    im().updateConversation(conversationId, changes),

  "im.member.joined": updateMemberCount,
  "im.member.left"(conversationId, data) {
    if (data["user_id"] !== accounts().userId()) return updateMemberCount(conversationId, data);
    unsubscribeChat(conversationId);
    im().removeConversation(conversationId);
  },

  "im.handoff.update"(_conversationId, { handoff_id }) {
    if (handoff_id) im().bumpHandoffVersion(handoff_id as string);
  },

  "im.session_share.update"(conversationId, { share_id, conversation_id }) {
    if (!share_id) return;
    im().bumpSessionShareListVersion((conversation_id as string | undefined) ?? conversationId);
    im().bumpSessionShareDetailVersion(share_id as string);
  },
};

function react(conversationId: string, data: Data, action: "add" | "remove"): void {
  const { message_ref, message_id, emoji, user_id } = data;
  const reference = String(message_ref || (message_id ?? ""));
  im().onReactionUpdated(conversationId, reference, emoji as string, user_id as string, action, "remote");
}

function updateMemberCount(conversationId: string, { member_count }: Data): void {
  if (typeof member_count === "number") im().updateConversation(conversationId, { member_count });
}
