import { ChevronUp } from "lucide-react";
import { type KeyboardEvent, useId, useState } from "react";
import { useTranslation } from "react-i18next";
import { hasSubagentEnded } from "#protocol/agent/subagents.ts";
import { useSessionBusy } from "#src/chat/runtime/runState.ts";
import { useSubagents } from "#src/chat/runtime/subagents.ts";
import { TodoProgressList, TodoSign } from "#src/chat/view/todoProgressList.tsx";
import { Button } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { typedKey } from "#src/ui/ime.ts";
import { Tooltip } from "#src/ui/tooltip.tsx";
import { summarizeTodoProgress, type TodoSummary } from "./summarizeTodoProgress.ts";
import { useSessionTodos } from "./useSessionTodos.ts";

export interface TodoProgressStripProps {
  sessionId: string;
  /** Why the agent can't simply go on; null when it can. */
  whyNotContinue: string | null;
  onContinue: () => void;
}

/** How far the agent is with its list, in one line; the whole list on demand. */
export function TodoProgressStrip({ sessionId, whyNotContinue, onContinue }: TodoProgressStripProps) {
  const { t } = useTranslation("chat");
  const todos = useSessionTodos(sessionId);
  const isBusy = useSessionBusy(sessionId);
  const hasSubagents = useSubagents(sessionId).some(({ status }) => !hasSubagentEnded(status));
  // The session's own run goes first: while it is busy, subagents still at work don't make it
  // "delegated".
  const agent = isBusy ? "working" : hasSubagents ? "delegated" : "resting";
  const [isOpen, setOpen] = useState(false);
  const listId = useId();
  // Has to stay below all the hooks, since React needs the same ones on every render.
  if (todos.length === 0) return null;

  const summary = summarizeTodoProgress(todos, agent);
  const { done, total, state } = summary;
  // Hangs on the summary button, so Escape closes the list only while that has the focus.
  const closeByEscape = (event: KeyboardEvent) => {
    if (typedKey(event) === "Escape") setOpen(false);
  };
  // Cancelled tasks are in neither number: of five with one cancelled and two completed, done is 2
  // and total is 4, so the button shows. If all are cancelled, both are 0 and it doesn't.
  const canContinue = agent === "resting" && done < total;
  // The sign has no look of its own for "delegated" here and gets "working". The bar needs total
  // above zero, as 0 / 0 would give NaN for its scale; with 2 of 4 done it is scaled to 0.5.
  return (
    <section className="overflow-hidden rounded-sheet border border-line">
      {isOpen && (
        <TodoProgressList
          id={listId}
          todos={todos}
          isRunning={agent !== "resting"}
          className="max-h-60 overflow-y-auto border-b border-line px-3 py-2"
        />
      )}
      <div className="relative flex h-8 items-center gap-2 pr-1 pl-3">
        <button
          type="button"
          aria-expanded={isOpen}
          aria-controls={listId}
          aria-label={t("card.todoOpenDetails", "查看全部待办，已完成 {{done}} / {{total}}", { done, total })}
          onClick={() => setOpen(!isOpen)}
          onKeyDown={closeByEscape}
          className="flex h-full min-w-0 flex-1 items-center gap-2 text-left"
        >
          <TodoSign state={state === "delegated" ? "working" : state} />
          <Label summary={summary} />
          <span className="text-muted tabular-nums">
            {t("card.todoProgressText", "{{done}}/{{total}}", { done, total })}
          </span>
          <ChevronUp
            size={14}
            aria-hidden
            className={cx(
              "mr-2 text-faint transition-transform duration-(--motion-fast)",
              isOpen && "rotate-180",
            )}
          />
        </button>
        {canContinue && (
          <Tooltip content={whyNotContinue}>
            <Button
              size="small"
              aria-disabled={whyNotContinue !== null || undefined}
              className="aria-disabled:opacity-50"
              onClick={() => {
                // aria-disabled only announces the state and the button still takes presses, so
                // the handler has to refuse them itself. A truly disabled button would get no
                // focus, and the tooltip with the reason couldn't be reached by keyboard.
                if (whyNotContinue !== null) return;
                setOpen(false);
                onContinue();
              }}
            >
              {t("card.todoContinue", "继续任务")}
            </Button>
          </Tooltip>
        )}
        {total > 0 && (
          <span
            className={cx(
              "pointer-events-none absolute inset-x-0 bottom-0 h-0.5 origin-left transition-transform duration-500",
              state === "done" ? "bg-success" : "bg-mark",
            )}
            style={{ transform: `scaleX(${done / total})` }}
          />
        )}
      </div>
    </section>
  );
}

/**
 * Names the current task in words that fit the state; "working" and "waiting" share the last
 * wording.
 */
function Label({ summary: { state, current } }: { summary: TodoSummary }) {
  const { t } = useTranslation("chat");
  // There is no current task when every one is cancelled. The text is then empty, but the element
  // stays and fills the space in the line.
  const content = current?.content ?? "";
  const text = () => {
    if (state === "done") return t("card.todoAllDone", "待办已完成");
    if (state === "delegated") return t("card.todoAwaitingSubagents", "等待子任务：{{content}}", { content });
    if (state === "paused") return t("card.todoPausedCurrent", "已暂停：{{content}}", { content });
    return content && t("card.todoCurrent", "当前：{{content}}", { content });
  };
  return <span className="min-w-0 flex-1 truncate">{text()}</span>;
}
