import type { ContentBlock } from "#protocol/agent/messages.ts";
import { isBlock } from "#protocol/agent/messages.ts";
import type { ById } from "#src/services/byId.ts";
import { blocksOf } from "./messages/persistedBlocks.ts";
import type { ChatMessage, ContentBlockEntry, OpenMessage } from "./types.ts";
import { useChatRuntimeStore } from "./useChatRuntimeStore.ts";

export { blocksOf } from "./messages/persistedBlocks.ts";

/** A message's blocks while they come in, and after. The list changes only with something in it. */
export function useMessageBlocks(sessionId: string, message: ChatMessage): readonly ContentBlockEntry[] {
  return useChatRuntimeStore(
    ({ openMessagesBySessionId }) =>
      openMessagesBySessionId[sessionId]?.[message.id]?.blocks ?? blocksOf(message),
  );
}

const NONE: ById<OpenMessage> = {};

/** The session's messages that are coming in right now, by id. */
export const useOpenMessages = (sessionId: string | null): ById<OpenMessage> =>
  useChatRuntimeStore(({ openMessagesBySessionId }) => openMessagesBySessionId[sessionId ?? ""] ?? NONE);

/** Of a message that is coming in; nothing for a complete one, which has them itself. */
export const getMessageContentBlocks = (
  sessionId: string,
  messageId: string,
): readonly ContentBlockEntry[] | undefined =>
  useChatRuntimeStore.getState().openMessagesBySessionId[sessionId]?.[messageId]?.blocks;

/** The words of a message, to copy or to quote them. */
export const textOfBlocks = (blocks: readonly ContentBlock[]): string =>
  blocks.flatMap((block) => (isBlock(block, "text") && block.text ? [block.text] : [])).join("\n\n");
