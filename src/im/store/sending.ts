/*
 * Sends messages by way of an outbox that outlasts a restart. A message is kept and shown as
 * pending first, then sent in its conversation's turn. An answer from the server replaces it, a
 * refusal marks it failed until the person retries or discards it, and any other failure leaves it
 * waiting for a shared timer. `_optimistic` marks what still waits, and `message_ref` stays the
 * same through all attempts.
 */
import { IM, type SendMessageRequest, type SentMetadata } from "#protocol/api/im.ts";
import { newId } from "#protocol/ids.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { ApiError, apiService } from "#src/services/api.ts";
import { keyedQueue } from "#src/services/flow.ts";
import { listKeptDrafts } from "#src/services/keptDrafts.ts";
import { createLogger } from "#src/services/log.ts";
import { watchAccount } from "#src/services/watchAccount.ts";
import { ASK_AGAIN_MS, OUTBOX_MS } from "../model/constants.ts";
import { imOutbox } from "../model/drafts.ts";
import { type IMMessage, isSameIMMessage, newMessage, quoteOf } from "../model/messages.ts";
import { lastMessageFields, withConversation, withoutUnnumbered, withUnnumbered } from "./changes.ts";
import { takeAnswer } from "./messages.ts";
import { refusalOf } from "./refusals.ts";
import type { IMStoreApi, SendingActions } from "./state.ts";

const log = createLogger("IM");
const inTurn = keyedQueue();
/**
 * One timer serves all conversations, since `sendWaitingMessages` goes through each of them.
 */
let nextTry: ReturnType<typeof setTimeout> | undefined;

export function forgetSending(): void {
  clearTimeout(nextTry);
  // Without this, `??=` in `deliver` would take the cleared timer for a running one and set no
  // other.
  nextTry = undefined;
}

export const sendingActions = (api: IMStoreApi): SendingActions => {
  const { get, set } = api;
  // Writes outbox and store together. Failed states pass through here too, so a failure is still
  // known after a restart.
  const show = (message: IMMessage) => {
    imOutbox.keep(outboxId(message), message);
    set((state) => withUnnumbered(state, message));
  };

  /** Sends what waits in a conversation in its order, up to this message. */
  const sendUpTo = (last: IMMessage) =>
    inTurn(last.conversation_id, async () => {
      const isSameAccount = watchAccount();
      // Read when the turn comes, not when it was asked for: an earlier run may have sent some of
      // these already.
      const waiting = (get().pending[last.conversation_id] ?? []).filter(isWaiting);
      const end = waiting.findIndex((message) => isSameIMMessage(message, last));
      // With a, b, c waiting and b as the last, `end` is 1 and a and b go. If the message no
      // longer waits, `end` is -1, the slice is empty and the check after the loop answers.
      for (const message of waiting.slice(0, end + 1)) {
        const outcome = await deliver(message);
        // Stopping here keeps later messages from overtaking one that couldn't go. A refused one
        // doesn't stop those behind it.
        if (outcome === "away" || !isSameAccount()) return false;
        if (isSameIMMessage(message, last)) return outcome === "sent";
      }
      // it went along with a later one, or was refused there
      return !get().pending[last.conversation_id]?.some((message) => isSameIMMessage(message, last));
    });

  async function deliver(message: IMMessage): Promise<"sent" | "refused" | "away"> {
    const isSameAccount = watchAccount();
    // Too old to go by itself: it is marked failed without asking the server, and only a retry
    // gives it a new time.
    if (Date.now() - Date.parse(message.created_at) > OUTBOX_MS) {
      show({ ...message, _optimistic: false, _retrying: false, _failed: true });
      return "refused";
    }
    try {
      const answer = await sendIMMessage(message);
      // Comes before the account check, so a message the server has taken doesn't stay in the
      // outbox when that check returns early.
      imOutbox.keep(outboxId(message), null);
      if (!isSameAccount()) return "sent";
      // The answer is taken in before the pending copy goes, so the message needn't vanish in
      // between.
      takeAnswer(api, answer);
      set((state) => withoutUnnumbered(state, message));
      set((state) => withConversation(state, message.conversation_id, lastMessageFields(answer.message)));
      return "sent";
    } catch (error) {
      if (!isSameAccount()) return "away";
      const failure = refusalOf(error);
      // No code means the server couldn't be asked or can't answer now, as with status 0, 429 or
      // 503. The message keeps `_optimistic` and so goes again.
      if (failure === undefined) {
        if (isDiskFull(error)) show({ ...message, _failure: DISK_FULL });
        // A timer already running is kept, so failures in several conversations lead to one new
        // attempt. It is cleared before that attempt, which can then set the next.
        nextTry ??= setTimeout(() => {
          nextTry = undefined;
          get().sendWaitingMessages();
        }, ASK_AGAIN_MS);
        return "away";
      }
      log.warn("a message was refused:", message.conversation_id, error);
      // `_optimistic: false` takes the message out of the waiting ones, so later runs pass over
      // it.
      show({ ...message, _optimistic: false, _retrying: false, _failed: true, _failure: failure });
      return "refused";
    }
  }

  return {
    async sendMessage({ convId, content = "", messageType = 1, replyTo, metadata, clientRequestId }) {
      const ref = clientRequestId ?? newId();
      const message = newMessage({
        conversation_id: convId,
        sender_id: accounts().userId() ?? "",
        content,
        message_type: messageType as IMMessage["message_type"],
        has_attachment: metadata?.file_id !== undefined,
        metadata: { ...metadata, message_ref: ref, client_request_id: ref },
        ...(replyTo && {
          reply_to_id: replyTo.id || null,
          reply_to_ref: replyTo.metadata.message_ref,
          reply_to_preview: quoteOf(replyTo),
        }),
        created_at: timeBehind(get().pending[convId]),
        _optimistic: true,
      });
      // Must come before `sendUpTo`, which looks for the message among the pending ones and would
      // report it sent if it weren't there.
      show(message);
      // what somebody has just said stands at the end, which may not be loaded
      if (get().logs[convId]?.hasNewer) void get().loadLatestMessages(convId);
      // False can also mean that the message still waits and will go later.
      return sendUpTo(message);
    },

    retryFailedMessage(message) {
      if (!message._failed || message._retrying) return Promise.resolve(false);
      const { _failed, _failure, ...rest } = message;
      // The new time puts the message behind those waiting and starts its `OUTBOX_MS` anew.
      const created_at = timeBehind(get().pending[message.conversation_id]);
      const again = { ...rest, created_at, _optimistic: true, _retrying: true };
      show(again);
      return sendUpTo(again);
    },

    discardFailedMessage(message) {
      // Left in the outbox, the message would come back with the next `sendWaitingMessages`.
      imOutbox.keep(outboxId(message), null);
      set((state) => withoutUnnumbered(state, message));
    },

    sendWaitingMessages() {
      // Brings back what the outbox holds and the store doesn't. Failed messages return as well,
      // but only to be shown.
      for (const message of keptMessages()) {
        const isKnown = get().pending[message.conversation_id]?.some((held) =>
          isSameIMMessage(held, message),
        );
        if (!isKnown) set((state) => withUnnumbered(state, message));
      }
      for (const pending of Object.values(get().pending)) {
        // The last waiting one is enough, as `sendUpTo` sends those before it first.
        const last = pending.findLast(isWaiting);
        if (last) void sendUpTo(last);
      }
    },
  };
};

