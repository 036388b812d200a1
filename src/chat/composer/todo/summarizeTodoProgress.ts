import type { TodoItem } from "#protocol/agent/todo.ts";

export interface TodoSummary {
  done: number;
  total: number;
  /** Which task the line names. */
  current: TodoItem | undefined;
  state: "done" | "working" | "delegated" | "paused" | "waiting";
}

/** An agent that has handed out work goes on by itself when that is done; what one that rests had begun is paused. */
export type AgentState = "working" | "delegated" | "resting";

export function summarizeTodoProgress(todos: readonly TodoItem[], agent: AgentState): TodoSummary {
  const counted = todos.filter(({ status }) => status !== "cancelled");
  const done = counted.filter(({ status }) => status === "completed").length;
  const first = (wanted: TodoItem["status"]) => counted.find(({ status }) => status === wanted);
  const current = first("in_progress") ?? first("paused") ?? first("pending") ?? counted.at(-1);
  return { done, total: counted.length, current, state: stateOf() };

  function stateOf(): TodoSummary["state"] {
    if (counted.length > 0 && done === counted.length) return "done";
    if (current?.status === "paused") return "paused";
    if (current?.status !== "in_progress") return "waiting";
    return agent === "resting" ? "paused" : agent;
  }
}
