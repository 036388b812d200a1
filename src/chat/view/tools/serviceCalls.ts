import type { ContentBlock, ToolResultBlock, ToolUseBlock } from "#protocol/agent/messages.ts";
import { isBlock } from "#protocol/agent/messages.ts";
import { isRecord, text } from "#src/bridge/values.ts";

/**
 * Some tools a model's service carries out itself: it searches the web, runs code, or asks a connector. Its blocks are
 * shown like the calls of all other tools.
 */
export function toolUseIn(block: ContentBlock): ToolUseBlock | undefined {
  if (isBlock(block, "tool_use")) return block;
  if (block.type !== "server_tool_use" && block.type !== "mcp_tool_use") return undefined;
  const { id, name, server_name: server, input } = block as Readonly<Record<string, unknown>>;
  const tool = text(name) ?? "web_search";
  return {
    ...block,
    type: "tool_use",
    id: text(id) ?? block.block_id ?? "",
    // as agents call those of the person's own connectors
    name: text(server) ? `${text(server)}__${tool}` : tool,
    input: isRecord(input) ? input : {},
  };
}

/** What a call came to, whoever carried it out. */
export function toolResultIn(block: ContentBlock): ToolResultBlock | undefined {
  if (isBlock(block, "tool_result")) return block;
  const { tool_use_id: id, content, is_error } = block as Readonly<Record<string, unknown>>;
  if (!block.type.endsWith("_tool_result") || !text(id)) return undefined;
  const parts = Array.isArray(content) ? content.filter(isRecord) : [];
  const code = isRecord(content) ? text(content["error_code"]) : undefined;
  const words = parts.flatMap((part) => text(part["text"]) ?? []).join("\n");
  const hasFailed = is_error === true || code !== undefined;
  const data = isRecord(content) ? content : words ? { text: words } : { results: parts };
  const answer = hasFailed ? { success: false, error: code ?? words } : { success: true, data };
  return {
    type: "tool_result",
    tool_use_id: text(id)!,
    content: JSON.stringify(answer),
    is_error: hasFailed,
  };
}