/** Sends a message; the same one again, as after a lost answer, stays one. */
function sendIMMessage(message: IMMessage) {
  const { conversation_id: conversationId, content, message_type, reply_to_id, metadata } = message;
  const body: SendMessageRequest = {
    client_request_id: metadata.message_ref,
    content,
    message_type,
    reply_to_id,
    metadata: sentMetadata(metadata),
  };
  return apiService.call(IM.SEND(conversationId), { body });
}

/** What the server takes from a page; the rest only shows until it has answered. */
function sentMetadata(metadata: IMMessage["metadata"]): SentMetadata {
  const { mentioned_user_ids, mentioned_agent_ids, mention_all, card, forwarded_from } = metadata;
  const { file_id, image_width, image_height } = metadata;
  // Empty, false or zero values are left out altogether. Ids named twice go once, and the image
  // size goes only with both sides known.
  return {
    ...(mentioned_user_ids?.length && { mentioned_user_ids: [...new Set(mentioned_user_ids)] }),
    ...(mentioned_agent_ids?.length && { mentioned_agent_ids: [...new Set(mentioned_agent_ids)] }),
    ...(mention_all && { mention_all }),
    ...(file_id && { file_id }),
    ...(image_width && image_height && { image_width, image_height }),
    ...(card && { card }),
    ...(forwarded_from && {
      forwarded_from: {
        original_conversation_id: forwarded_from.original_conversation_id,
        original_message_id: forwarded_from.original_message_id,
      },
    }),
  };
}

/** The code of a message for which the disk had no room. It goes again by itself, but the person can help. */
const DISK_FULL = "DISK_FULL";
const isDiskFull = (error: unknown) => error instanceof ApiError && error.code === DISK_FULL;

/**
 * Stays the same through retries, so each new state overwrites the message's earlier entry.
 */
const outboxId = ({ conversation_id: conversationId, metadata }: IMMessage) =>
  `${conversationId}/${metadata.message_ref}`;

/** Now, or right behind what waits already: somebody may have set the clock back, and the next start goes by the times. */
function timeBehind(pending: readonly IMMessage[] = []): string {
  // If the latest waits with 10:00:05.000 and the clock says 10:00:00, the result is 10:00:05.001.
  // With nothing waiting, the present time wins.
  const latest = pending.reduce((time, message) => Math.max(time, Date.parse(message.created_at)), 0);
  return new Date(Math.max(Date.now(), latest + 1)).toISOString();
}

/** Messages from before this start, in the order in which they were written. */
function keptMessages(): IMMessage[] {
  const ids = listKeptDrafts().flatMap(({ kind, id }) => (kind === "im-outbox" ? [id] : []));
  const messages = ids.flatMap((id) => imOutbox.read(id) ?? []);
  // `toISOString` writes times in UTC at equal length, so comparing them as text orders them by
  // time. The ref settles ties.
  const orderOf = ({ created_at, metadata }: IMMessage) => `${created_at} ${metadata.message_ref}`;
  return messages.sort((one, other) => (orderOf(one) < orderOf(other) ? -1 : 1));
}

const isWaiting = ({ _optimistic }: IMMessage) => _optimistic === true;
