/*
 * Keeps the queue of Feishu imports and follows it on the server. A batch is announced to the
 * server as soon as it is asked for, while the pump here takes the batches one by one, polls the
 * task of each and merges the answers into the items. After the last batch the outcome is told in
 * a toast. Dismissing empties everything and raises pollGeneration, which work begun earlier
 * compares after its waits so as not to write into a newer queue. After a reload, the batches are
 * rebuilt from the server's list of tasks.
 */
import { create } from "zustand";
import type {
  FeishuDocumentChoice,
  FeishuImportRequest,
  FeishuImportTask,
  FeishuTableChoice,
} from "#protocol/api/feishu.ts";
import { newId } from "#protocol/ids.ts";
import { messageOf } from "#src/bridge/values.ts";
import { ApiError } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { delay } from "#src/services/flow.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { toast } from "#src/ui/toast.tsx";
import { keepInWindow } from "#src/services/windowMemory.ts";
import { tellLists } from "../serverChanges.ts";
import { feishuApi } from "./feishuApi.ts";
import { documentKey, parseTableKey, tableKey } from "./feishuNodes.ts";
import { type FeishuImportItem, type FeishuQueueStatus, mergeFeishuTask } from "./feishuProgress.ts";
import { RUNNING_IMPORT } from "./runningImport.ts";

export interface FeishuImportBatch {
  id: string;
  organizationId: string;
  spaceId: string | null;
  collectionId: string | null;
  tables: FeishuTableChoice[];
  documents: FeishuDocumentChoice[];
  includeAttachments: boolean;
  status: "queued" | "running" | "done" | "error";
  /**
   * Set when the pump gets to the batch. Until then the id can be had from the tasks map, except
   * for a batch found after a reload, which starts out with it.
   */
  taskId: string | null;
  errorMessage: string | null;
}

type FeishuImportJob = Omit<FeishuImportBatch, "id" | "status" | "taskId" | "errorMessage">;

interface FeishuImportJobState {
  /** The batches in the order in which they were asked for. */
  batches: FeishuImportBatch[];
  /**
   * The batch that is being followed; taskId and taskPhase below belong to it and are cleared with
   * it.
   */
  activeBatchId: string | null;
  taskId: string | null;
  /** The task's phase as the server names it. */
  taskPhase: string | null;
  items: FeishuImportItem[];
  status: FeishuQueueStatus;
  errorMessage: string | null;
  collapsed: boolean;
  /** Rises with every dismissal: what was asked before it writes nothing any more. */
  pollGeneration: number;
  /**
   * Set while a batch is followed, so that a second call of the pump leaves at once.
   */
  pumping: boolean;
  startJob(job: FeishuImportJob): void;
  skipItem(key: string): Promise<void>;
  cancelItem(key: string): Promise<void>;
  toggleCollapsed(): void;
  dismiss(): void;
}

const log = createLogger("FeishuImportJob");
/**
 * The first 600 rounds wait about a second each, so the notice comes after some ten minutes at the
 * earliest; then the slower pace applies.
 */
const POLL_MS = 1_000;
const SLOW_POLL_MS = 5_000;
/** How many answers it takes until people are told that it takes long. */
const POLL_LIMIT = 600;
const SUCCESS_STAYS_MS = 2_800;

/**
 * What a dismissal goes back to. pollGeneration is left out on purpose: setting it back to 0 could
 * make old work take itself for current.
 */
const INITIAL = {
  batches: [],
  activeBatchId: null,
  taskId: null,
  taskPhase: null,
  items: [],
  status: "idle",
  errorMessage: null,
  collapsed: false,
  pumping: false,
} satisfies Partial<FeishuImportJobState>;

const failedText = () => i18n.t("context:home.assetBrowser.feishuImportFailed", "导入失败");
const mergeTexts = () => ({
  failed: failedText(),
  notMade: i18n.t("context:home.assetBrowser.feishuImportItemNotMade", "未生成导入资源"),
});

