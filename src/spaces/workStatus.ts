/*
 * Translates a task's status through one table of labels, with Chinese defaults for missing texts.
 */
import type { TFunction } from "i18next";
import type { TaskWorkStatus } from "#protocol/api/projectTask.ts";

/** How far a project's task is, in words. */
export function workStatusLabel(t: TFunction<"project">, status: TaskWorkStatus): string {
  // The Record type makes the compiler ask for a label as soon as the protocol gains a status.
  const labels: Record<TaskWorkStatus, string> = {
    todo: t("workStatus.todo", "待开始"),
    in_progress: t("workStatus.inProgress", "进行中"),
    in_review: t("workStatus.inReview", "待验收"),
    blocked: t("workStatus.blocked", "受阻"),
    done: t("workStatus.done", "已完成"),
    cancelled: t("workStatus.cancelled", "已取消"),
  };
  return labels[status];
}
