/*
 * Holds the list of uploads and, by task id, the callbacks that cancel or retry them, all in one
 * Zustand store. A task has to be added before it is updated, since changes for an unknown id are
 * dropped. Status changes run through updateTask, which also decides whether the list opens and
 * which callbacks are still of use. Loading the module also hooks the queue up to the question
 * before a loss and to the reset actions.
 */
import { create } from "zustand";
import { askBeforeLoss } from "./askBeforeLoss.ts";
import { type ById, keepEntries, without } from "./byId.ts";
import { changeOnly } from "./changeOnly.ts";
import i18n from "./i18n.ts";
import { registerResetAction } from "./resets.ts";

/**
 * The uploads that the user can watch, cancel and retry. The queue itself sends nothing: the feature that owns a
 * task adds it, reports how it goes, and says how to cancel and retry it.
 */

type UploadStatus = "queued" | "uploading" | "failed" | "completed" | "cancelled";

/** What the feature tells; further fields of its own stay with the task. */
interface NewUploadTask {
  /**
   * Chosen by the caller, and the key of both callback maps; adding a task with an id already in
   * the list replaces the older one.
   */
  id: string;
  fileName: string;
  /** The file's size in bytes. */
  fileSize: number;
  /** Whether the backend held the content already. */
  instant?: boolean;
}

export interface UploadTask extends NewUploadTask {
  status: UploadStatus;
  /** How much has arrived, from 0 to 1. */
  progress: number;
  error?: string;
  /**
   * Milliseconds since the epoch, set by addTask.
   */
  createdAt: number;
}

type Callbacks = ById<() => unknown>;

interface UploadQueueState {
  /** The newest first. */
  tasks: UploadTask[];
  /** Whether the panel shows its list. */
  isPanelOpen: boolean;
  cancelCallbackByTaskId: Callbacks;
  retryCallbackByTaskId: Callbacks;

  addTask: (task: NewUploadTask) => void;
  updateTask: (id: string, changes: Partial<Omit<UploadTask, "id">>) => void;
  removeTask: (id: string) => void;
  registerCancelCallback: (id: string, cancel: () => void) => void;
  /** Starts the upload again and reports its progress and outcome as before. */
  registerRetryCallback: (id: string, retry: () => void | Promise<unknown>) => void;
  cancelTask: (id: string) => void;
  retryTask: (id: string) => Promise<void>;
  clearCompleted: () => void;
  clearAll: () => void;
  togglePanel: () => void;
  setPanel: (open: boolean) => void;

  getActiveCount: () => number;
  getFailedCount: () => number;
  /** The mean of what is under way and done. */
  getOverallProgress: () => number;
  hasActiveTasks: () => boolean;
  canRetryTask: (id: string) => boolean;
}

/**
 * A failed task is neither active nor finished: it waits to be retried or put away. Both tests
 * need only a status, so updateTask can ask them about one that isn't stored yet.
 */
export const isActive = ({ status }: Pick<UploadTask, "status">) =>
  status === "queued" || status === "uploading";
export const isFinished = ({ status }: Pick<UploadTask, "status">) =>
  status === "completed" || status === "cancelled";

