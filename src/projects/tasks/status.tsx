import type { TFunction } from "i18next";
import { useTranslation } from "react-i18next";
import type { ProjectTaskRecord, TaskPriority, TaskWorkStatus } from "#protocol/api/projectTask.ts";
import { workStatusLabel } from "#src/spaces/workStatus.ts";
import { Tag, type TagColor } from "#src/ui/tag.tsx";

/** How a task's states are called and coloured, wherever they show. */

export const BOARD_COLUMNS = ["todo", "in_progress", "in_review", "done"] as const;
export type BoardColumn = (typeof BOARD_COLUMNS)[number];

/** The column in which a task of this status stands. What is blocked waits for its person, like a result. */
export const columnOf = (status: TaskWorkStatus): BoardColumn =>
  status === "blocked" ? "in_review" : status === "cancelled" ? "done" : status;

const COLORS: Record<TaskWorkStatus, TagColor | "grey"> = {
  todo: "grey",
  in_progress: "blue",
  in_review: "purple",
  blocked: "red",
  done: "green",
  cancelled: "grey",
};

export function WorkStatusTag({ status }: { status: TaskWorkStatus }) {
  const { t } = useTranslation("project");
  return <Tag color={COLORS[status]}>{workStatusLabel(t, status)}</Tag>;
}

export function priorityLabel(t: TFunction<"project">, priority: TaskPriority): string {
  const labels: Record<TaskPriority, string> = {
    low: t("priorities.low", "低"),
    medium: t("priorities.medium", "中"),
    high: t("priorities.high", "高"),
    urgent: t("priorities.urgent", "紧急"),
  };
  return labels[priority];
}

/** How a task stands for the person to whom it was given. */
export function OwnStatusTag({ task }: { task: ProjectTaskRecord }) {
  const { t } = useTranslation("project");
  const { assignment_status: assignment, work_status: work } = task;
  if (assignment === "pending") return <Tag color="yellow">{t("status.pendingConfirmation", "待确认")}</Tag>;
  if (assignment === "rejected") return <Tag color="red">{t("status.rejected", "已拒绝")}</Tag>;
  if (work === "in_progress" || work === "in_review")
    return <Tag color="blue">{t("status.inProgress", "执行中")}</Tag>;
  return <Tag>{t("status.accepted", "已接受")}</Tag>;
}