/** Tasks by their batches, from the moment on at which the server was asked for them: it keeps them over a reload. */
const tasks = new Map<string, Promise<string>>();

/** What people bring over from Feishu, after the dialog has closed. One batch runs at a time. */
export const useFeishuImportJobStore = create<FeishuImportJobState>()((set, get) => ({
  ...INITIAL,
  pollGeneration: 0,

  // The items appear at once, before the server has answered. Creating the task doesn't wait for
  // the batch's turn either, so the server knows of it even if the window is reloaded meanwhile.
  startJob(job) {
    const batch: FeishuImportBatch = {
      ...job,
      id: newId(),
      status: "queued",
      taskId: null,
      errorMessage: null,
    };
    const items = itemsOf(batch);
    if (items.length === 0) return;
    // The promise of the batch asked for last. With no batches the lookup uses "", which isn't in
    // the map, and nothing is waited for.
    const before = tasks.get(get().batches.at(-1)?.id ?? "");
    const task = createTask(batch, before);
    // whoever waits for it hears why it failed
    task.catch(() => undefined);
    tasks.set(batch.id, task);
    enqueue(batch, items);
  },

  async skipItem(key) {
    const { items, status, taskId, activeBatchId } = get();
    const item = items.find((one) => one.key === key);
    // Skipping takes a running item of the active batch whose task is known. An unknown key stops
    // here too, as its batchId is undefined and activeBatchId is a string or null.
    if (status !== "running" || !taskId || item?.batchId !== activeBatchId || item.status !== "running")
      return;
    if (item.itemKind === "docx") return log.warn("skip feishu import ignored for docx item");
    const table = parseTableKey(item.tableKey);
    if (!table) return log.warn("skip feishu import ignored: invalid table key");
    await settleAtOnce(item, "skipped", () => feishuApi.skipFeishuImportTable(taskId, table), {
      logged: "skip feishu import table failed",
      title: i18n.t("context:home.assetBrowser.feishuImportItemSkipFailed", "跳过失败"),
    });
  },

  // Cancels an item that is still pending. In a waiting batch this goes for tables and documents,
  // in the active one for tables only, and a batch that has ended takes no cancellation.
  async cancelItem(key) {
    const item = get().items.find((one) => one.key === key);
    const batch = get().batches.find(({ id }) => id === item?.batchId);
    if (!item || !batch || item.status !== "pending") return;
    const choice = item.docToken ? { doc_token: item.docToken } : parseTableKey(item.tableKey);
    if (!choice) return;
    // Taken before the server is asked, as the batch may begin during the wait; the steps below go
    // by how it stood at the click.
    const isWaiting = batch.status === "queued";
    if (!isWaiting && item.itemKind === "docx") return log.warn("cancel feishu import ignored for docx item");
    if (!isWaiting && batch.id !== get().activeBatchId) return;
    const texts = {
      logged: "cancel feishu import table failed",
      title: i18n.t("context:home.assetBrowser.feishuImportItemCancelFailed", "取消失败"),
    };
    const cancel = async () => {
      // A waiting batch may not have its task id yet, so the cancellation waits for it. If
      // creating the task failed, this throws and the item goes back to pending. After a dismissal
      // the map is empty and nothing is sent.
      const taskId = await tasks.get(batch.id);
      if (taskId) await feishuApi.cancelFeishuImport(taskId, choice);
    };
    const isCancelled = await settleAtOnce(item, "cancelled", cancel, texts);
    // An item of a waiting batch leaves the list. One of the running batch stays visible as
    // cancelled, as it counts in that batch's progress.
    if (isCancelled && isWaiting) dropItem(item);
  },

  toggleCollapsed: () => set(({ collapsed }) => ({ collapsed: !collapsed })),

  // Clears the window's view only; no cancellation is sent, so the server may go on with its
  // tasks.
  dismiss() {
    tasks.clear();
    set(({ pollGeneration }) => ({ ...INITIAL, pollGeneration: pollGeneration + 1 }));
  },
}));

