import { create } from "zustand";
import { useAppPageStore } from "#src/shell/navigation.ts";
import { registerResetAction, registerStoreReset } from "#src/services/resets.ts";

interface ProjectState {
  /** The project that the project navigation has selected. */
  selectedProjectId: string | null;
  /** The task that its board shows next. */
  pendingTaskFocus: { projectId: string; taskId: string } | null;
}

export const useProjectStore = create<ProjectState>()(() => ({
  selectedProjectId: null,
  pendingTaskFocus: null,
}));

/** Shows a task on the board of its project. */
export function openProjectTask(projectId: string, taskId: string): void {
  useProjectStore.setState({ selectedProjectId: projectId, pendingTaskFocus: { projectId, taskId } });
  useAppPageStore.getState().openAppPage("project");
}

registerStoreReset("projects", useProjectStore);
registerResetAction("projects", "spaceGone", (spaceId) =>
  useProjectStore.setState((state) =>
    state.selectedProjectId === spaceId ? { selectedProjectId: null } : state,
  ),
);
