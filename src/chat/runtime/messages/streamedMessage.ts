import { isBlock } from "#protocol/agent/messages.ts";
import type { ChatMessage, ContentBlockEntry } from "../types.ts";

/** The message with what has been streamed of it, in all forms in which its parts are read. */
export function withStreamedBlocks(message: ChatMessage, blocks: readonly ContentBlockEntry[]): ChatMessage {
  const stored = blocks.map(({ block }) => block);
  return {
    ...message,
    blocks,
    content_blocks_json: stored,
    content: stored.flatMap((block) => (isBlock(block, "text") ? [block.text] : [])).join(""),
  };
}