const { getState: get, setState: set } = useFeishuImportJobStore;

registerResetAction("feishu-import-job", "reset", () => get().dismiss());
// The items change with each poll, so the window's memory is written just when the status does.
useFeishuImportJobStore.subscribe(({ status }, before) => {
  if (status !== before.status) keepInWindow(RUNNING_IMPORT, status === "running");
});

/** Shows after a reload what the server still works on. */
export async function followRunningImports(): Promise<void> {
  const generation = get().pollGeneration;
  const running = await feishuApi.listFeishuImportTasks();
  // The queue was dismissed while the list was on its way, so its answer is no longer wanted.
  if (get().pollGeneration !== generation) return;
  if (running.length === 0) keepInWindow(RUNNING_IMPORT, false);
  // Waits for tasks that are still being created here, so that one the server already lists isn't
  // shown twice. A failed creation counts as "" and matches no task.
  const known = new Set(await Promise.all([...tasks.values()].map((task) => task.catch(() => ""))));
  for (const { id: taskId, request } of running) {
    if (!request || known.has(taskId)) continue;
    const batch: FeishuImportBatch = {
      id: newId(),
      organizationId: request.organization_id,
      spaceId: request.space_id,
      collectionId: request.collection_id,
      tables: request.tables,
      documents: request.documents,
      includeAttachments: request.include_attachments,
      status: "queued",
      taskId,
      errorMessage: null,
    };
    // The id is already known, so a resolved promise lets the pump treat this batch like one
    // started here.
    tasks.set(batch.id, Promise.resolve(taskId));
    enqueue(batch, itemsOf(batch));
  }
}

async function createTask(batch: FeishuImportBatch, before: Promise<string> | undefined): Promise<string> {
  // the server keeps to the order in which it hears of them
  await before?.catch(() => undefined);
  const request: FeishuImportRequest = {
    organization_id: batch.organizationId,
    space_id: batch.spaceId,
    collection_id: batch.collectionId,
    tables: batch.tables,
    documents: batch.documents,
    include_attachments: batch.includeAttachments,
  };
  const { task_id } = await feishuApi.createFeishuImportTask(request);
  // An answer without an id would leave nothing to follow, so it counts as a failure.
  if (!task_id) throw new Error(i18n.t("context:home.assetBrowser.feishuImportNoTask", "导入任务创建失败"));
  return task_id;
}

/**
 * Makes the rows of a batch, tables first. The batch id in front of the key keeps the same table
 * apart when it is imported in two batches, while tableKey keeps the bare key for the server.
 */
function itemsOf({ id: batchId, tables, documents }: FeishuImportBatch): FeishuImportItem[] {
  // An empty name falls back to the key after its first ":" or "/", so x:abc gives abc. Without
  // either sign search returns -1, and slicing from 0 keeps the whole key.
  const item = (key: string, name: string | undefined) => ({
    key: `${batchId}/${key}`,
    tableKey: key,
    batchId,
    name: name || key.slice(key.search(/[:/]/) + 1),
    status: "pending" as const,
  });
  return [
    ...tables.map((table) => ({ ...item(tableKey(table), table.name), itemKind: "table" as const })),
    ...documents.map(({ doc_token, name }) => ({
      ...item(documentKey(doc_token), name),
      itemKind: "docx" as const,
      docToken: doc_token,
    })),
  ];
}

function enqueue(batch: FeishuImportBatch, items: FeishuImportItem[]) {
  // A running queue grows at its end. One that has ended is replaced, so its old results don't
  // count in the new progress.
  const isRunning = get().status === "running";
  set({
    batches: [...(isRunning ? get().batches : []), batch],
    items: [...(isRunning ? get().items : []), ...items],
    status: "running",
    errorMessage: null,
    collapsed: false,
  });
  const queued = get().batches.filter(({ status }) => status === "queued").length;
  log.info("feishu import batch enqueued", { batchId: batch.id, items: items.length, queued });
  // If a batch is being followed, this call returns at once and the running pump finds the new
  // batch when it is through.
  void pump();
}

