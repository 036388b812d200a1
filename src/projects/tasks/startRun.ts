import { PROJECT_TASK, type ProjectTaskRecord } from "#protocol/api/projectTask.ts";
import { chatActions } from "#src/chat/runtime/chatActions.ts";
import { changeComposer, composerContent, forgetComposer } from "#src/chat/runtime/composerState.ts";
import { enterChatSession } from "#src/chat/sessions/enterSession.ts";
import { apiService } from "#src/services/api.ts";
import i18n from "#src/services/i18n.ts";
import { conversationScopeKey } from "#src/shell/conversationScopes.ts";
import { toast } from "#src/ui/toast.tsx";

/** Under which the first words for a task's agent are kept until it has them. */
export const kickoffScopeKey = (taskId: string) => `project-task:${taskId}`;

/** Whether a run can begin; false while files are still on their way, which is told in words. */
export function canStart(taskId: string): boolean {
  const { attachments } = composerContent(kickoffScopeKey(taskId));
  const uploading = attachments.some(({ status }) => status !== "ready" && status !== "error");
  if (uploading) toast.info(i18n.t("project:run.uploading", "请等待附件上传完成"));
  else if (attachments.some(({ status }) => status === "error"))
    toast.error(i18n.t("project:run.uploadFailed", "请先移除上传失败的附件"));
  else return true;
  return false;
}

export const prepareRun = ({ project_id, id }: ProjectTaskRecord): Promise<ProjectTaskRecord> =>
  apiService.call(PROJECT_TASK.START_RUN(project_id, id), { method: "POST" });

/** Leads to the conversation that was made for the run, and sends its first message there. */
export async function beginRun({ id, title, project_id, latest_run }: ProjectTaskRecord): Promise<void> {
  const sessionId = latest_run?.chat_session_id;
  if (!sessionId || !(await openRun(project_id, sessionId))) return;
  const scopeKey = kickoffScopeKey(id);
  const { text, attachments } = composerContent(scopeKey);
  const words = text.trim() || i18n.t("project:run.begin", "请开始处理这个任务：{{title}}", { title });
  const { accepted } = await chatActions().sendMessage(sessionId, { message: words, attachments });
  // what stopped it was told; the words wait where they can be sent again
  if (!accepted)
    changeComposer(conversationScopeKey(sessionId), (content) => ({ ...content, text: words, attachments }));
  forgetComposer(scopeKey);
}

export const openRun = (projectId: string, sessionId: string): Promise<boolean> =>
  enterChatSession(projectId, sessionId, {
    sessionFailureMessage: i18n.t("project:run.openFailed", "打开任务执行会话失败"),
  });
