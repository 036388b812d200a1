/*
 * Draws the corner panels for relation scans and for the Feishu import queue. Both kinds share one
 * collapsible frame and one row layout, while their state, also whether they are collapsed, lives
 * in the job stores. Each panel turns an item's status into a mark and an action, and clicks go
 * back to the store, whose changes draw the panel anew. The rules for what can be skipped or
 * cancelled stand here for the buttons and must agree with the checks in the stores.
 */
import { ChevronDown, Circle, CircleAlert, CircleCheck, X } from "lucide-react";
import { type ReactNode, useEffect } from "react";
import { useTranslation } from "react-i18next";
import { isFinished, useUploadQueueStore } from "#src/services/uploadQueue.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { Spinner } from "#src/ui/progress.tsx";
import {
  describeFeishuImportProgress,
  type FeishuImportItem,
  type FeishuProgress,
} from "./feishuProgress.ts";
import { followRunningImports, useFeishuImportJobStore } from "./useFeishuImportJobStore.ts";
import {
  type RelationScanItem,
  type RelationScanTask,
  useRelationScanJobStore,
} from "./useRelationScanJobStore.ts";

/** What comes over from elsewhere, in the window's corner: looking for links between tables, and the imports. */
export default function ImportPanels() {
  const tasks = useRelationScanJobStore((state) => state.tasks);
  const isIdle = useFeishuImportJobStore(({ status }) => status === "idle");
  // a reload forgets them, and the server doesn't
  useEffect(() => void followRunningImports().catch(() => undefined), []);
  // The selector gives a plain boolean, so progress of an upload doesn't draw this anew; only the
  // change between some and no unfinished uploads does.
  const hasUploads = useUploadQueueStore(({ tasks: uploads }) => uploads.some((one) => !isFinished(one)));
  return (
    <div
      data-import-panels
      className={cx(
        "fixed right-4 z-(--layer-panel) flex w-80 max-w-[calc(100vw-2rem)] flex-col gap-2",
        // uploads stand in the corner itself
        hasUploads ? "bottom-90" : "bottom-4",
      )}
    >
      {tasks.map((task) => (
        <ScanPanel key={task.id} task={task} />
      ))}
      {!isIdle && <FeishuPanel />}
    </div>
  );
}

/**
 * The signs a panel or row can carry. "out" stands for items that were skipped or cancelled, and
 * differs from "pending" by a fainter circle.
 */
type Mark = "running" | "done" | "error" | "pending" | "out";

interface JobPanelProps {
  title: string;
  mark: Mark;
  isOpen: boolean;
  onToggle: () => void;
  /** Closes the panel; missing while it can't be closed. */
  onClose?: (() => void) | undefined;
  children: ReactNode;
}

/**
 * Holds no state of its own: the caller says whether it is open and changes that in onToggle. The
 * close button stands beside the toggle, as a button can't contain another. Closed content isn't
 * rendered at all, so nothing in the children may need to survive collapsing.
 */
function JobPanel({ title, mark, isOpen, onToggle, onClose, children }: JobPanelProps) {
  const { t } = useTranslation("common");
  return (
    <section
      aria-label={title}
      className="overflow-hidden rounded-card border border-line bg-raised shadow-floating"
    >
      <div className="flex items-center">
        <button
          type="button"
          aria-expanded={isOpen}
          onClick={onToggle}
          className="flex h-9 min-w-0 flex-1 items-center gap-2 px-3 text-left font-semibold -outline-offset-2 hover:bg-hover"
        >
          <StatusMark mark={mark} />
          <span aria-live="polite" className="min-w-0 flex-1 truncate">
            {title}
          </span>
          <ChevronDown size={14} aria-hidden className={cx("text-muted", !isOpen && "rotate-180")} />
        </button>
        {onClose && (
          <IconButton label={t("close", "关闭")} onClick={onClose} className="mr-1">
            <X size={14} />
          </IconButton>
        )}
      </div>
      {isOpen && <div className="max-h-80 overflow-y-auto border-t border-line py-1">{children}</div>}
    </section>
  );
}

/**
 * The icons are hidden from screen readers, so the title or the row's label next to them has to
 * say how things stand.
 */
function StatusMark({ mark }: { mark: Mark }) {
  if (mark === "running") return <Spinner />;
  if (mark === "done") return <CircleCheck size={16} aria-hidden className="shrink-0 text-success" />;
  if (mark === "error") return <CircleAlert size={16} aria-hidden className="shrink-0 text-danger" />;
  return (
    <Circle size={16} aria-hidden className={cx("shrink-0", mark === "out" ? "text-faint" : "text-muted")} />
  );
}

/**
 * Typed over every item status, so a status added to the import items doesn't compile until it has
 * a mark here. Rows of the relation scan use it as well.
 */
