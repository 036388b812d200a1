import type { BlockDelta } from "#protocol/agent/events.ts";
import { type ContentBlock, isBlock, type PartialReason } from "#protocol/agent/messages.ts";
import { readUnfinishedInput } from "#protocol/agent/unfinishedInput.ts";
import { isRecord, messageOf } from "#src/bridge/values.ts";
import type { ContentBlockEntry } from "../types.ts";

/** How the blocks of a message grow. Whatever changes nothing answers the same entry. */

export function openEntry(index: number, block_id: string, block: ContentBlock): ContentBlockEntry {
  const startedAt = isTimed(block) && { startedAt: startOf(block) };
  return { index, block_id, block, finalized: !grows(block), partial: false, ...startedAt };
}

export function applyContentBlockDelta(entry: ContentBlockEntry, delta: BlockDelta): ContentBlockEntry {
  const { block } = entry;
  const grown = (change: object) => ({ ...entry, block: { ...block, ...change } as ContentBlock });
  if (delta.type === "input_json_delta")
    return { ...entry, pendingInputJson: (entry.pendingInputJson ?? "") + delta.partial_json };
  if (isBlock(block, "text")) {
    if (delta.type === "text_delta") return grown({ text: block.text + delta.text });
    if (delta.type === "citations_delta")
      return grown({
        citations: [...((block as { citations?: unknown[] }).citations ?? []), delta.citation],
      });
  }
  if (isBlock(block, "thinking")) {
    if (delta.type === "thinking_delta") return grown({ thinking: block.thinking + delta.thinking });
    if (delta.type === "signature_delta")
      return grown({ signature: (block.signature ?? "") + delta.signature });
  }
  return entry;
}

/** Ends a block of a growing message. With a reason it was cut off. */
export function finalizeContentBlock(entry: ContentBlockEntry, cutBy?: PartialReason): ContentBlockEntry {
  if (entry.finalized) return entry;
  const { pendingInputJson, ...rest } = entry;
  return {
    ...rest,
    block:
      pendingInputJson && isToolCall(entry.block) ? withInput(entry.block, pendingInputJson) : entry.block,
    finalized: true,
    partial: cutBy !== undefined,
    ...(cutBy && { partialReason: cutBy }),
    ...(entry.startedAt !== undefined && { stoppedAt: Date.now() }),
  };
}

/** How much of unreadable arguments is kept: as much as helps to see what went wrong. */
const EXCERPT_LENGTH = 200;

/** A call that was cut off while it was written, with what it was about. */
function withInput(block: ContentBlock, json: string): ContentBlock {
  const unreadable = (message: string) =>
    ({
      ...block,
      input: readUnfinishedInput(json),
      input_parse_error: `${message}: ${json.slice(0, EXCERPT_LENGTH)}`,
    }) as ContentBlock;
  try {
    const input: unknown = JSON.parse(json);
    return isRecord(input)
      ? ({ ...block, input } as ContentBlock)
      : unreadable("parsed value is not a JSON object");
  } catch (error) {
    return unreadable(messageOf(error));
  }
}

/** The model thought until it did something else, also when this window hears of both only now. */
export function endedBefore(entry: ContentBlockEntry, next: ContentBlockEntry): ContentBlockEntry {
  const end = startOf(next.block);
  const isLate = entry.block.type === "thinking" && entry.stoppedAt !== undefined && entry.stoppedAt > end;
  return isLate ? { ...entry, stoppedAt: end } : entry;
}

const isToolCall = ({ type }: ContentBlock) =>
  type === "tool_use" || type === "server_tool_use" || type === "mcp_tool_use";

/** A tool's answer, a picture and the like arrive whole. */
const grows = (block: ContentBlock) =>
  block.type === "text" || block.type === "thinking" || isToolCall(block);

const isTimed = (block: ContentBlock) =>
  isToolCall(block) || block.type === "thinking" || block.type === "redacted_thinking";

/** A window that comes late hears of the block long after it began. */
const startOf = ({ arrival_seq }: ContentBlock) =>
  arrival_seq === undefined ? Date.now() : Math.floor(arrival_seq / 1000);
