import { isActiveRun, type TaskRunMark } from "#protocol/api/chat.ts";
import { isSessionBusy, projectionOf } from "#src/chat/runtime/runState.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import i18n from "#src/services/i18n.ts";
import { openProjectTask } from "#src/spaces/useProjectStore.ts";
import { toast } from "#src/ui/toast.tsx";

/**
 * The task of a project whose run was this conversation and has ended: what came of it is its result, and the task
 * begins the next run. Nothing for any other conversation.
 */
function endedTaskRun(sessionId: string): TaskRunMark | null {
  const session = useChatStore.getState().getSessionById(sessionId);
  const run = projectionOf(sessionId)?.authoritativeRunState ?? session?.run_state;
  const hasEnded = run && !isActiveRun(run) && !isSessionBusy(sessionId);
  return (hasEnded && session?.task_run) || null;
}

/** Says where the work goes on, when the conversation takes no more words. */
export function isTaskRunOver(sessionId: string): boolean {
  const ended = endedTaskRun(sessionId);
  if (ended) tellTaskRunOver(ended);
  return ended !== null;
}

function tellTaskRunOver({ project_id, task_id }: TaskRunMark): void {
  const label = i18n.t("project:deliverable.task", "查看任务");
  toast({
    title: i18n.t("chat:projectTask.runRequiredTitle", "请从任务详情重新运行"),
    description: i18n.t("chat:projectTask.runRequiredHint"),
    variant: "warning",
    action: { label, altText: label, onClick: () => openProjectTask(project_id, task_id) },
  });
}