/**
 * Takes the first waiting batch, sees it through and calls itself for the next, until none waits
 * and the queue is settled. A failed batch doesn't stop the ones after it.
 */
async function pump(): Promise<void> {
  const { pumping, activeBatchId, batches, pollGeneration } = get();
  if (pumping || activeBatchId) return;
  const batch = batches.find(({ status }) => status === "queued");
  if (!batch) return settle();
  const isOver = () => get().pollGeneration !== pollGeneration;
  changeBatch(batch.id, { status: "running" });
  // Items show as cancelled while the server is still being asked. If that is all the batch has
  // left, it is marked done without being followed.
  const isLeft = get().items.some((item) => item.batchId === batch.id && item.status !== "cancelled");
  let failure: string | null = null;
  if (isLeft) {
    const active = { pumping: true, activeBatchId: batch.id, taskId: null, taskPhase: "phase_a" };
    set({ ...active, status: "running", errorMessage: null });
    try {
      // The entry exists, as each batch is put into the map before it is queued, and a dismissal
      // clears both together.
      const taskId = await tasks.get(batch.id)!;
      // A dismissal has already reset the pump's state, and a new pump may be at work, so this one
      // must leave without touching anything.
      if (isOver()) return;
      set({ taskId });
      changeBatch(batch.id, { taskId });
      const ended = await follow(taskId, batch.id, isOver);
      if (!ended) return;
      if (ended.status === "failed") failure = ended.error || failedText();
      tellLists();
    } catch (error) {
      log.warn("feishu import batch failed", { batchId: batch.id }, error);
      if (isOver()) return;
      failure = failureText(error, messageOf(error));
      // Put as a failed task without a result, so the items go through the same merge as an answer
      // from the server.
      const items = mergeFeishuTask(get().items, batch.id, { status: "failed", result: null }, mergeTexts());
      set({ items });
    }
  }
  changeBatch(batch.id, { status: failure ? "error" : "done", errorMessage: failure });
  // activeBatchId and pumping must be cleared before the next call, or its first check would end
  // the queue here.
  set({ activeBatchId: null, taskId: null, taskPhase: null, pumping: false, errorMessage: failure });
  await pump();
}

/** Follows an import until it has ended, however long that takes; nothing once the panel was dismissed. */
async function follow(
  taskId: string,
  batchId: string,
  isOver: () => boolean,
): Promise<FeishuImportTask | undefined> {
  // The loop has no limit of its own: it ends with the task, with an error that carries another
  // status than 0, or with a dismissal.
  for (let attempts = 1; ; attempts++) {
    const task = await feishuApi.getFeishuImportTask(taskId).catch((error: unknown) => {
      // no answer says nothing about the import
      if (error instanceof ApiError && error.status === 0) return undefined;
      throw error;
    });
    // Checked before the merge, as get() would by now give the items of another queue.
    if (isOver()) return undefined;
    if (task) {
      set({
        items: mergeFeishuTask(get().items, batchId, task, mergeTexts()),
        taskPhase: task.result?.phase ?? null,
      });
      if (task.status === "done") tellMissing(task);
      if (task.status === "done" || task.status === "failed") return task;
    }
    // Equality makes the notice come once, in round 600, while the polling goes on. A round
    // without an answer counts as well.
    if (attempts === POLL_LIMIT) {
      log.warn("feishu import polling timed out; keep task actionable", { taskId, batchId, attempts });
      const key = "context:home.assetBrowser.feishuImportTimeout";
      set({ collapsed: false, errorMessage: i18n.t(key, "导入超时，可跳过当前项或取消等待项") });
    }
    await delay(attempts < POLL_LIMIT ? POLL_MS : SLOW_POLL_MS);
    if (isOver()) return undefined;
  }
}

