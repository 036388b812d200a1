import { CircleCheck, CircleDashed, CirclePause } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { TodoItem } from "#protocol/agent/todo.ts";
import { cx } from "#src/ui/className.ts";
import { Spinner } from "#src/ui/progress.tsx";

export interface TodoProgressListProps {
  todos: readonly TodoItem[];
  /** Whether the agent is at work; while it rests, what it had begun is paused. */
  isRunning: boolean;
  id?: string;
  className?: string;
}

/** An agent's tasks, and how each stands. */
export function TodoProgressList({ todos, isRunning, id, className }: TodoProgressListProps) {
  const { t } = useTranslation("chat");
  return (
    <ul id={id} aria-label={t("card.todo", "待办事项")} className={className}>
      {todos.map((todo) => (
        <TodoRow key={todo.id} todo={todo} isRunning={isRunning} />
      ))}
    </ul>
  );
}

function TodoRow({ todo: { content, status }, isRunning }: { todo: TodoItem; isRunning: boolean }) {
  const isOver = status === "completed" || status === "cancelled";
  return (
    <li className="flex gap-2 py-1">
      <span className="flex h-5 items-center">
        <TodoSign state={ROW_STATES[status === "in_progress" && !isRunning ? "paused" : status]} />
      </span>
      <span
        className={cx(
          "min-w-0 break-words",
          isOver && "text-muted",
          status === "cancelled" && "line-through",
        )}
      >
        {content}
      </span>
    </li>
  );
}

const ROW_STATES = {
  completed: "done",
  cancelled: "waiting",
  pending: "waiting",
  in_progress: "working",
  paused: "paused",
} as const;

export function TodoSign({ state }: { state: TodoSignState }) {
  if (state === "working") return <Spinner size={14} />;
  const [Icon, color] = SIGNS[state];
  return <Icon size={14} aria-hidden className={cx("shrink-0", color)} />;
}

const SIGNS = {
  done: [CircleCheck, "text-success"],
  paused: [CirclePause, "text-muted"],
  waiting: [CircleDashed, "text-muted"],
} as const;

type TodoSignState = "working" | keyof typeof SIGNS;
