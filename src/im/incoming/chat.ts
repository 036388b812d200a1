/*
 * Takes in what is published about a conversation and passes it to the store. Events with a
 * revision become changes that wait in `arrived` until the next frame, when each conversation gets
 * its own as one list. Other events act at once, but only after the waiting changes have been
 * handed over. A change carries a whole message, a function that makes the new message from the
 * held one, or null.
 */
import type { ConversationEvents, IMEvents, MessageChange, MessageRecord } from "#protocol/api/im.ts";
import type { IMPublication } from "#protocol/im.ts";
import { useResourceLightboxStore } from "#src/files/useResourceLightboxStore.ts";
import i18n from "#src/services/i18n.ts";
import { onNextFrame } from "#src/services/nextFrame.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { toast } from "#src/ui/toast.tsx";
import type { Change } from "../model/log.ts";
import { getIMMessageKey } from "../model/messages.ts";
import { withReaction } from "../store/reactions.ts";
import { useIMStore } from "../useIMStore.ts";
import { agentReplyStage, handleAgentReplyEvent } from "./agentReplies.ts";
import { log } from "./log.ts";

const im = useIMStore.getState;

/** What has arrived since the last picture, by conversation: it is one change of the store. */
const arrived = new Map<string, Change[]>();
/**
 * Set while a frame is booked, so that changes in several conversations share one frame.
 */
let cancelFrame: (() => void) | undefined;

/** What happened in a conversation. One that can't be understood is dropped; the next ones still count. */
export function handleChatPublication(conversationId: string, publication: IMPublication): void {
  try {
    const { type, data } = publication;
    if (!data) return;
    const stage = agentReplyStage(type);
    const toChange = CHANGES[type as keyof typeof CHANGES] as ((data: unknown) => Change) | undefined;
    if (toChange) return gather(conversationId, toChange(data));
    // it may be about a message that has just come
    takeArrived();
    if (stage) handleAgentReplyEvent(conversationId, stage, data);
    else OTHERS[type]?.(data as never);
  } catch (error) {
    log.error("failed to process chat publication:", error);
  }
}

function gather(conversationId: string, change: Change): void {
  // The throw is caught in handleChatPublication, so only this change is lost; those already
  // waiting stay.
  if (!Number.isSafeInteger(change.revision)) throw new Error("the change has no number");
  const changes = arrived.get(conversationId);
  if (changes) return void changes.push(change);
  arrived.set(conversationId, [change]);
  cancelFrame ??= onNextFrame(takeArrived);
}

function takeArrived(): void {
  // When an event calls this ahead of the frame, the booked frame is no longer needed. Clearing
  // the variable lets the next change book a new one.
  cancelFrame?.();
  cancelFrame = undefined;
  const all = [...arrived];
  // Emptied before the store is called, so that a change gathered meanwhile waits for the next
  // frame instead of being wiped.
  arrived.clear();
  for (const [conversationId, changes] of all) im().onMessageChanges(conversationId, changes);
}

/** What an account leaves behind must not reach the next one. */
registerResetAction("arrived-messages", "reset", () => arrived.clear());

const toWhole = (message: MessageRecord): Change => ({
  revision: message.revision,
  messageId: message.id,
  message,
});

const toPart = ({ revision, message_id }: MessageChange, message: Change["message"]): Change => ({
  revision,
  messageId: message_id,
  message,
});

/** Takes what was recalled out of the preview, which closes where nothing else is in it. */
function takeFromPreview({ conversation_id, message_ref }: MessageChange, name: string | undefined): void {
  const { generation, removeResource } = useResourceLightboxStore.getState();
  const key = getIMMessageKey({ conversation_id, metadata: { message_ref } });
  removeResource(key, generation);
  // The state is read anew, since the first snapshot doesn't show the removal. If the key is still
  // among the resources, the preview closes and a toast says why; otherwise it stays as it is.
  const { isOpen, resources, close } = useResourceLightboxStore.getState();
  if (!isOpen || !resources.some(({ sourceMessageId }) => sourceMessageId === key)) return;
  close();
  toast.info(name ? i18n.t("kivchat:messageRecalled", { name }) : i18n.t("kivchat:quotedMessageRecalled"));
}

/**
 * Picks the events whose data has a numeric revision. CHANGES needs an entry for each of them, so
 * a new one in the protocol fails the type check until it is handled there.
 */
type NumberedEvent = {
  [Type in keyof ConversationEvents]: ConversationEvents[Type] extends { revision: number } ? Type : never;
}[keyof ConversationEvents];

/**
 * Makes a change of each numbered event. "im.message.changed" names no message, so it passes on
 * just its revision, with id 0 and null.
 */
const CHANGES: { [Type in NumberedEvent]: (data: ConversationEvents[Type]) => Change } = {
  "im.message": toWhole,
  "im.message.edited": toWhole,
  "im.message.pinned": toWhole,
  "im.message.answered": ({ reply_count, last_reply_at, ...data }) =>
    toPart(data, (held) => ({ ...held, reply_count, last_reply_at })),
  "im.message.changed": ({ revision }) => ({ revision, messageId: 0, message: null }),
  "im.message.unpinned": (data) => toPart(data, (held) => ({ ...held, is_pinned: false, pinned_at: null })),
  "im.message.deleted"({ recalled_by, ...data }) {
    // Runs on arrival, not with the change: the preview lets go of the file without waiting for
    // the frame.
    takeFromPreview(data, recalled_by?.name);
    // The message stays as an emptied shell. Its `message_ref` must survive because
    // getIMMessageKey builds the key from it; file and card data go with the rest of the metadata.
    return toPart(data, (held) => ({
      ...held,
      content: "",
      is_deleted: true,
      is_pinned: false,
      has_attachment: false,
      reactions: {},
      reaction_counts: {},
      metadata: { message_ref: held.metadata.message_ref, ...(recalled_by && { recalled_by }) },
    }));
  },
  "im.reaction.added": (data) =>
    toPart(data, (held) => withReaction(held, data.emoji, data.user_id, true, data.count)),
  "im.reaction.removed": (data) =>
    toPart(data, (held) => withReaction(held, data.emoji, data.user_id, false, data.count)),
};

/**
 * Events without a revision. A type that is missing here is passed over silently by the optional
 * call.
 */
const OTHERS: Record<string, ((data: never) => void) | undefined> = {
  "im.read.receipt": (data: IMEvents["im.read.receipt"]) => im().onReadReceipts(data),
  "im.typing": ({ conversation_id, user_id }: IMEvents["im.typing"]) =>
    im().onTyping(conversation_id, user_id),
};
