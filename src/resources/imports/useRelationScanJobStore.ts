/*
 * Tracks relation scans as tasks in a zustand store; the scanning itself is done by the callers. A
 * caller starts a task, marks it as running and ends it as completed or failed, while single items
 * can be taken out on the way. All changes to an existing task go through one helper that copies
 * it, and both endings share one function. That function tells the caller whether a dialog holds
 * for the job and which items to leave out. Ended tasks stay listed until they are dismissed or
 * the store is reset.
 */
import { create } from "zustand";
import { newId } from "#protocol/ids.ts";
import { createLogger } from "#src/services/log.ts";
import { registerStoreReset } from "#src/services/resets.ts";

export interface RelationScanItem {
  key: string;
  name: string;
  /**
   * An item starts as pending and turns to running with its whole task. Cancelling applies to
   * pending items and skipping to running ones; both marks survive the end of the task.
   */
  status: "pending" | "running" | "done" | "error" | "skipped" | "cancelled";
}

export interface RelationScanTask {
  id: string;
  /** What started the scan, such as "feishu". */
  source: string;
  title: string;
  status: "scanning" | "done" | "error";
  items: RelationScanItem[];
  collapsed: boolean;
  /**
   * Set by failTask alone. It stays null when a task turns to "error" because its last item was
   * skipped or cancelled.
   */
  errorMessage: string | null;
  /** Whether the dialog that started the job waits for it; there is one at most. */
  holdingDialog: boolean;
  createdAt: number;
}

interface NewScan extends Pick<RelationScanTask, "source" | "title"> {
  items: readonly Pick<RelationScanItem, "key" | "name">[];
  holdingDialog?: boolean;
}

interface EndedScan {
  ok: boolean;
  /** Whether the dialog goes on with what was found. */
  shouldResume: boolean;
  excludedKeys: string[];
}

interface RelationScanJobState {
  tasks: RelationScanTask[];
  startTask(scan: NewScan): string;
  markTaskRunning(taskId: string): boolean;
  completeTask(taskId: string): EndedScan;
  failTask(taskId: string, message: string): EndedScan;
  skipItem(taskId: string, key: string): void;
  cancelItem(taskId: string, key: string): void;
  toggleCollapsed(taskId: string): void;
  expandTask(taskId: string): void;
  dismissTask(taskId: string): void;
  isHoldingDialog(taskId?: string): boolean;
  getExcludedKeys(taskId: string): string[];
  getActiveItemKeys(taskId: string): string[];
}

const log = createLogger("RelationScanJob");

const isExcluded = ({ status }: RelationScanItem) => status === "skipped" || status === "cancelled";
/**
 * Settled items keep their status when the rest of the task moves on, which is how a skipped item
 * stays skipped after completeTask.
 */
const isSettled = (item: RelationScanItem) =>
  isExcluded(item) || item.status === "done" || item.status === "error";
const keysOf = (items: readonly RelationScanItem[]) => items.map(({ key }) => key);

