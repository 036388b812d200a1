import {
  type ContentBlock,
  isBlock,
  type MessageErrorInfo,
  type PartialReason,
} from "#protocol/agent/messages.ts";
import { isRecord } from "#src/bridge/values.ts";
import { inTodaysShape } from "./messages/earlierBlocks.ts";
import type { ChatMessage, ContentBlockEntry } from "./types.ts";

const NO_BLOCKS: readonly ContentBlockEntry[] = [];
const converted = new WeakMap<ChatMessage, readonly ContentBlockEntry[]>();

/** A complete message's blocks, as streamed in this window or else as stored: the same list at every call. */
export function blocksOf(message: ChatMessage): readonly ContentBlockEntry[] {
  if (message.blocks) return message.blocks;
  if (storedBlocks(message).length === 0) return NO_BLOCKS;
  if (!converted.has(message)) converted.set(message, convertPersistedContentBlocks(message));
  return converted.get(message)!;
}

/** An answer may have come as bare words. */
function storedBlocks({
  role,
  content,
  content_blocks_json: blocks = [],
}: ChatMessage): readonly ContentBlock[] {
  if (blocks.length > 0 || role !== "assistant" || !content?.trim()) return blocks;
  return [{ type: "text", text: content }];
}

/** A stored message's blocks. What cut it short marks the last one. */
function convertPersistedContentBlocks(message: ChatMessage): ContentBlockEntry[] {
  const blocks = storedBlocks(message).flatMap((block, index) =>
    isRecord(block) && block.type ? inTodaysShape(block, `${message.id}-call${index}`) : [],
  );
  const cutBy = derivePartialReason(message);
  return blocks.map((block, index) => {
    const isCut = cutBy !== undefined && index === blocks.length - 1;
    return {
      index,
      block_id: block.block_id ?? `${message.id}-${index}`,
      block,
      finalized: true,
      partial: isCut,
      ...(isCut && { partialReason: cutBy }),
      ...thinkingTime(block, blocks[index + 1]),
    };
  });
}

/** Blocks know when they began: the model thought until it did something else. */
function thinkingTime(block: ContentBlock, next: ContentBlock | undefined): Partial<ContentBlockEntry> {
  if (!isBlock(block, "thinking") || !block.arrival_seq || !next?.arrival_seq) return {};
  return {
    startedAt: Math.floor(block.arrival_seq / 1000),
    stoppedAt: Math.floor(next.arrival_seq / 1000),
  };
}

/** The words of a message, to copy or to quote them. */
export const textOfBlocks = (blocks: readonly ContentBlock[]): string =>
  blocks.flatMap((block) => (isBlock(block, "text") && block.text ? [block.text] : [])).join("\n\n");

const REASONS: readonly unknown[] = ["aborted", "stream_interrupted", "message_stop_fallback"];

/** Whether an error says why, in more than a word; the turn then says it itself. */
export const saysWhy = (error: MessageErrorInfo | undefined): boolean =>
  Boolean(error?.error_class && error.error_class !== "ABORT" && !error.aborted);

/** Why a stored message broke off, as shown at its end; nothing for one that is whole. */
export function derivePartialReason({
  stop_reason,
  error_info_json: error,
}: Pick<ChatMessage, "stop_reason" | "error_info_json">): PartialReason | undefined {
  if (saysWhy(error)) return undefined;
  if (stop_reason === "aborted" || error?.aborted || error?.category === "aborted") return "aborted";
  if (["error", "timeout", "refusal"].includes(stop_reason ?? "")) return "stream_interrupted";
  if (REASONS.includes(error?.partial_reason)) return error!.partial_reason;
  return error?.category ? "stream_interrupted" : undefined;
}
