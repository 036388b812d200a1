/*
 * A conversation is cut down to its latest turn and flattened into one list of blocks, which then
 * become steps one by one. Lookups built beforehand tie calls and results together by id, since
 * they lie in different messages.
 */
import { type ContentBlock, isBlock, type StoredMessage } from "#protocol/agent/messages.ts";
import { isRecord, text } from "#src/bridge/values.ts";
import { capabilityOf, type LabCapability } from "./capabilities.ts";

const AGENT_LAB_STEP_KINDS = ["think", "decide", "call", "result", "answer"] as const;

export interface LabStep {
  /**
   * The block's place in the turn: unique within one list of steps, but used again in the next
   * turn.
   */
  key: string;
  kind: (typeof AGENT_LAB_STEP_KINDS)[number];
  words: string;
  capability?: LabCapability | undefined;
  /** Whether nobody has answered the call yet. */
  isOpen?: boolean;
}

/** What an agent has done since the person's last message, as a child can follow it. */
export function labSteps(
  messages: readonly Pick<StoredMessage, "id" | "role" | "content_blocks_json">[],
): LabStep[] {
  const isResult = (block: ContentBlock) => isBlock(block, "tool_result");
  // Tool results also come in messages of the role "user", so a message that holds one does not
  // begin a turn.
  const last = messages.findLastIndex(
    ({ role, content_blocks_json: blocks = [] }) => role === "user" && !blocks.some(isResult),
  );
  if (last < 0) return [];
  const blocks = messages.slice(last + 1).flatMap(({ content_blocks_json: own = [] }) => own);
  const results = new Set(
    blocks.flatMap((block) => (isBlock(block, "tool_result") ? block.tool_use_id : [])),
  );
  const calls = new Map(blocks.flatMap((block) => (isBlock(block, "tool_use") ? [[block.id, block]] : [])));
  // Text before this place is a decision, the rest an answer. A text at 0 is an answer while there
  // is no call (-1); once a call comes at 1, it turns into a decision.
  const lastCall = blocks.findLastIndex((block) => isBlock(block, "tool_use"));
  return blocks.flatMap((block, place): LabStep[] => {
    const key = `${place}`;
    if (isBlock(block, "thinking"))
      return block.thinking ? [{ key, kind: "think", words: block.thinking }] : [];
    if (isBlock(block, "text"))
      return block.text.trim()
        ? [{ key, kind: place < lastCall ? "decide" : "answer", words: block.text }]
        : [];
    if (isBlock(block, "tool_use")) {
      const { name, input } = block;
      const words = text(input["title"]) ?? text(input["text"]) ?? text(input["query"]) ?? name;
      return [{ key, kind: "call", words, capability: capabilityOf(name), isOpen: !results.has(block.id) }];
    }
    if (!isBlock(block, "tool_result")) return [];
    // A result does not name its tool, so the name comes from its call; without one, the
    // capability stays undefined.
    const call = calls.get(block.tool_use_id);
    const capability = capabilityOf(call?.name ?? "");
    return [{ key, kind: "result", words: wordsOf(block.content), capability }];
  });
}

/**
 * {"data":{"text":"cat"}} gives "cat", and an error's message goes before any data. Content that
 * is not JSON is shown as it stands, and a result without words becomes a tick.
 */
function wordsOf(content: string): string {
  let result: Partial<{ data: unknown; error: { message: string } }>;
  try {
    result = JSON.parse(content);
  } catch {
    return content;
  }
  const data = isRecord(result.data) ? result.data : {};
  return result.error?.message ?? text(data["text"]) ?? text(data["title"]) ?? "✓";
}
