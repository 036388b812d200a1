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