/** Looking for links between tables before they are imported, table by table. */
export const useRelationScanJobStore = create<RelationScanJobState>()((set, get) => {
  const find = (taskId: string) => get().tasks.find(({ id }) => id === taskId);
  // Merges the changes into a copy of the one task, so readers that compare by reference notice
  // them. An unknown id changes no task.
  const change = (taskId: string, changes: (task: RelationScanTask) => Partial<RelationScanTask>) =>
    set(({ tasks }) => ({
      tasks: tasks.map((task) => (task.id === taskId ? { ...task, ...changes(task) } : task)),
    }));

  function end(taskId: string, rest: "done" | "error", errorMessage: string | null): EndedScan {
    const task = find(taskId);
    // The task may have been dismissed while its scan still ran; ok tells the caller that there is
    // nothing left to end.
    if (!task) return { ok: false, shouldResume: false, excludedKeys: [] };
    change(taskId, ({ items, collapsed }) => ({
      status: rest,
      errorMessage,
      collapsed: rest === "error" ? false : collapsed,
      items: items.map((item) => (isSettled(item) ? item : { ...item, status: rest })),
    }));
    // The holding flag comes from the task as read before the change, which leaves it alone.
    // Excluded items are settled, so the change keeps their marks and their keys can be read
    // afterwards.
    return { ok: true, shouldResume: task.holdingDialog, excludedKeys: get().getExcludedKeys(taskId) };
  }

  function exclude(taskId: string, key: string, from: "running" | "pending", to: "skipped" | "cancelled") {
    const task = find(taskId);
    const isThere = task?.items.some((item) => item.key === key && item.status === from);
    // Does nothing once the task has ended, or when the item has left the expected status, such as
    // a cancel that comes after markTaskRunning.
    if (task?.status !== "scanning" || !isThere) return;
    change(taskId, (before) => {
      const items = before.items.map((item) => (item.key === key ? { ...item, status: to } : item));
      // Taking out an item can end the task: with one item skipped and one running, skipping the
      // second leaves none, and the status becomes "error".
      return { items, status: statusOf(items) };
    });
    log.info(`relation scan item ${to}`, { taskId, key });
  }

  return {
    tasks: [],

    startTask({ source, title, items, holdingDialog = true }) {
      const task: RelationScanTask = {
        id: newId(),
        source,
        title,
        status: "scanning",
        items: items.map(({ key, name }) => ({ key, name, status: "pending" })),
        collapsed: true,
        errorMessage: null,
        holdingDialog,
        createdAt: Date.now(),
      };
      // A new holder takes the flag from all other tasks, which keeps the holder unique. A task
      // that doesn't hold leaves them as they are.
      const others = get().tasks.map((other) => (holdingDialog ? { ...other, holdingDialog: false } : other));
      set({ tasks: [...others, task] });
      log.info("relation scan task started", { taskId: task.id, source, items: items.length, holdingDialog });
      return task.id;
    },

    markTaskRunning(taskId) {
      // False tells the caller not to go on: the task was dismissed, or it ended because each of
      // its items was cancelled first.
      if (find(taskId)?.status !== "scanning") return false;
      change(taskId, ({ items }) => ({
        items: items.map((item) => (isSettled(item) ? item : { ...item, status: "running" })),
      }));
      return true;
    },

    completeTask(taskId) {
      const ended = end(taskId, "done", null);
      if (ended.ok) log.info("relation scan task completed", { taskId });
      return ended;
    },

    failTask(taskId, message) {
      const ended = end(taskId, "error", message);
      if (ended.ok) log.warn("relation scan task failed", { taskId, message });
      return ended;
    },

    skipItem: (taskId, key) => exclude(taskId, key, "running", "skipped"),
    cancelItem: (taskId, key) => exclude(taskId, key, "pending", "cancelled"),
    toggleCollapsed: (taskId) => change(taskId, ({ collapsed }) => ({ collapsed: !collapsed })),
    expandTask: (taskId) => change(taskId, () => ({ collapsed: false })),

    dismissTask(taskId) {
      set(({ tasks }) => ({ tasks: tasks.filter(({ id }) => id !== taskId) }));
      log.info("relation scan task dismissed", { taskId });
    },

    // Without an id this asks whether any task holds a dialog. Ending a task doesn't clear its
    // flag.
    isHoldingDialog: (taskId) =>
      get().tasks.some(({ id, holdingDialog }) => holdingDialog && (taskId === undefined || id === taskId)),
    // Gives an empty list for an unknown task. The array is new on each call, so a selector that
    // returned it would see a change every time.
    getExcludedKeys: (taskId) => keysOf((find(taskId)?.items ?? []).filter(isExcluded)),
    getActiveItemKeys: (taskId) => keysOf((find(taskId)?.items ?? []).filter((item) => !isExcluded(item))),
  };
});

registerStoreReset("relation-scan", useRelationScanJobStore);

/**
 * The order of the checks matters: an error outweighs items still open, and only when all are
 * settled does it count whether anything but exclusions is left.
 */
function statusOf(items: readonly RelationScanItem[]): RelationScanTask["status"] {
  if (items.some(({ status }) => status === "error")) return "error";
  if (!items.every(isSettled)) return "scanning";
  return items.every(isExcluded) ? "error" : "done";
}
