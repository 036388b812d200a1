import { SquarePen } from "lucide-react";
import { useTranslation } from "react-i18next";
import { focusComposer } from "#src/chat/composer/focusComposer.ts";
import { openNewTask } from "#src/chat/sessions/newTask.ts";
import { resolveSpaceTabScopeKey } from "#src/opening/tabScopes.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { useShortcut } from "#src/ui/shortcuts.ts";
import { revealConversation } from "./viewMode.ts";

export const NEW_TASK_KEYS = "Mod+N";

/** Takes the person to a new task, ready to write. */
export function startNewTask(): void {
  if (!openNewTask()) return;
  const spaceId = useSpaceStore.getState().selectedSpace?.id;
  if (spaceId) revealConversation(resolveSpaceTabScopeKey(spaceId));
  requestAnimationFrame(() => focusComposer(null));
}

/** The key works everywhere in the window, in the settings too. */
export function useNewTaskKey(): void {
  const { t } = useTranslation("sidebar");
  useShortcut({
    id: "task.new",
    keys: NEW_TASK_KEYS,
    ofWindow: true,
    label: () => t("primaryNav.newTask", "新建任务"),
    icon: <SquarePen />,
    run: startNewTask,
  });
}
