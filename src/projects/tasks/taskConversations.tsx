/*
 * Lists the runs of a task as rows that open their conversation. The rows come from
 * listTaskConversations, which falls back to the latest run when the task carries no list of its
 * own. A row without a session id stays visible but disabled, and its second line says why, in
 * words that depend on whether the task is the reader's own.
 */
import { ChevronRight } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { TaskRunStatus } from "#protocol/api/projectTask.ts";
import { getCurrentLanguage } from "#src/services/i18n.ts";
import { Badge } from "#src/ui/badge.tsx";
import { ListCard } from "#src/ui/page.tsx";
import { formatMoment } from "#src/ui/times.ts";
import { openRun } from "./startRun.ts";
import { listTaskConversations } from "./taskFacts.ts";
import type { TaskPart } from "./taskPage.tsx";

/** The conversations in which agents have worked on the task. Only its person can open them. */
export function TaskConversations({ project, task, isOwn }: TaskPart) {
  const { t } = useTranslation("project");
  const conversations = listTaskConversations(task);
  // Nothing is drawn without conversations, not even the card's title. Hooks must stay above this
  // line, since React needs them called in the same order on each render.
  if (conversations.length === 0) return null;
  // The kind stands in for a missing title. It is then left out of the second line, so a run
  // without a title does not name its kind twice.
  const kinds = { preparation: t("run.preparation", "准备"), execution: t("session.work", "执行") };
  // Typed as a full Record, so a status added to TaskRunStatus fails to compile until it has a
  // label.
  const statuses: Record<TaskRunStatus, string> = {
    preparing: t("runStatus.preparing", "准备中"),
    pending: t("runStatus.pending", "排队中"),
    running: t("runStatus.running", "执行中"),
    completed: t("runStatus.completed", "已完成"),
    failed: t("runStatus.failed", "失败"),
    cancelled: t("runStatus.cancelled", "已停止"),
  };
  // The second line is built from parts that may be empty or false, and filter(Boolean) drops
  // those before joining, so no stray separator remains. An untitled, completed execution with a
  // session gives "执行" above and "已完成 · " with the time below.
  return (
    <ListCard title={t("run.list", "执行会话")}>
      {conversations.map(({ run_id, session_id, kind, run_status, title, is_active, created_at }) => (
        <li key={run_id}>
          <button
            type="button"
            disabled={!session_id}
            onClick={() => void openRun(project.id, session_id)}
            className="flex w-full items-center gap-2 px-4 py-2 text-left -outline-offset-2 not-disabled:hover:bg-hover focus-visible:outline-2 focus-visible:outline-ring"
          >
            <span className="min-w-0 flex-1">
              <span className="flex items-center gap-2">
                <span className="truncate">{title || kinds[kind]}</span>
                {is_active && <Badge tone="accent">{t("run.active", "进行中")}</Badge>}
              </span>
              <span className="block truncate text-sm text-muted">
                {[
                  title && kinds[kind],
                  statuses[run_status],
                  formatMoment(created_at, getCurrentLanguage()),
                  !session_id &&
                    (isOwn
                      ? t("run.notYours", "已删除，或属于之前的责任人")
                      : t("run.ownOnly", "仅责任人可打开")),
                ]
                  .filter(Boolean)
                  .join(" · ")}
              </span>
            </span>
            {session_id && <ChevronRight size={16} aria-hidden className="shrink-0 text-faint" />}
          </button>
        </li>
      ))}
    </ListCard>
  );
}