export const useUploadQueueStore = create<UploadQueueState>()((set, get) => {
  const find = (id: string) => get().tasks.find((task) => task.id === id);
  const dropCallbacks = (id: string) =>
    set((state) =>
      changeOnly(state, {
        cancelCallbackByTaskId: without(state.cancelCallbackByTaskId, id),
        retryCallbackByTaskId: without(state.retryCallbackByTaskId, id),
      }),
    );

  return {
    tasks: [],
    isPanelOpen: false,
    cancelCallbackByTaskId: {},
    retryCallbackByTaskId: {},

    // The queue's own fields come after the spread, so a new task starts as queued at 0 whatever
    // else the caller passes along.
    addTask: (task) =>
      set(({ tasks }) => ({
        tasks: [
          { ...task, status: "queued", progress: 0, createdAt: Date.now() },
          ...tasks.filter((other) => other.id !== task.id),
        ],
        isPanelOpen: true,
      })),

    // Reports may still come in after a task was removed; they are ignored and don't bring it
    // back.
    updateTask: (id, changes) => {
      const before = find(id);
      if (!before) return;
      const { status } = changes;
      // whoever has closed the list keeps it closed while their files go on their way
      const opens = status === "failed" || (status && isActive({ status }) && !isActive(before));
      // A failure drops the cancel callback, as nothing is left to stop, but keeps the one for the
      // retry. A retry that can be cancelled must therefore register a new cancel callback.
      set(({ tasks, isPanelOpen, cancelCallbackByTaskId }) => ({
        tasks: tasks.map((task) => (task.id === id ? { ...task, ...changes } : task)),
        isPanelOpen: isPanelOpen || Boolean(opens),
        cancelCallbackByTaskId:
          status === "failed" ? without(cancelCallbackByTaskId, id) : cancelCallbackByTaskId,
      }));
      if (status && isFinished({ status })) dropCallbacks(id);
    },

    removeTask: (id) => {
      // Takes the task off the list without calling its cancel callback; only cancelTask does
      // that.
      set(({ tasks }) => ({ tasks: tasks.filter((task) => task.id !== id) }));
      dropCallbacks(id);
    },

    registerCancelCallback: (id, cancel) =>
      set((state) => ({ cancelCallbackByTaskId: { ...state.cancelCallbackByTaskId, [id]: cancel } })),

    registerRetryCallback: (id, retry) =>
      set((state) => ({ retryCallbackByTaskId: { ...state.retryCallbackByTaskId, [id]: retry } })),

    cancelTask: (id) => {
      // Has to run before the callbacks are dropped. The task is looked up afterwards, because the
      // callback may have changed or removed it.
      get().cancelCallbackByTaskId[id]?.();
      dropCallbacks(id);
      const task = find(id);
      // A task that failed keeps its status, but having lost its callbacks it can't be retried any
      // more.
      if (task && isActive(task)) get().updateTask(id, { status: "cancelled" });
    },

    // Resolves even when the retry fails, as the failure ends up in the task. A success isn't
    // recorded here: the callback has to report it through updateTask.
    retryTask: async (id) => {
      const retry = get().retryCallbackByTaskId[id];
      if (!retry) return;
      get().updateTask(id, { status: "queued", progress: 0, error: undefined });
      try {
        await retry();
      } catch (error) {
        // Looked up again after the wait: a task that was removed, cancelled or completed
        // meanwhile keeps that outcome.
        const task = find(id);
        if (!task || isFinished(task)) return;
        const message =
          (error instanceof Error && error.message) || i18n.t("attachments:status.error", "上传失败");
        get().updateTask(id, { status: "failed", error: message });
      }
    },

    clearCompleted: () =>
      set(({ tasks, cancelCallbackByTaskId, retryCallbackByTaskId }) => {
        // Failed tasks stay, together with their retry callbacks.
        const left = tasks.filter((task) => !isFinished(task));
        const ids = new Set(left.map((task) => task.id));
        const isLeft = (id: string) => ids.has(id);
        return {
          tasks: left,
          cancelCallbackByTaskId: keepEntries(cancelCallbackByTaskId, isLeft),
          retryCallbackByTaskId: keepEntries(retryCallbackByTaskId, isLeft),
        };
      }),

    clearAll: () => set({ tasks: [], cancelCallbackByTaskId: {}, retryCallbackByTaskId: {} }),
    togglePanel: () => set(({ isPanelOpen }) => ({ isPanelOpen: !isPanelOpen })),
    setPanel: (isPanelOpen) => set({ isPanelOpen }),

    getActiveCount: () => get().tasks.filter(isActive).length,
    getFailedCount: () => get().tasks.filter((task) => task.status === "failed").length,
    getOverallProgress: () => {
      const counted = get().tasks.filter((task) => isActive(task) || task.status === "completed");
      // With nothing to count, the length 0 is itself the result, which avoids dividing 0 by 0.
      return counted.length && counted.reduce((sum, task) => sum + task.progress, 0) / counted.length;
    },
    hasActiveTasks: () => get().tasks.some(isActive),
    canRetryTask: (id) => id in get().retryCallbackByTaskId,
  };
});

// Passed as a function, so that the tasks are looked at when the question arises and not when the
// module loads.
askBeforeLoss(() => useUploadQueueStore.getState().hasActiveTasks());

registerResetAction("upload-queue", "reset", () => useUploadQueueStore.getState().clearAll());
