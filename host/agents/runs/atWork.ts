/*
 * Lists the commands and subagents that a conversation shows as unfinished, as short labels with
 * commands first.
 */
import { isBlock, type StoredMessage } from "#protocol/agent/messages.ts";
import { commandsLeft } from "./commandsLeft.ts";

/** What goes on by itself in the background, as far as the conversation tells. */
export function atWork(messages: readonly StoredMessage[]): string[] {
  const blocks = messages.flatMap(({ content_blocks_json: own = [] }) => own);
  const commands = commandsLeft(messages).map(({ tool_use_id }) => {
    // The left command has only an id, so its words come from the call with that id. If there is
    // none, "a command" is said instead.
    const call = blocks.find((block) => isBlock(block, "tool_use") && block.id === tool_use_id);
    return call && isBlock(call, "tool_use") ? `command: ${String(call.input.command)}` : "a command";
  });
  const subagents = blocks.flatMap((block) => {
    const { kind, data } = (isBlock(block, "tool_result") && block.presentation) || {};
    // Anything but a list of runs counts as none.
    const runs = kind === "subagent_result" && Array.isArray(data?.runs) ? data.runs : [];
    return runs.flatMap(({ status, label }) =>
      ["queued", "running"].includes(status) ? [`subagent: ${label}`] : [],
    );
  });
  return [...commands, ...subagents];
}
