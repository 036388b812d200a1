/*
 * Cancels the active run of a session and, where the agent has not yet answered, puts the person's
 * last message back into the composer. Whether there was an answer is judged from two places: the
 * stored messages, and the blocks of messages that are still open in the runtime store. That
 * happens before the cancel is awaited, so it reflects the moment of the press.
 */
import { isBlock, isQuestion } from "#protocol/agent/messages.ts";
import { messageOf } from "#src/bridge/values.ts";
import { contentOfMessage, returnToComposer } from "#src/chat/runtime/composerState.ts";
import { worksElsewhere } from "#src/chat/runtime/elsewhere.ts";
import { blocksOf } from "#src/chat/runtime/messageBlocks.ts";
import { getSessionController } from "#src/chat/runtime/sessionController.ts";
import type { ChatMessage, ContentBlockEntry } from "#src/chat/runtime/types.ts";
import { useChatRuntimeStore } from "#src/chat/runtime/useChatRuntimeStore.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { conversationScopeKey } from "#src/shell/conversationScopes.ts";
import { toast } from "#src/ui/toast.tsx";

const log = createLogger("StopAgent");

/** Stops the agent. Before it has said or done anything, the person gets their message back, to write it anew. */
export async function stopFromComposer(sessionId: string): Promise<void> {
  const messages = useChatStore.getState().messagesBySessionId[sessionId] ?? [];
  const coming = useChatRuntimeStore.getState().openMessagesBySessionId[sessionId];
  const message = findUnanswered(messages, (answer) => {
    // An open message is judged by its runtime entry, including its `broken` blocks; one without
    // such an entry falls back to the blocks of the stored message.
    const { blocks, broken = [] } = coming?.[answer.id] ?? { blocks: blocksOf(answer) };
    return [...broken, ...blocks];
  });
  try {
    const { localHit, remoteAccepted } = await getSessionController(sessionId).cancelActiveRun({
      withdraw: Boolean(message),
    });
    // Given back only if the cancel took hold on one side. Otherwise the message would stand in
    // the composer while the agent may still be working on it.
    if (message && (localHit || remoteAccepted))
      returnToComposer(conversationScopeKey(sessionId), contentOfMessage(message));
  } catch (error) {
    log.error("the agent was not stopped", sessionId.slice(0, 8), error);
    const whatFailed = i18n.t("chat:input.stopFailed", "停止失败，请重试");
    toast.error(worksElsewhere(sessionId) ? messageOf(error) : whatFailed);
  }
}

/** The person's last message, as long as no word and no action has followed it. Thoughts alone don't count. */
function findUnanswered(
  messages: readonly ChatMessage[],
  blocksOf: (answer: ChatMessage) => readonly ContentBlockEntry[],
): ChatMessage | undefined {
  // Without a message from the user this is -1, `messages[-1]` is undefined, and nothing is given
  // back.
  const place = messages.findLastIndex(({ role }) => role === "user");
  const message = messages[place];
  if (!message || !isQuestion(message)) return undefined;
  // An answer with blank content and only a thinking block leaves the message unanswered, and so
  // does a text block of mere spaces. Any other kind of block counts as an action.
  const isAnswered = messages
    .slice(place + 1)
    .some((answer) => answer.content?.trim() || blocksOf(answer).some(({ block }) => saysSomething(block)));
  return isAnswered ? undefined : message;
}

const saysSomething = (block: ContentBlockEntry["block"]) =>
  isBlock(block, "text") ? block.text.trim() !== "" : !isBlock(block, "thinking");
