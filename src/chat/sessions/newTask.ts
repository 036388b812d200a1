import { chatActions } from "#src/chat/runtime/chatActions.ts";
import { moveComposer } from "#src/chat/runtime/composerState.ts";
import { draftScopeKey } from "#src/shell/conversationScopes.ts";
import { useAppPageStore } from "#src/shell/navigation.ts";
import { useSettingsSpaceStore } from "#src/shell/useSettingsSpaceStore.ts";
import { resolveWorkspaceSpaceId } from "#src/spaces/activeSpace.ts";
import { openFolder } from "#src/spaces/openFolder.ts";
import { useSpaceListStore } from "#src/spaces/useSpaceListStore.ts";
import { toast } from "#src/ui/toast.tsx";
import { startDraftSessionForSpace } from "./sessionCore.ts";
import { useDraftMessageStore } from "./useDraftMessageStore.ts";

const asked = new Map<string, number>();

/** How often the person has asked for a new task there: they may do it again while the last one is still beginning. */
export const newTasksAsked = (spaceId: string): number => asked.get(spaceId) ?? 0;

/** A new task in the workspace that the person works in. False while there is none. */
export function openNewTask(): boolean {
  const spaceId = resolveWorkspaceSpaceId();
  return spaceId !== null && openDraftConversation(spaceId);
}

/**
 * Takes the person to a new task of this space. What they have written for one already still stands there. The agent
 * may work in another workspace than the one that lists the task.
 */
export function openDraftConversation(
  spaceId: string,
  options: { executionWorkspaceId?: string } = {},
): boolean {
  if (!useSpaceListStore.getState().selectSpaceBySpaceId(spaceId)) return false;
  asked.set(spaceId, newTasksAsked(spaceId) + 1);
  useSettingsSpaceStore.getState().closeSettings();
  useAppPageStore.getState().closeAppPage();
  startDraftSessionForSpace(spaceId, true, options);
  return true;
}

/** The person takes another workspace for the task that they are writing: words, files and choices go along. */
export function moveNewTask(fromSpaceId: string, toSpaceId: string): void {
  if (fromSpaceId === toSpaceId) return;
  const [from, to] = [draftScopeKey(fromSpaceId), draftScopeKey(toSpaceId)];
  const { draftMessages, changeDraftMessage, forgetDraftMessage } = useDraftMessageStore.getState();
  const { agentId, mode, modelId, contextTierId, modelParamOverrides } = draftMessages[from] ?? {};
  const chosen = { agentId, mode, modelId, contextTierId, modelParamOverrides };
  if (!openDraftConversation(toSpaceId)) return;
  moveComposer(from, to);
  changeDraftMessage(
    to,
    Object.fromEntries(Object.entries(chosen).filter(([, value]) => value !== undefined)),
  );
  forgetDraftMessage(from);
}

/** The task that the person is writing goes on in a folder that they choose. */
export async function moveNewTaskToFolder(fromSpaceId: string): Promise<void> {
  try {
    const workspaceId = await openFolder();
    if (workspaceId) moveNewTask(fromSpaceId, workspaceId);
  } catch (error) {
    toast.error((error as Error).message);
  }
  chatActions().focusComposer(null);
}
