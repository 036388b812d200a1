import { useWaitingSessions } from "#src/chat/runtime/waitingSessions.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { useAppPageStore, useMainNavStore } from "#src/shell/navigation.ts";
import { entryWorkspace, useSpaceListStore } from "#src/spaces/useSpaceListStore.ts";
import { isProject, useSpaceStore } from "#src/spaces/useSpaceStore.ts";

/** Conversations of a project show where all others do, and yet the person is in the project. */
export function useIsInProjectConversation(): boolean {
  const isAmongTasks = useMainNavStore((state) => state.currentTab === "agent");
  const isPageOpen = useAppPageStore((state) => state.activePage !== null);
  const isOfProject = useSpaceStore(
    ({ selectedSpace }) => selectedSpace !== null && isProject(selectedSpace),
  );
  return isAmongTasks && !isPageOpen && isOfProject;
}

/** Back to the workspace in which the person worked last. Nothing for whoever is in one. */
export function leaveProjectConversation(): void {
  const { selectedSpace, spaces } = useSpaceStore.getState();
  if (!selectedSpace || !isProject(selectedSpace)) return;
  const workspace = entryWorkspace(spaces, selectedSpace.organization_id);
  if (workspace) useSpaceListStore.getState().selectSpaceBySpaceId(workspace.id);
}

/** How many agents can't go on without the person in conversations that stand under a project, not among the tasks. */
export function useWaitingInProjects(): number {
  const waiting = useWaitingSessions();
  const spaces = useSpaceStore((state) => state.spaces);
  return useChatStore(({ sessionsBySpaceId }) => {
    if (waiting.length === 0) return 0;
    const listed = spaces.filter(isProject).flatMap(({ id }) => sessionsBySpaceId[id] ?? []);
    return listed.filter(({ id }) => waiting.includes(id)).length;
  });
}
