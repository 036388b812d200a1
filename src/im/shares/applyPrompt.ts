import { openDraftConversation } from "#src/chat/sessions/newTask.ts";
import { openTaskWith } from "#src/chat/sessions/openTaskWith.ts";
import i18n from "#src/services/i18n.ts";
import { useMainNavStore } from "#src/shell/navigation.ts";

/**
 * A new task in this workspace begins with the words of a card, for the person to change and send. Answers why it
 * can't; nothing when it stands there.
 */
export function applyPromptToNewTask(prompt: string, workspaceId: string): string | undefined {
  if (!prompt.trim()) return i18n.t("kivchat:promptApplyEmpty", "指令内容为空，无法使用");
  if (!openDraftConversation(workspaceId) || !openTaskWith({ prompt: prompt.trim() }))
    return i18n.t("kivchat:promptApplyNoWorkspace", "找不到可用的个人 Workspace，无法打开新任务");
  useMainNavStore.getState().setCurrentTab("agent");
  return undefined;
}
