import { z } from "zod";
import {
  applyTodoAction,
  replayTodoCalls,
  TODO_ACTIONS,
  TODO_STATUSES,
  type TodoCall,
  type TodoItem,
  todoCallsOf,
} from "#protocol/agent/todo.ts";
import { isBlock, type StoredMessage } from "#protocol/agent/messages.ts";
import type { RunRef, Tool, ToolSurroundings } from "../contracts.ts";
import { ToolFailure } from "./failure.ts";
import { describeTodos } from "./result.ts";

const item = {
  type: "object",
  properties: {
    id: { type: "string" },
    content: { type: "string" },
    status: { type: "string", enum: TODO_STATUSES },
  },
  required: ["id", "content", "status"],
};

/**
 * The tool's arguments, only described here: what is missing or wrong is told by the rules themselves, whose words help
 * more.
 */
const input = z.looseObject({
  action: z.unknown().meta({ type: "string", enum: TODO_ACTIONS }),
  items: z.unknown().optional().meta({ type: "array", items: item, description: "For open" }),
  item: z.unknown().optional().meta({ type: "object", description: "For add, like one of items" }),
  id: z.unknown().optional().meta({ type: "string", description: "For update and remove" }),
  content: z.unknown().optional().meta({ type: "string" }),
  status: z.unknown().optional().meta({ type: "string", enum: TODO_STATUSES }),
});

/** The agent's list of tasks follows from its calls in the conversation: nothing is kept beside them. */
export function todoTool(messages: ToolSurroundings["messages"]) {
  /** The calls of each run whose answers may not stand in the conversation yet. */
  const answered = new Map<string, TodoCall[]>();

  const tool: Tool<z.infer<typeof input>> = {
    name: "todo",
    description:
      "Your list of tasks, which the person sees. Use it for work of several steps: open it with all tasks, set one to " +
      "in_progress while you work on it, to completed when it is done, and close the list at the end.",
    input,
    access: () => [{ kind: "object", name: "todo", writes: true }],

    async run(given, { run, callId }) {
      const known = answered.get(run.runId) ?? [];
      const { activeTodos } = replayTodoCalls([...answeredCalls(await messages(run), known), ...known]);
      const result = applyTodoAction({ open: activeTodos.length > 0 ? activeTodos : null }, given);
      if (!result.ok)
        throw new ToolFailure(
          result.error_kind,
          [`${result.message}.`, result.hint, describeOpen(activeTodos)].filter(Boolean).join(" "),
        );
      answered.set(run.runId, [...known, { id: callId, input: given }]);
      return {
        success: true,
        data: { action: result.action, items: result.snapshot, closed: result.closed },
      };
    },
  };

  return { tool, endRun: ({ runId }: RunRef) => void answered.delete(runId) };
}

/** Tells the model the list as it is now: after a summary it no longer knows the ids. */
const describeOpen = (items: readonly TodoItem[]) =>
  items.length > 0 ? `The list as it is now:\n${describeTodos(items)}` : "No list is open.";

/** A call stands in the conversation before it is answered. */
function answeredCalls(messages: readonly StoredMessage[], known: readonly TodoCall[]): TodoCall[] {
  const blocks = messages.flatMap(({ content_blocks_json: own = [] }) => own);
  const done = new Set(blocks.flatMap((block) => (isBlock(block, "tool_result") ? [block.tool_use_id] : [])));
  return todoCallsOf(messages)
    .filter(({ id }) => done.has(id) && !known.some((call) => call.id === id))
    .map(({ id, input }) => ({ id, input }));
}
