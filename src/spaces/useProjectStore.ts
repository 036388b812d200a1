import { create } from "zustand";
import i18n from "#src/services/i18n.ts";
import { registerResetAction, registerStoreReset } from "#src/services/resets.ts";
import { PROJECTS, useMainNavStore } from "#src/shell/navigation.ts";
import { toast } from "#src/ui/toast.tsx";

/** Where somebody is among the projects. */
export interface ProjectPlace {
  /** The project that shows; nothing stands for the list of all projects. */
  selectedProjectId: string | null;
  /** Which of the project's tabs shows. */
  tab: string;
  /** The task that is open on the board. */
  taskId: string | null;
}

export const PROJECT_OVERVIEW = "overview";
export const PROJECT_TASKS = "tasks";

export const useProjectStore = create<ProjectPlace>()(() => ({
  selectedProjectId: null,
  tab: PROJECT_OVERVIEW,
  taskId: null,
}));

/** Shows a project from anywhere in the window. */
export function openProject(projectId: string, tab = PROJECT_OVERVIEW): void {
  useProjectStore.setState({ selectedProjectId: projectId, tab, taskId: null });
  useMainNavStore.getState().setCurrentTab(PROJECTS);
}

/** Shows a task on the board of its project. */
export function openProjectTask(projectId: string, taskId: string | null): void {
  useProjectStore.setState({ selectedProjectId: projectId, tab: PROJECT_TASKS, taskId });
  useMainNavStore.getState().setCurrentTab(PROJECTS);
}

/** Goes back to the list of all projects. */
export const leaveProject = (): void => useProjectStore.setState(useProjectStore.getInitialState());

/** Says that a project is gone: once, whether its page or one of its conversations was open, or both. */
export function tellProjectGone({ id, name }: { id: string; name: string }): void {
  const title = i18n.t("project:gone", "你已不在 Project「{{name}}」中", { name });
  toast({ id: `project-gone:${id}`, title });
}

registerStoreReset("projects", useProjectStore);
registerResetAction("projects", "spaceGone", (spaceId) => {
  if (useProjectStore.getState().selectedProjectId === spaceId) leaveProject();
});