const MARKS: Record<FeishuImportItem["status"], Mark> = {
  pending: "pending",
  running: "running",
  done: "done",
  error: "error",
  skipped: "out",
  cancelled: "out",
};

interface ItemRowProps {
  name: string;
  status: FeishuImportItem["status"];
  problem?: string | undefined;
  /** What can be done with the thing, or how it stands. */
  action: { label: string; onClick?: () => void; disabled?: boolean };
}

function ItemRow({ name, status, problem, action: { label, onClick, disabled } }: ItemRowProps) {
  // Mutes the name of what hasn't begun or won't come: pending, skipped and cancelled. A failed
  // row gets the danger colour instead.
  const isQuiet = status === "pending" || MARKS[status] === "out";
  return (
    <li className="flex min-h-8 items-center gap-2 py-0.5 pr-2 pl-3">
      <StatusMark mark={MARKS[status]} />
      <div className="min-w-0 flex-1">
        <div
          title={name}
          className={cx("truncate", status === "error" && "text-danger", isQuiet && "text-muted")}
        >
          {name}
        </div>
        {problem && <div className="text-sm break-words text-muted">{problem}</div>}
      </div>
      {onClick ? (
        <Button size="small" variant="ghost" disabled={disabled} onClick={onClick}>
          {label}
        </Button>
      ) : (
        <span className={cx("shrink-0 text-xs", status === "error" ? "text-danger" : "text-muted")}>
          {label}
        </span>
      )}
    </li>
  );
}

function ScanPanel({ task }: { task: RelationScanTask }) {
  const { t } = useTranslation("context");
  const { toggleCollapsed, dismissTask, skipItem, cancelItem } = useRelationScanJobStore();
  const { id, title, status, items, collapsed, errorMessage } = task;
  // Counts the items that have one of the given statuses. Of four items that are done, skipped,
  // running and failed, settled is 2 and total 4, as failed ones aren't counted as settled, and
  // active is 4 - 1 = 3.
  const count = (...wanted: RelationScanItem["status"][]) =>
    items.filter((item) => wanted.includes(item.status)).length;
  // All three texts are made on each draw and the status picks one, so the keys must match the
  // task's statuses.
  const heading = {
    scanning: t("home.assetBrowser.relationScanRunning", "{{title}} {{settled}}/{{total}}", {
      title,
      settled: count("done", "skipped", "cancelled"),
      total: items.length,
      active: items.length - count("skipped", "cancelled"),
    }),
    done: t("home.assetBrowser.relationScanDone", "{{title}} · 完成", { title }),
    error: t("home.assetBrowser.relationScanFailed", "{{title}} · 失败", { title }),
  };
  const isScanning = status === "scanning";
  // What has ended gets a label only. A running table can be skipped and a waiting one cancelled,
  // and each goes to its own store method with the task's id and the item's key.
  const actionOf = ({ key, status: state }: RelationScanItem): ItemRowProps["action"] => {
    // Items may still be running or pending when the scan itself has ended; their buttons stay
    // visible then but do nothing.
    const disabled = !isScanning;
    switch (state) {
      case "done":
        return { label: t("home.assetBrowser.relationScanItemDone", "已完成") };
      case "skipped":
        return { label: t("home.assetBrowser.relationScanItemSkipped", "已跳过") };
      case "cancelled":
        return { label: t("home.assetBrowser.relationScanItemCancelled", "已取消") };
      case "error":
        return { label: t("home.assetBrowser.relationScanItemError", "失败") };
      case "running":
        return {
          label: t("home.assetBrowser.relationScanItemSkip", "跳过"),
          disabled,
          onClick: () => skipItem(id, key),
        };
      case "pending":
        return {
          label: t("home.assetBrowser.relationScanItemCancel", "取消"),
          disabled,
          onClick: () => cancelItem(id, key),
        };
    }
  };
  // The scan's own status doubles as the mark once it is over, since "done" and "error" are marks,
  // too. Closing is possible from then on, as dismissing takes the task away.
  return (
    <JobPanel
      title={heading[status]}
      mark={isScanning ? "running" : status}
      isOpen={!collapsed}
      onToggle={() => toggleCollapsed(id)}
      onClose={isScanning ? undefined : () => dismissTask(id)}
    >
      <p className="px-3 py-1 text-sm text-muted">
        {t("home.assetBrowser.relationScanHint", "正在扫描表格字段以识别关联；可跳过或取消单表")}
      </p>
      <ul>
        {items.map((item) => (
          <ItemRow key={item.key} name={item.name} status={item.status} action={actionOf(item)} />
        ))}
      </ul>
      {status === "error" && errorMessage && (
        <p className="px-3 py-1 text-sm break-words text-danger">{errorMessage}</p>
      )}
    </JobPanel>
  );
}

/**
 * Shows all batches of the queue as one list under one title. The whole store is read without a
 * selector, so each answer from the server draws the panel anew.
 */
