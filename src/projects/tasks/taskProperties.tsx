/*
 * Shows a task's facts and lets members with a working role change its assignee, priority and
 * cancelled state in place. All three controls send their change through one update action, so
 * they share a single busy key. What is editable depends on the role, the project being archived,
 * the task being over and a run being at work. Nothing is changed locally: the controls show the
 * values of the task passed in.
 */
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { PROJECT_TASK, TASK_PRIORITIES, type UpdateProjectTaskRequest } from "#protocol/api/projectTask.ts";
import { apiService } from "#src/services/api.ts";
import { getCurrentLanguage } from "#src/services/i18n.ts";
import { Button } from "#src/ui/button.tsx";
import { TitledCard } from "#src/ui/page.tsx";
import { cx } from "#src/ui/className.ts";
import { Select } from "#src/ui/select.tsx";
import { formatMoment } from "#src/ui/times.ts";
import { mayWork, nameOfMember, useProjectMembers } from "../queries.ts";
import { priorityLabel, WorkStatusTag } from "./status.tsx";
import { isActiveRun } from "./taskFacts.ts";
import type { TaskPart } from "./taskPage.tsx";
import { useTaskAction } from "./useTask.ts";

/** The facts of a task: who does it, how pressing it is, and where it is done. */
export function TaskProperties({ project, task }: TaskPart) {
  const { t } = useTranslation("project");
  const { busyKey, act } = useTaskAction();
  const { members } = useProjectMembers(project.id);
  // Role and archive decide this for the whole card. Whether the task is over is kept apart,
  // because reopening must remain possible for a task that is done or cancelled.
  const mayEdit = mayWork(project.my_role) && !project.is_archived;
  const run = task.latest_run;
  // True for a pending or running run. One that is still being prepared does not count, so the
  // assignee can be changed and the task cancelled during preparation.
  const isAtWork = run !== null && isActiveRun(run.status) && run.status !== "preparing";
  // Locks the assignee and the priority, and turns the button at the bottom from cancelling to
  // reopening.
  const isOver = task.work_status === "done" || task.work_status === "cancelled";
  // Sends just the fields it is given. The fixed key "update" is what busyKey is compared with
  // below, so the button shows its progress for a change of assignee or priority too.
  const update = (body: UpdateProjectTaskRequest) =>
    void act("update", () =>
      apiService.call(PROJECT_TASK.UPDATE(project.id, task.id), { method: "PATCH", body }),
    );
  const { id: personId, name: personName } = task.responsible_user;
  // Members whose role doesn't let them work are not offered. The list is also what the present
  // assignee is checked against, so someone who stayed but lost such a role is added back like
  // someone who left.
  const takers = members.filter(({ role }) => mayWork(role));
  // The map makes a fresh array, so the unshift below does not touch the shared list of members.
  const people = takers.map((member) => ({ value: member.user_id, label: nameOfMember(member) }));
  // nobody has it then, and whoever refused can be asked again
  const isRefused = task.assignment_status === "rejected";
  // whoever has left the project since
  if (!isRefused && !takers.some(({ user_id }) => user_id === personId))
    people.unshift({ value: personId, label: personName });
  // After a refusal the assignee select has no value and shows the name as its placeholder, so
  // choosing the same person again counts as a change and asks them anew. The assignee is locked
  // while a run is at work, whereas the priority is not. An update of the assignee carries the
  // version it was based on; one of the priority does not.
  return (
    <TitledCard title={t("properties", "属性")}>
      <dl className="flex flex-col gap-1 px-4 py-3">
        <Property label={t("task.status", "状态")}>
          <WorkStatusTag status={task.work_status} />
        </Property>
        <Property label={t("assignee", "指派人")}>
          {mayEdit && !isOver ? (
            <Select
              quiet
              className="-ml-2"
              aria-label={t("assignee", "指派人")}
              value={isRefused ? undefined : personId}
              placeholder={personName}
              disabled={busyKey !== null || isAtWork}
              // of two who take it at once, the second one hears of the first
              onValueChange={(id) => update({ responsible_user_id: id, expected_version: task.version })}
              options={people}
            />
          ) : (
            personName
          )}
        </Property>
        <Property label={t("priority", "优先级")}>
          {mayEdit && !isOver ? (
            <Select
              quiet
              className="-ml-2"
              aria-label={t("priority", "优先级")}
              value={task.priority}
              disabled={busyKey !== null}
              onValueChange={(priority) => update({ priority })}
              options={TASK_PRIORITIES.map((value) => ({ value, label: priorityLabel(t, value) }))}
            />
          ) : (
            priorityLabel(t, task.priority)
          )}
        </Property>
        {task.selected_agent && (
          <Property label={t("collab:presence.agent", "Agent")}>{task.selected_agent.name}</Property>
        )}
        {task.project_workspace && (
          <Property label={t("workspace", "工作空间")}>{task.project_workspace.name}</Property>
        )}
        <Property label={t("task.maker", "创建人")}>{task.created_by.name}</Property>
        <Property label={t("createdAt", "创建时间")}>
          {formatMoment(task.created_at, getCurrentLanguage())}
        </Property>
      </dl>
      {mayEdit && (
        <div className="border-t border-line px-4 py-2">
          <Button
            variant="quiet"
            className="-ml-3"
            disabled={isAtWork}
            loading={busyKey === "update"}
            onClick={() => update({ work_status: isOver ? "todo" : "cancelled" })}
          >
            {isOver ? t("task.reopen", "重新打开") : t("task.cancel", "取消任务")}
          </Button>
        </div>
      )}
    </TitledCard>
  );
}

/**
 * Plain text is cut off with an ellipsis. Truncation hides overflow, which would also clip
 * controls such as the selects with their negative margin, so other children are left alone.
 */
function Property({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className="flex min-h-7 items-center gap-3">
      <dt className="w-28 shrink-0 truncate text-muted">{label}</dt>
      <dd className={cx("min-w-0 flex-1", typeof children === "string" && "truncate")}>{children}</dd>
    </div>
  );
}
