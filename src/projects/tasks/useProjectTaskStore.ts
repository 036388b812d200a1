import { create } from "zustand";
import { PROJECT_TASK, type ProjectTaskRecord } from "#protocol/api/projectTask.ts";
import { apiService } from "#src/services/api.ts";
import { type ById, without } from "#src/services/byId.ts";
import { failureText } from "#src/services/failureText.ts";
import { singleFlight } from "#src/services/flow.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { registerResetAction, registerStoreReset } from "#src/services/resets.ts";
import { watchAccount } from "#src/services/watchAccount.ts";

export interface ProjectTaskSlot {
  /** The newest first. */
  tasks: readonly ProjectTaskRecord[];
  /** The tasks that wait for the person. */
  inbox: readonly ProjectTaskRecord[];
  /**
   * Whether somebody looks at the tasks: they are read anew when the server tells of changes, or may have told of some.
   */
  tracked: boolean;
  tasksLoading: boolean;
  inboxLoading: boolean;
  tasksError: string;
  inboxError: string;
}

interface LoadOptions {
  /** Whether nothing of the loading shows while it lasts. */
  quiet?: boolean;
}

interface ProjectTaskState {
  byProjectId: ById<ProjectTaskSlot>;
  /** The version of each task that this window has read or heard of. */
  appliedVersionByTaskId: ById<number>;
  /** Projects that are about to be read anew. */
  pendingInvalidateByProjectId: ById<true>;
  getTasks(projectId: string): readonly ProjectTaskRecord[];
  getInbox(projectId: string): readonly ProjectTaskRecord[];
  trackProject(projectId: string): void;
  /**
   * Loads the tasks. This and the next never fail: what went wrong stands in the project's slot, beside what was there
   * before.
   */
  fetchTasks(projectId: string, options?: LoadOptions): Promise<void>;
  fetchInbox(projectId: string, options?: LoadOptions): Promise<void>;
  /** The answer to something that the person did, before the lists have it. */
  takeIn(task: ProjectTaskRecord): void;
  /** The server tells that a task is another one now. */
  applyInvalidation(payload: object): void;
  revalidateProject(projectId: string): Promise<void>;
  revalidateTrackedProjects(): void;
}

/** A plan of many tasks is announced task by task, and read once. */
const BURST_MS = 80;

const NONE: readonly ProjectTaskRecord[] = [];
const EMPTY_SLOT: ProjectTaskSlot = {
  tasks: NONE,
  inbox: NONE,
  tracked: false,
  tasksLoading: false,
  inboxLoading: false,
  tasksError: "",
  inboxError: "",
};

const log = createLogger("ProjectTaskStore");
const loads = singleFlight<void>();
const timers = new Map<string, ReturnType<typeof setTimeout>>();

