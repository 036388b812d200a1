import { type ContentBlock, isBlock, type ToolResultBlock } from "#protocol/agent/messages.ts";
import { parseTodoItem, type TodoItem } from "#protocol/agent/todo.ts";
import { TodoProgressList } from "../todoProgressList.tsx";
import type { ToolCardProps } from "#src/chat/runtime/toolCards.tsx";
import { readAnswer } from "./useToolCall.ts";

/** The tasks that a finished list had. */
export const TodoCard = ({ call: { data } }: ToolCardProps) => (
  <TodoProgressList todos={closedTodos(data)} isRunning={false} className="ml-6" />
);

/** What a call has changed stands above the composer: only the one that closes the list has a step of its own. */
export const isQuietTodo = (block: ContentBlock, result: ToolResultBlock | undefined): boolean =>
  isBlock(block, "tool_use") &&
  block.name === "todo" &&
  closedTodos(readAnswer(result, undefined).data ?? {}).length === 0;

function closedTodos({ closed, items }: Readonly<Record<string, unknown>>): TodoItem[] {
  if (closed !== true || !Array.isArray(items)) return [];
  return items.flatMap((item) => parseTodoItem(item, { allowCompleted: true }) ?? []);
}

/** How many entries of a to-do list are done: "3/4". */
export function progressOf(data: Readonly<Record<string, unknown>>): string {
  const todos = closedTodos(data).filter(({ status }) => status !== "cancelled");
  return `${todos.filter(({ status }) => status === "completed").length}/${todos.length}`;
}
