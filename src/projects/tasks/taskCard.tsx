/*
 * Draws one task as a single button that opens it. What it shows is derived from the task record
 * on each render, apart from one fact looked up elsewhere: whether the responsible person has left
 * the project. That lookup and the assignment status together choose between a line saying the
 * person is no longer there and the usual status followed by the name. The rows for agent,
 * workspace, failure and result appear when the task has something to fill them.
 */
import { Bot, Folder } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { ProjectTaskRecord } from "#protocol/api/projectTask.ts";
import { UserAvatar } from "#src/ui/avatar.tsx";
import { cx } from "#src/ui/className.ts";
import { Markdown } from "#src/ui/markdown.tsx";
import { useHasLeft } from "../queries.ts";
import { priorityLabel, WorkStatusTag } from "./status.tsx";

interface TaskCardProps {
  task: ProjectTaskRecord;
  onOpen: () => void;
}

/** A task on the board: who does it, with which agent and where, and what came out. */
export function TaskCard({ task, onOpen }: TaskCardProps) {
  const { t } = useTranslation("project");
  const { title, description, priority, work_status, assignment_status, responsible_user: person } = task;
  const { selected_agent: agent, project_workspace: workspace, latest_run: run } = task;
  // Built inside the component because the labels need t. It is indexed directly by
  // assignment_status, so a further status needs an entry here or the card prints "undefined"
  // before the name.
  const assignments = {
    pending: t("status.pendingConfirmation", "待确认"),
    rejected: t("status.rejected", "已拒绝"),
    accepted: t("status.accepted", "已接受"),
  };
  // whoever has left has refused nothing
  const isMissing = useHasLeft(task.project_id, person.id) && assignment_status === "rejected";
  // An empty summary on the task falls through to the one of its latest run, which ?? would not
  // do: "" on the task and "Draft ready" on the run gives "Draft ready". With neither, the result
  // row is left out.
  const result = task.result_summary || run?.result_summary;
  const isPressing = priority === "urgent" || priority === "high";
  // The aria-label replaces the button's inner text for screen readers, which is why it carries
  // the title. Of the work statuses, blocked and cancelled get a tag. The failure reason also
  // needs the blocked status, so a reason still held by the latest run disappears once the task
  // moves on.
  return (
    <button
      type="button"
      aria-label={t("task.open", "查看任务详情：{{title}}", { title })}
      onClick={onOpen}
      className="flex w-full flex-col gap-1 rounded-card border border-line bg-raised p-2 text-left text-sm hover:border-line-strong focus-visible:outline-2 focus-visible:outline-ring"
    >
      <span className="flex h-5 w-full items-center justify-between gap-2">
        <span className={cx("text-xs", isPressing ? "text-warning" : "text-muted")}>
          {t("task.priority", "{{priority}}优先级", { priority: priorityLabel(t, priority) })}
        </span>
        {(work_status === "blocked" || work_status === "cancelled") && <WorkStatusTag status={work_status} />}
      </span>
      <span className="line-clamp-2 text-base font-semibold wrap-anywhere">{title}</span>
      {description && <span className="w-full truncate text-muted">{description}</span>}
      <span className="flex h-5 w-full items-center gap-1.5">
        <UserAvatar name={person.name} avatarUrl={person.avatar} seed={person.id} size={20} decorative />
        <span className="min-w-0 truncate">
          {isMissing
            ? t("assignment.left", "{{name}} 已不在 Project 中", { name: person.name })
            : `${assignments[assignment_status]} · ${person.name}`}
        </span>
      </span>
      {(agent ?? workspace) && (
        <span className="flex h-5 w-full items-center gap-1.5 text-muted [&_svg]:shrink-0 [&_svg]:text-faint">
          {agent && (
            <>
              <Bot size={14} aria-hidden />
              <span className="truncate">{agent.name}</span>
            </>
          )}
          {workspace && (
            <>
              <Folder size={14} aria-hidden />
              <span className="truncate">{workspace.name}</span>
            </>
          )}
        </span>
      )}
      {run?.safe_failure_reason && work_status === "blocked" && (
        <span className="line-clamp-3 text-warning">{run.safe_failure_reason}</span>
      )}
      {result && (
        <span className="mt-1 w-full border-t border-line pt-1.5">
          <span className="block font-semibold">{t("executionResult", "执行结果")}</span>
          {/* inside a button nothing else takes a press */}
          <span inert className="line-clamp-2">
            <Markdown text={result} />
          </span>
        </span>
      )}
    </button>
  );
}
