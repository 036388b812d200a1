/*
 * Shows one task with its cards, or a spinner or an empty state while there is no task to show. A
 * task and an error can occur together: the page then draws what it has under a notice that offers
 * another try. Contents works out once whose task it is and hands the same project, task and
 * ownership to the cards, which fetch further data and act for themselves. The dialog for editing
 * is mounted while it is open.
 */
import { ArrowLeft, Pencil } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { ProjectRecord } from "#protocol/api/project.ts";
import type { ProjectTaskRecord } from "#protocol/api/projectTask.ts";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { openProjectTask } from "#src/spaces/useProjectStore.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { Markdown } from "#src/ui/markdown.tsx";
import { LoadFailure } from "#src/ui/notices.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { mayWork } from "../queries.ts";
import { AssignmentCard } from "./assignmentCard.tsx";
import { RunCard } from "./runCard.tsx";
import { ResultCard } from "./resultCard.tsx";
import { TaskComments } from "./taskComments.tsx";
import { TaskConversations } from "./taskConversations.tsx";
import { TaskDialog } from "./taskDialog.tsx";
import { TaskHistory } from "./taskHistory.tsx";
import { TaskProperties } from "./taskProperties.tsx";
import { useTask } from "./useTask.ts";

interface TaskPageProps {
  project: ProjectRecord;
  taskId: string;
}

/** What every card of a task's page gets. */
export interface TaskPart {
  /**
   * Cards import this interface as a type only, so the imports between this module and the cards
   * do not form a circle at run time.
   */
  project: ProjectRecord;
  task: ProjectTaskRecord;
  /** Whether the task is the person's own. */
  isOwn: boolean;
}

/** One task: what is wanted, how far it is, what came out, and what people say about it. */
export function TaskPage({ project, taskId }: TaskPageProps) {
  const { t } = useTranslation("project");
  // The flags are read together with the task: pending or failed matters for the whole page only
  // while there is no task. A failed load beside a task means that its details may be incomplete.
  const { task, isPending, isError, refetch, isFetching } = useTask(project.id, taskId);
  // Opening null as the task leads back to the project's list of tasks.
  const back = () => openProjectTask(project.id, null);
  // The key on Contents ties its state to one task. Going from one task to another remounts
  // everything below, so an open edit dialog or the comment card's remembered version does not
  // carry over to the next task.
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <div className="flex h-11 shrink-0 items-center px-3">
        <Button variant="ghost" icon={<ArrowLeft size={14} />} onClick={back}>
          {t("projectTasks", "项目任务")}
        </Button>
      </div>
      {!task && isPending && <Spinner late className="m-auto" />}
      {!task && isError && (
        <EmptyState
          className="m-auto"
          icon="list"
          title={t("task.gone", "这个任务已不存在或你无权查看")}
          action={<Button onClick={back}>{t("projectTasks", "项目任务")}</Button>}
        />
      )}
      {task && (
        <div className="@container min-h-0 flex-1 overflow-y-auto">
          {isError && (
            <div className="px-5 pb-2">
              <LoadFailure
                title={t("task.incomplete", "任务详情加载不完整")}
                description={t("task.incompleteHint", "已显示看板中的任务信息，可稍后重试。")}
                onRetry={() => void refetch()}
                isRetrying={isFetching}
              />
            </div>
          )}
          <Contents key={task.id} project={project} task={task} />
        </div>
      )}
    </div>
  );
}

/**
 * Mounted once there is a task, so neither it nor the cards need to deal with a missing one.
 * Ownership is derived here and is therefore left out of its props.
 */
function Contents({ project, task }: Omit<TaskPart, "isOwn">) {
  const { t } = useTranslation("project");
  // The dialog exists only while this is true. Each opening therefore starts from the task as it
  // is at that moment, with no leftovers of an earlier, cancelled edit.
  const [isEditing, setIsEditing] = useState(false);
  const ownId = useAuthStore((state) => state.user?.id);
  // Until the user is known ownId is undefined and matches no one, so the task is treated as
  // somebody else's.
  const part = { project, task, isOwn: task.responsible_user.id === ownId };
  // A done task keeps its words, while a cancelled one can still be reworded. The properties card
  // is stricter about assignee and priority, which it locks for both.
  const mayEdit = mayWork(project.my_role) && !project.is_archived && task.work_status !== "done";
  return (
    <article
      aria-label={task.title}
      className="grid max-w-[1080px] grid-cols-1 items-start gap-5 px-5 pb-10 @min-[760px]:grid-cols-[minmax(0,1fr)_320px]"
    >
      <div className="flex min-w-0 flex-col gap-5">
        <header className="flex items-start gap-2">
          <h2 className="min-w-0 flex-1 text-xl font-semibold wrap-anywhere">{task.title}</h2>
          {mayEdit && (
            <IconButton label={t("task.edit", "编辑任务")} onClick={() => setIsEditing(true)}>
              <Pencil size={16} />
            </IconButton>
          )}
        </header>
        {task.description ? (
          <Markdown text={task.description} />
        ) : (
          <p className="text-muted">{t("noDescription", "这个任务还没有补充说明。")}</p>
        )}
        <AssignmentCard {...part} />
        <RunCard {...part} />
        <ResultCard {...part} />
        <TaskConversations {...part} />
        <TaskComments {...part} />
      </div>
      <div className="flex min-w-0 flex-col gap-5">
        <TaskProperties {...part} />
        <TaskHistory {...part} />
      </div>
      {isEditing && <TaskDialog project={project} task={task} onClose={() => setIsEditing(false)} />}
    </article>
  );
}
