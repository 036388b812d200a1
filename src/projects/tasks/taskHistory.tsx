/*
 * Loads a task's events and shows them newest first, each with its actor, age, details and, where
 * one can be found, a button to its conversation. The events are passed through
 * withoutPreparations before drawing, while the details and the session come from the task facts,
 * which also consult the current task. The query depends on the task's version, so a change to the
 * task brings its new history without an explicit invalidation.
 */
import { useQuery } from "@tanstack/react-query";
import { useTranslation } from "react-i18next";
import { PROJECT_TASK, type ProjectTaskEvent, type ProjectTaskEventType } from "#protocol/api/projectTask.ts";
import { apiService } from "#src/services/api.ts";
import { Age } from "#src/ui/age.tsx";
import { Button } from "#src/ui/button.tsx";
import { TitledCard } from "#src/ui/page.tsx";
import { openRun } from "./startRun.ts";
import { describeTaskEvent, resolveTaskEventSessionId } from "./taskFacts.ts";
import type { TaskPart } from "./taskPage.tsx";

/** What happened to the task, the latest first. */
export function TaskHistory({ project, task }: TaskPart) {
  const { t } = useTranslation("project");
  // A new version is a new key and starts with no data of its own. The placeholder keeps the
  // former events on screen until the new ones arrive, so the card does not flash empty after each
  // change. Before the first answer the list is simply empty.
  const { data: events = [] } = useQuery({
    queryKey: ["project-task-events", task.id, task.version],
    queryFn: async () => (await apiService.call(PROJECT_TASK.EVENTS(project.id, task.id))).events,
    placeholderData: (before) => before,
  });
  // Each text continues the actor's name, which is drawn in front of it. That is why the two about
  // a run's end begin with "的": the name and the text together read as "somebody's agent
  // finished". The Record type demands an entry for each event type.
  const names: Record<ProjectTaskEventType, string> = {
    created: t("event.created", "创建了任务"),
    updated: t("event.updated", "修改了任务"),
    assigned: t("event.reassigned", "重新指派了任务"),
    accepted: t("event.accepted", "接受了任务"),
    rejected: t("event.rejected", "拒绝了任务"),
    cancelled: t("event.cancelled", "取消了任务"),
    reopened: t("event.reopened", "重新打开了任务"),
    execution_configured: t("event.configured", "确认了执行配置"),
    run_prepared: t("event.prepared", "准备了一次执行"),
    run_started: t("event.started", "让 Agent 开始执行"),
    run_completed: t("event.ended", "的 Agent 完成了一轮执行"),
    run_failed: t("event.failed", "的 Agent 执行失败"),
    result_visibility_changed: t("event.visibility", "更改了结果的可见范围"),
    result_accepted: t("event.completed", "完成了任务"),
  };
  return (
    <TitledCard title={t("activity", "动态")}>
      <ol className="flex flex-col gap-3 px-4 py-3">
        {withoutPreparations(events).map((event) => {
          // Asked with the whole task because an event often names its run and not its session;
          // the session is then found among the task's conversations.
          const sessionId = resolveTaskEventSessionId(event, task);
          return (
            <li key={event.id} className="text-sm">
              <div className="flex items-baseline gap-2">
                <span className="min-w-0 flex-1">
                  <span className="font-semibold">{event.actor_name}</span> {names[event.event_type]}
                </span>
                <Age time={event.created_at} />
              </div>
              {describeTaskEvent(t, event, task).map((line) => (
                <p key={line} className="line-clamp-3 text-muted wrap-anywhere">
                  {line}
                </p>
              ))}
              {sessionId && (
                <Button
                  variant="link"
                  className="h-auto px-0"
                  onClick={() => void openRun(project.id, sessionId)}
                >
                  {t("run.open", "打开会话")}
                </Button>
              )}
            </li>
          );
        })}
      </ol>
    </TitledCard>
  );
}

/** A run that has begun needn't be told twice. The latest stands first. */
function withoutPreparations(events: readonly ProjectTaskEvent[]): ProjectTaskEvent[] {
  // The runs that have a start event, wherever it stands in the list. For other events flatMap
  // contributes an empty array and so adds nothing.
  const begun = new Set(
    events.flatMap(({ event_type, payload }) => (event_type === "run_started" ? payload["run_id"] : [])),
  );
  // Events prepared r1, started r1, prepared r2 become prepared r2, started r1: the first
  // preparation is covered by its start, the second still stands alone. The incoming order is
  // taken to be oldest first. Filtering makes a new array, so reverse, which works in place,
  // leaves the query's cached events as they were.
  return events
    .filter(({ event_type, payload }) => event_type !== "run_prepared" || !begun.has(payload["run_id"]))
    .reverse();
}
