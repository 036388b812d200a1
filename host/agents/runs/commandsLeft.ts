import { isBlock, type StoredMessage, type ToolResultBlock } from "#protocol/agent/messages.ts";
import { textForModel } from "../tools/result.ts";

const RUN_COMMAND = "run_terminal_command";

/** The calls whose command went on in the background, and of whose end the conversation doesn't know. */
export function commandsLeft(messages: readonly StoredMessage[]): ToolResultBlock[] {
  return messages.flatMap(({ content_blocks_json: blocks = [] }) => {
    const isCommand = (id: string) =>
      blocks.some((block) => isBlock(block, "tool_use") && block.id === id && block.name === RUN_COMMAND);
    return blocks.filter(
      (block): block is ToolResultBlock =>
        isBlock(block, "tool_result") && isRunning(block) && isCommand(block.tool_use_id),
    );
  });
}

/** Marks a command that was left running as ended: it doesn't outlive its host. */
export function endedWithHost(block: ToolResultBlock): ToolResultBlock {
  const result = JSON.parse(block.content);
  const data = { ...result.data, status: "killed", killed_reason: "app_exit", backgrounded: false };
  const content = JSON.stringify({ ...result, data, status: "killed" });
  return { ...block, content, model_text: textForModel(RUN_COMMAND, content) };
}

function isRunning({ content }: ToolResultBlock): boolean {
  // most results are long, and of other tools
  if (!content.includes('"backgrounded":true')) return false;
  try {
    return JSON.parse(content).data?.status === "running";
  } catch {
    return false;
  }
}