/** The tasks of the projects that this window has shown. */
export const useProjectTaskStore = create<ProjectTaskState>()((set, get) => {
  const change = (projectId: string, part: Partial<ProjectTaskSlot>) =>
    set(({ byProjectId }) => ({
      byProjectId: {
        ...byProjectId,
        [projectId]: { ...(byProjectId[projectId] ?? EMPTY_SLOT), ...part, tracked: true },
      },
    }));

  const load = async (projectId: string, list: "tasks" | "inbox", quiet: boolean) => {
    const isSameAccount = watchAccount();
    if (!quiet) change(projectId, { [`${list}Loading`]: true, [`${list}Error`]: "" });
    try {
      const query = { inbox: list === "inbox" };
      const { tasks } = await apiService.call(PROJECT_TASK.LIST(projectId), { query });
      if (!isSameAccount()) return;
      change(projectId, { [list]: tasks, [`${list}Loading`]: false, [`${list}Error`]: "" });
      set(({ appliedVersionByTaskId }) => ({
        appliedVersionByTaskId: withVersions(appliedVersionByTaskId, tasks),
      }));
    } catch (error) {
      if (!isSameAccount()) return;
      log.error(`list ${list} failed`, { projectId, cause: error });
      const whatFailed =
        list === "tasks"
          ? i18n.t("project:loadTasksFailed", "项目任务加载失败")
          : i18n.t("project:loadInboxFailed", "收件箱加载失败");
      change(projectId, { [`${list}Loading`]: false, [`${list}Error`]: failureText(error, whatFailed) });
    }
  };
  const fetch = (projectId: string, list: "tasks" | "inbox", { quiet = false }: LoadOptions = {}) =>
    projectId ? loads.run(`${list}:${projectId}`, () => load(projectId, list, quiet)) : Promise.resolve();

  return {
    byProjectId: {},
    appliedVersionByTaskId: {},
    pendingInvalidateByProjectId: {},
    getTasks: (projectId) => get().byProjectId[projectId]?.tasks ?? NONE,
    getInbox: (projectId) => get().byProjectId[projectId]?.inbox ?? NONE,

    trackProject(projectId) {
      if (projectId && !get().byProjectId[projectId]?.tracked) change(projectId, {});
    },

    fetchTasks: (projectId, options) => fetch(projectId, "tasks", options),
    fetchInbox: (projectId, options) => fetch(projectId, "inbox", options),

    takeIn(task) {
      const { tasks = NONE } = get().byProjectId[task.project_id] ?? {};
      const listed = tasks.find(({ id }) => id === task.id);
      // somebody else has changed it since, and the list was read before this answer came
      if (listed && listed.version > task.version) return;
      const next = listed ? tasks.map((one) => (one === listed ? task : one)) : [task, ...tasks];
      change(task.project_id, { tasks: next });
    },

    applyInvalidation(payload) {
      const { project_id: projectId, task_id: taskId, version: told } = payload as Record<string, unknown>;
      const version = Number(told ?? Number.NaN);
      if (!isId(projectId) || !isId(taskId) || !Number.isFinite(version))
        return log.warn("invalid project_task_invalidated payload", payload);
      const { appliedVersionByTaskId, pendingInvalidateByProjectId } = get();
      if ((appliedVersionByTaskId[taskId] ?? -Infinity) >= version) return;
      set({
        appliedVersionByTaskId: { ...appliedVersionByTaskId, [taskId]: version },
        pendingInvalidateByProjectId: { ...pendingInvalidateByProjectId, [projectId]: true },
      });
      get().trackProject(projectId);
      clearTimeout(timers.get(projectId));
      const timer = setTimeout(() => {
        timers.delete(projectId);
        set((state) => ({
          pendingInvalidateByProjectId: without(state.pendingInvalidateByProjectId, projectId),
        }));
        void get().revalidateProject(projectId);
      }, BURST_MS);
      timers.set(projectId, timer);
    },

    async revalidateProject(projectId) {
      if (!projectId) return;
      get().trackProject(projectId);
      // a load under way may still bring what was before
      const anew = (list: "tasks" | "inbox") =>
        loads.runAnew(`${list}:${projectId}`, () => load(projectId, list, true));
      await Promise.all([anew("tasks"), anew("inbox")]);
    },

    revalidateTrackedProjects() {
      for (const [projectId, { tracked }] of Object.entries(get().byProjectId))
        if (tracked) void get().revalidateProject(projectId);
    },
  };
});

const isId = (value: unknown): value is string => typeof value === "string" && value !== "";

/** The versions known by now. They only grow, whichever answer comes last. */
function withVersions(known: ById<number>, tasks: readonly ProjectTaskRecord[]): ById<number> {
  const newer = tasks.filter(
    ({ id, version }) => Number.isFinite(version) && version > (known[id] ?? -Infinity),
  );
  if (newer.length === 0) return known;
  return { ...known, ...Object.fromEntries(newer.map(({ id, version }) => [id, version])) };
}

registerStoreReset("project-task", useProjectTaskStore);
registerResetAction("project-task-timers", "reset", () => {
  for (const timer of timers.values()) clearTimeout(timer);
  timers.clear();
  loads.forget();
});
registerResetAction("project-task", "spaceGone", (spaceId) =>
  useProjectTaskStore.setState(({ byProjectId }) => ({ byProjectId: without(byProjectId, spaceId) })),
);
registerResetAction("project-task", "reconnected", () =>
  useProjectTaskStore.getState().revalidateTrackedProjects(),
);
