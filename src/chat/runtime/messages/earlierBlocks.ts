import type { ContentBlock } from "#protocol/agent/messages.ts";
import { isRecord, text } from "#src/bridge/values.ts";

/** What earlier versions noted beside a message's words, for the sender alone. */
const UNSEEN = ["ask_user_fields", "context_ref", "document_ref", "metadata"];

/**
 * A stored block in the shape that all sides have today: what is already so stays the same object. A call of earlier
 * versions holds its answer, too. `id` names blocks that have no name of their own.
 */
export function inTodaysShape(block: ContentBlock, id: string): readonly ContentBlock[] {
  const fields = block as unknown as Readonly<Record<string, unknown>>;
  if (UNSEEN.includes(block.type)) return [];
  if (block.type === "text" && typeof fields["text"] !== "string")
    return [{ ...block, type: "text", text: text(fields["content"]) ?? "" }];
  if (block.type === "thinking" && typeof fields["thinking"] !== "string")
    return [{ ...block, type: "thinking", thinking: text(fields["content"]) ?? text(fields["text"]) ?? "" }];
  return block.type === "tool_call" ? convertLegacyToolCall(fields, id) : [block];
}

function convertLegacyToolCall(call: Readonly<Record<string, unknown>>, id: string): ContentBlock[] {
  const { output, error } = call;
  const callId = text(call["tool_call_id"]) ?? id;
  const input = [call["input"], call["args"], call["data"]].find((value) => value !== undefined);
  const content = written(output) || written(error);
  return [
    {
      type: "tool_use",
      id: callId,
      name: text(call["tool_name"]) ?? "unknown",
      input: isRecord(input) ? input : {},
      block_id: text(call["block_id"]) ?? callId,
    },
    ...(content || error
      ? [
          {
            type: "tool_result" as const,
            tool_use_id: callId,
            content,
            is_error: Boolean(error),
            block_id: `${callId}-result`,
          },
        ]
      : []),
  ];
}

function written(value: unknown): string {
  if (value === undefined || value === null || value === false || value === true) return "";
  return typeof value === "string" ? value : JSON.stringify(value);
}
