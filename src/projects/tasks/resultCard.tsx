/*
 * Shows the outcome of a task and, to the person who has it, the ways to publish it. What is
 * displayed is derived anew from the task on each render: its status picks between the handed-over
 * summary and the latest run's, and the run's status decides whether completing is possible. The
 * changes go out through useTaskAction, directly for the preview switch and through CompleteDialog
 * for finishing. Local state holds just whether that dialog is open.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { PROJECT_TASK } from "#protocol/api/projectTask.ts";
import { apiService } from "#src/services/api.ts";
import { Button } from "#src/ui/button.tsx";
import { Markdown } from "#src/ui/markdown.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { TitledCard } from "#src/ui/page.tsx";
import { Switch } from "#src/ui/switch.tsx";
import { ItemButton } from "../assets/itemButton.tsx";
import { CompleteDialog } from "./completeDialog.tsx";
import { isActiveRun, listTaskResultItems } from "./taskFacts.ts";
import type { TaskPart } from "./taskPage.tsx";
import { useTaskAction } from "./useTask.ts";

/** What came out: the agent's last answer and what it made, or what its person has handed over. */
export function ResultCard({ project, task, isOwn }: TaskPart) {
  const { t } = useTranslation("project");
  const { busyKey, act } = useTaskAction();
  const [isCompleting, setIsCompleting] = useState(false);
  const { latest_run: run, work_status: status } = task;
  const isDone = status === "done";
  // A finished task shows what its person wrote, even if that is empty; the run's summary does not
  // step in for it. Before that, the latest run speaks, or nothing when there has been no run.
  const words = isDone ? task.result_summary : (run?.result_summary ?? "");
  const items = listTaskResultItems(task);
  // A run that is still preparing does not count as work, so its person can complete the task
  // while no first message has been sent.
  const isAtWork = run !== null && isActiveRun(run.status) && run.status !== "preparing";
  const isOpen =
    !project.is_archived && task.assignment_status === "accepted" && !isDone && status !== "cancelled";
  // Needs an accepted task that is neither done nor cancelled, in a project that is not archived.
  // A blocked or in_review task therefore still qualifies once its run has stopped.
  const mayComplete = isOwn && isOpen && !isAtWork;
  const hasResult = Boolean(words) || items.length > 0;
  // Without words, items or a failure reason the card disappears for those who cannot complete the
  // task. Its own person still gets it, with a hint that there is no result yet.
  if (!hasResult && !run?.safe_failure_reason && !mayComplete) return null;

  // The switch takes its position from the task, not from local state, so it moves when the task
  // itself comes back changed. Its busyKey check keeps it disabled while an action is running.
  const show = (isShown: boolean) =>
    act("visibility", () =>
      apiService.call(PROJECT_TASK.VISIBILITY(project.id, task.id), {
        body: { result_visibility: isShown ? "project_preview" : "private" },
      }),
    );
  return (
    <TitledCard
      title={isDone ? t("published", "已发布交付物") : t("executionResult", "执行结果")}
      action={
        mayComplete && (
          <Button className="mr-2" onClick={() => setIsCompleting(true)}>
            {t("result.complete", "完成任务…")}
          </Button>
        )
      }
    >
      <div className="flex flex-col gap-3 px-4 py-3">
        {status === "blocked" && run?.safe_failure_reason && (
          <StatusNotice tone="warning" description={run.safe_failure_reason} />
        )}
        {words && <Markdown text={words} />}
        {items.length > 0 && (
          <ul aria-label={t("cloudDeliverables", "云端交付物")} className="flex flex-wrap gap-2">
            {items.map((item) => (
              <li key={item.id} className="max-w-full">
                <ItemButton projectId={project.id} item={item} />
              </li>
            ))}
          </ul>
        )}
        {!hasResult && mayComplete && (
          <p className="text-muted">{t("result.none", "还没有结果。也可以自己完成，再写下结论。")}</p>
        )}
        {/* what the last assignee let everybody see stays so */}
        {isOwn && !isDone && hasResult && run?.chat_session_id && run.status !== "preparing" && (
          <div className="flex items-center justify-between gap-3 border-t border-line pt-3">
            <span>
              <span className="block">{t("result.preview", "先给大家看")}</span>
              <span className="block text-sm text-muted">
                {t("result.previewHint", "完成之前，其他成员也能看到摘要与产物。")}
              </span>
            </span>
            <Switch
              aria-label={t("result.preview", "先给大家看")}
              checked={task.result_visibility === "project_preview"}
              disabled={busyKey !== null}
              onCheckedChange={(isShown) => void show(isShown)}
            />
          </div>
        )}
      </div>
      {isCompleting && (
        <CompleteDialog project={project} task={task} onClose={() => setIsCompleting(false)} />
      )}
    </TitledCard>
  );
}
