import type { ContentBlock } from "#protocol/agent/messages.ts";
import { closeAttempt, composerContent, isBlank, openAttempt } from "#src/chat/runtime/composerState.ts";
import type { ChatAttachment, SendOptions, SendResult } from "#src/chat/runtime/types.ts";

/** Brings a message to its session, which a new task gets first. */
export type SendTurn = (
  message: string,
  attachments: readonly ChatAttachment[],
  contextBlocks: readonly ContentBlock[],
  options: SendOptions,
) => Promise<SendResult>;

/** Sends what stands in a composer. It stays there until an agent has it. */
export async function submitComposer(scopeKey: string, send: SendTurn): Promise<void> {
  const { text, attachments } = composerContent(scopeKey);
  if (isBlank(composerContent(scopeKey))) return;
  const attempt = openAttempt(scopeKey);
  if (!attempt) return;
  let isAccepted = false;
  try {
    const options = { existingClientMessageId: attempt.messageId };
    isAccepted = (await send(text.trim(), attachments, [], options)).accepted;
  } finally {
    closeAttempt(attempt.messageId, isAccepted);
  }
}