function FeishuPanel() {
  const queue = useFeishuImportJobStore();
  const { batches, activeBatchId, taskId, taskPhase, items, status, errorMessage, collapsed } = queue;
  const { skipItem, cancelItem, toggleCollapsed, dismiss } = queue;
  const { t } = useTranslation("context");
  // An unknown batch counts as not queued, which leaves its pending items without a working button
  // unless it is the active one.
  const isQueued = (batchId: string) => batches.find(({ id }) => id === batchId)?.status === "queued";
  const queued = batches.filter((batch) => batch.status === "queued").length;
  const progress = describeFeishuImportProgress(status, items, queued, taskPhase);
  // The queue's status says whether it has ended, and the progress says how; the mark below needs
  // both.
  const isOver = status === "done" || status === "error";

  const actionOf = ({ key, batchId, itemKind, status: state }: FeishuImportItem): ItemRowProps["action"] => {
    // The active batch has no task id until the server has confirmed it. Until then skipping has
    // no task to name, so the buttons of its tables are disabled.
    const isActive = taskId !== null && batchId === activeBatchId;
    const isDocument = itemKind === "docx";
    switch (state) {
      case "done":
        return { label: t("home.assetBrowser.feishuImportItemDone", "已完成") };
      case "skipped":
        return { label: t("home.assetBrowser.feishuImportItemSkipped", "已跳过") };
      case "cancelled":
        return { label: t("home.assetBrowser.feishuImportItemCancelled", "已取消") };
      case "error":
        return { label: t("home.assetBrowser.feishuImportFailed", "导入失败") };
      // A document that is being imported can't be skipped, and the store refuses it as well, so
      // it shows a label where a table has a button.
      case "running":
        return isDocument
          ? { label: t("home.assetBrowser.feishuImportItemRunning", "导入中") }
          : {
              label: t("home.assetBrowser.feishuImportItemSkip", "跳过"),
              disabled: !isActive,
              onClick: () => void skipItem(key),
            };
      // While a batch waits, its tables and documents can both be cancelled. Once it runs, that
      // holds for its tables alone: a pending table has a button, a pending document just says
      // that it waits.
      case "pending":
        return isDocument && !isQueued(batchId)
          ? { label: t("home.assetBrowser.feishuImportItemPending", "等待中") }
          : {
              label: t("home.assetBrowser.feishuImportItemCancel", "取消"),
              disabled: !isQueued(batchId) && !isActive,
              onClick: () => void cancelItem(key),
            };
    }
  };
  // Only a full success gets the "done" mark; a partial one counts as an error here, though its
  // title says that some of it arrived. The text hook is called on each draw without a condition,
  // as hooks must be.
  return (
    <JobPanel
      title={useProgressText(progress)}
      mark={isOver ? (progress.kind === "success" ? "done" : "error") : "running"}
      isOpen={!collapsed}
      onToggle={toggleCollapsed}
      onClose={isOver ? dismiss : undefined}
    >
      {errorMessage && <p className="px-3 py-1 text-sm break-words text-danger">{errorMessage}</p>}
      <ul>
        {items.map((item) => (
          <ItemRow
            key={item.key}
            name={item.name}
            status={item.status}
            problem={item.errorMessage}
            action={actionOf(item)}
          />
        ))}
      </ul>
    </JobPanel>
  );
}

/**
 * Puts the progress into words. It is a hook because of the translation, which also makes the
 * title follow a change of language.
 */
function useProgressText(progress: FeishuProgress): string {
  const { t } = useTranslation("context");
  switch (progress.kind) {
    case "success":
      return t("home.assetBrowser.feishuImportSuccess", "导入成功");
    case "partial":
      return t("home.assetBrowser.feishuImportPartialSuccess", "部分导入成功");
    case "error":
      return t("home.assetBrowser.feishuImportFailed", "导入失败");
    // Work after the items themselves has no count to show, so the step alone chooses the text.
    case "postprocess":
      return {
        links: t("feishu.linkingTables", "飞书：正在关联表格…"),
        link_data: t("feishu.writingLinks", "飞书：正在写入关联…"),
        attachments: t("feishu.bringingFiles", "飞书：正在导入附件…"),
        generic: t("feishu.finishing", "飞书：即将完成…"),
      }[progress.step];
    // Both kinds carry the same numbers and share the text. With done 3, total 10 and queued 2 it
    // reads 3/10, followed by a note that 2 more batches wait; with queued 0 the note is left out.
    case "running":
    case "docs": {
      const { done, total, queued } = progress;
      const text = t("feishu.progress", "正在从飞书导入 {{done}}/{{total}}", { done, total });
      return queued > 0
        ? `${text} ${t("feishu.queued", "（另有 {{count}} 批等待）", { count: queued })}`
        : text;
    }
  }
}
