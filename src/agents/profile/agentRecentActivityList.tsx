/*
 * Lists what was lately done with an agent, mixing chats and project tasks in the order the
 * service returns them. AgentRecentActivityList fetches the list and picks ChatRow or TaskRow by
 * each activity's kind. Both turn their record into the same few props for AgentActivityRow, which
 * draws the button and knows nothing of the kinds. A click leads to a chat session or, for a task
 * without one, to the task in its project.
 */
import { useQuery } from "@tanstack/react-query";
import { ListTodo, type LucideIcon, MessageSquare } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { AgentActivity, AgentActivitySession } from "#protocol/api/agent.ts";
import { isActiveRun } from "#protocol/api/chat.ts";
import type { ProjectTaskRecord } from "#protocol/api/projectTask.ts";
import { enterChatSession } from "#src/chat/sessions/enterSession.ts";
import { AgentApiService } from "#src/spaces/agentApi.ts";
import type { AgentCardProps } from "#src/spaces/agentCards.ts";
import { openProjectTask } from "#src/spaces/useProjectStore.ts";
import { workStatusLabel } from "#src/spaces/workStatus.ts";
import { Age } from "#src/ui/age.tsx";
import { Button } from "#src/ui/button.tsx";
import { TitledCard } from "#src/ui/page.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { ACTIVITIES } from "../useAgentsWorkbenchStore.ts";

/**
 * Sent to the service as the limit but left out of the query key: a second list under the same key
 * with another limit would share this one's cached answer.
 */
const MOST_SHOWN = 20;

/** What the person has done with this agent lately; each of it opens where it lives. */
export function AgentRecentActivityList({ agent }: AgentCardProps) {
  const { t } = useTranslation("settings");
  // Keyed by agent, so a switch to another agent has its own entry. With staleTime 0 a cached list
  // is shown on mounting and fetched again.
  const { data, isError, refetch } = useQuery({
    queryKey: [ACTIVITIES, agent.id],
    queryFn: () => AgentApiService.listActivities(agent.id, MOST_SHOWN),
    staleTime: 0,
  });
  // Rows come first, then the empty text, the failure and the spinner. An empty array is truthy
  // and so reaches the empty text; a refetch that fails while data is there keeps the rows instead
  // of showing the failure.
  return (
    <TitledCard title={t("myAgents.workbench.recentTasksTitle", "最近任务")}>
      {data?.length ? (
        <ul className="max-h-96 overflow-y-auto py-1">
          {data.map((activity) =>
            activity.kind === "chat" ? (
              <ChatRow key={activity.session.id} session={activity.session} />
            ) : (
              <TaskRow key={activity.task.id} activity={activity} />
            ),
          )}
        </ul>
      ) : (
        <div className="flex items-center gap-2 px-4 py-3 text-muted">
          {data ? (
            t("myAgents.workbench.tasksEmpty", "这个 AI 分身还没有任务记录")
          ) : isError ? (
            <>
              {t("myAgents.workbench.tasksLoadFailed", "任务列表加载失败")}
              <Button variant="link" size="small" onClick={() => void refetch()}>
                {t("myAgents.retry", "重试")}
              </Button>
            </>
          ) : (
            <>
              <Spinner size={14} /> {t("myAgents.workbench.tasksLoading", "正在加载任务…")}
            </>
          )}
        </div>
      )}
    </TitledCard>
  );
}

function ChatRow({ session }: { session: AgentActivitySession }) {
  const { t } = useTranslation("settings");
  const { id, title, space_id, space_name, organization_id } = session;
  // A session without a last message falls back to the time it was created, so the row has a time
  // to show either way.
  return (
    <AgentActivityRow
      Icon={MessageSquare}
      title={title || t("myAgents.workbench.untitledTask", "新对话")}
      details={[statusOf(session), space_name]}
      time={session.last_message_at ?? session.created_at}
      onOpen={() => void enterChatSession(space_id, id, { organizationId: organization_id })}
    />
  );

  // A running state outranks an unread reply, which outranks the archived mark. Undefined is
  // dropped from the details by AgentActivityRow.
  function statusOf({ run_state, has_unread_reply, status }: AgentActivitySession): string | undefined {
    if (run_state && isActiveRun(run_state)) return t("myAgents.workbench.taskRunning", "执行中");
    if (has_unread_reply) return t("myAgents.workbench.taskUnread", "有新回复");
    return status === "archived" ? t("myAgents.workbench.taskArchived", "已归档") : undefined;
  }
}

/**
 * Narrows the union to its task member. The list hands TaskRow whatever isn't a chat, so a third
 * kind of activity would no longer fit this prop and would show up in type checking.
 */
type TaskActivity = Extract<AgentActivity, { kind: "project_task" }>;

function TaskRow({ activity }: { activity: TaskActivity }) {
  const { t } = useTranslation("settings");
  // workStatusLabel is given this translator, bound to the "project" namespace, while the other
  // labels come from "settings".
  const { t: ofProjects } = useTranslation("project");
  const { task, organization_id: organizationId, project_name } = activity;
  // Undefined when the task has no run or its run has no session; the click then opens the task
  // itself instead of a chat.
  const sessionId = task.latest_run?.chat_session_id;
  return (
    <AgentActivityRow
      Icon={ListTodo}
      title={task.title}
      details={[statusOf(task), project_name]}
      time={task.updated_at}
      onOpen={() =>
        sessionId
          ? void enterChatSession(task.project_id, sessionId, { organizationId })
          : openProjectTask(task.project_id, task.id)
      }
    />
  );

  // The assignment is checked before the run: a task still "pending" there reads "待接单" even if a
  // run exists. Next come a run under way and a failed one. Without a run, or with one in another
  // state, the task's own work status is shown.
  function statusOf({ assignment_status, latest_run: run, work_status }: ProjectTaskRecord): string {
    if (assignment_status === "pending") return t("myAgents.workbench.projectPending", "待接单");
    if (assignment_status === "rejected") return t("myAgents.workbench.projectRejected", "已拒绝");
    if (run && ["preparing", "pending", "running"].includes(run.status))
      return t("myAgents.workbench.taskRunning", "执行中");
    return run?.status === "failed"
      ? t("myAgents.workbench.projectRunFailed", "执行失败")
      : workStatusLabel(ofProjects, work_status);
  }
}

interface AgentActivityRowProps {
  Icon: LucideIcon;
  title: string;
  /**
   * Empty entries are filtered out before joining, so [undefined, "Design"] gives "Design" and
   * ["执行中", "Design"] gives "执行中 · Design".
   */
  details: readonly (string | null | undefined)[];
  time: string;
  /**
   * Returns nothing to wait for; the callers discard the promise of enterChatSession with void.
   */
  onOpen(): void;
}

function AgentActivityRow({ Icon, title, details, time, onOpen }: AgentActivityRowProps) {
  return (
    <li>
      <button
        type="button"
        onClick={onOpen}
        className="flex w-full items-start gap-2 px-4 py-1.5 text-left outline-none hover:bg-hover focus-visible:bg-hover"
      >
        <Icon size={16} aria-hidden className="mt-0.5 shrink-0 text-muted" />
        <span className="min-w-0 flex-1">
          <span className="block truncate">{title}</span>
          <span className="block truncate text-sm text-muted">{details.filter(Boolean).join(" · ")}</span>
        </span>
        <Age time={time} className="mt-0.5" />
      </button>
    </li>
  );
}