/**
 * Tells what a finished import left out or put elsewhere. It runs once per batch, as follow
 * returns right after it.
 */
function tellMissing({ result }: FeishuImportTask) {
  if (result?.is_misplaced)
    toast.warning(i18n.t("context:library.madeAtTop", "未能放入所选位置，可在最上层找到"));
  const count = result?.missing_files ?? 0;
  if (count === 0) return;
  toast.warning(
    i18n.t("context:feishu.missingFiles", { count, defaultValue: "{{count}} 个图片或附件未能导入" }),
  );
}

function settle() {
  const { batches, items, pollGeneration } = get();
  if (batches.length === 0) return;
  set({ status: "done", taskId: null, taskPhase: null });
  // In the order of the array: hasFailed first, then isAnyDone. If everything was skipped or
  // cancelled both are false, and no toast appears.
  const [hasFailed, isAnyDone] = ["error", "done"].map((status) =>
    items.some((item) => item.status === status),
  );
  if (hasFailed && isAnyDone)
    toast.warning(i18n.t("context:home.assetBrowser.feishuImportPartialSuccess", "部分导入成功"));
  else if (hasFailed) toast.error(failedText());
  else if (isAnyDone) toast.success(i18n.t("context:home.assetBrowser.feishuImportSuccess", "导入成功"));
  // After a failure the panel stays until somebody closes it, so that the reasons at the items can
  // be read.
  if (hasFailed) return;
  // A successful queue leaves after 2.8 seconds. If a new batch starts after 2 seconds and still
  // runs when the time is up, the status is "running" and the panel stays.
  setTimeout(() => {
    if (get().pollGeneration === pollGeneration && get().status === "done") get().dismiss();
  }, SUCCESS_STAYS_MS);
}

/**
 * An id that is no longer in the list changes nothing, so a batch that was dropped doesn't come
 * back.
 */
const changeBatch = (id: string, changes: Partial<FeishuImportBatch>) =>
  set(({ batches }) => ({
    batches: batches.map((batch) => (batch.id === id ? { ...batch, ...changes } : batch)),
  }));

const changeItem = (key: string, changes: Partial<FeishuImportItem>) =>
  set(({ items }) => ({ items: items.map((item) => (item.key === key ? { ...item, ...changes } : item)) }));

/** Shows a change at once; when the server refuses, it is as before. */
async function settleAtOnce(
  { key, status: before }: FeishuImportItem,
  status: "skipped" | "cancelled",
  ask: () => Promise<unknown>,
  { logged, title }: { logged: string; title: string },
): Promise<boolean> {
  const { pollGeneration } = get();
  changeItem(key, { status });
  try {
    await ask();
    return true;
  } catch (error) {
    log.warn(logged, error);
    // After a dismissal the item is gone, so there is nothing to set back and no one to tell.
    if (get().pollGeneration !== pollGeneration) return false;
    changeItem(key, { status: before });
    toast.error(failureText(error, messageOf(error)), { title });
    return false;
  }
}

/** Drops an item of a batch that hasn't begun: one without any left has gone, too. */
function dropItem({ key, batchId, tableKey: dropped }: FeishuImportItem) {
  const items = get().items.filter((item) => item.key !== key);
  // True for an empty list as well, so the batch goes together with its last item.
  const isEmpty = items.every((item) => item.batchId !== batchId);
  const batches = get().batches.flatMap((batch) => {
    if (batch.id !== batchId) return [batch];
    // The choices are cut down along with the rows, so the batch keeps naming just what is still
    // to be imported.
    const tables = batch.tables.filter((table) => tableKey(table) !== dropped);
    const documents = batch.documents.filter(({ doc_token }) => documentKey(doc_token) !== dropped);
    return isEmpty ? [] : [{ ...batch, tables, documents }];
  });
  set({ items, batches });
}
