/*
 * Shows the upload queue as a panel in the corner: a heading with counts that folds the list,
 * buttons for many tasks at once, and a row for each unfinished task up to a limit. All of it
 * reads one shared store, and the buttons call back into that store, whose changes then redraw the
 * panel. Finished tasks get no row; a live region announces the end and a timer takes them out of
 * the queue. Failed ones keep the panel open until they are retried or dismissed.
 */
import {
  Ban,
  ChevronDown,
  CircleAlert,
  CircleCheck,
  Clock,
  CloudUpload,
  LoaderCircle,
  RotateCw,
  X,
  Zap,
} from "lucide-react";
import { memo, useEffect, useId } from "react";
import { useTranslation } from "react-i18next";
import { formatFileSize } from "#src/services/fileSize.ts";
import { isActive, isFinished, type UploadTask, useUploadQueueStore } from "#src/services/uploadQueue.ts";
import { Button, IconButton } from "./button.tsx";
import { cx } from "./className.ts";
import { ProgressBar } from "./progress.tsx";

/** More would only slow the list down; the heading counts them all. */
const SHOWN_TASKS = 50;
/**
 * Also limits how long the finished text stands in the live region, since that text needs a
 * completed task in the queue.
 */
const FINISHED_STAY_MS = 1_000;

interface UploadFloatPanelProps {
  /** Whether somebody writes at the lower edge of the window: their field and its buttons stay free. */
  isAboveField?: boolean;
}

/** The uploads under way and those that failed, in the window's corner. */
export function UploadFloatPanel({ isAboveField = false }: UploadFloatPanelProps) {
  const { t } = useTranslation("common");
  const listId = useId();
  // Taken without a selector, so every change of the store draws the panel again, progress
  // included; the memoized rows limit what that costs.
  const { tasks, isPanelOpen, togglePanel } = useUploadQueueStore();
  // Runs even when no panel is drawn, otherwise the last finished tasks would stay in the queue.
  useFinishedLeave(tasks);

  const active = tasks.filter(isActive).length;
  const failed = tasks.filter((task) => task.status === "failed").length;
  // Waits for the last active task, so a batch is announced once and not per file. If that last
  // one fails after the completed ones have left, nothing is announced.
  const hasFinished = active === 0 && tasks.some(({ status }) => status === "completed");
  // With 0 active and 2 failed it names the failures, with 3 and 0 the uploads, with 3 and 1 both.
  // When both are 0 the first text is chosen, but the panel below isn't drawn then.
  const summary =
    active === 0
      ? t("upload.failedCount", { count: failed, defaultValue: "{{count}} 个文件上传失败" })
      : failed === 0
        ? t("upload.activeCount", { count: active, defaultValue: "{{count}} 个文件上传中" })
        : t("upload.activeAndFailedCount", {
            active,
            failed,
            defaultValue: "{{active}} 个文件上传中，{{failed}} 个失败",
          });
  const panel = active + failed > 0 && (
    <section
      aria-label={summary}
      className={cx(
        "fixed right-4 z-(--layer-panel) w-80 max-w-[calc(100vw-2rem)] overflow-hidden rounded-card border border-line bg-raised shadow-floating",
        isAboveField ? "bottom-32" : "bottom-4",
      )}
    >
      <button
        type="button"
        aria-expanded={isPanelOpen}
        aria-controls={listId}
        onClick={togglePanel}
        className="flex h-9 w-full items-center gap-2 px-3 text-left font-semibold -outline-offset-2 hover:bg-hover"
      >
        <CloudUpload size={16} aria-hidden className={active > 0 ? "text-muted" : "text-danger"} />
        <span aria-live="polite" className="min-w-0 flex-1 truncate">
          {summary}
        </span>
        <ChevronDown
          size={14}
          aria-hidden
          className={cx(
            "text-muted transition-[rotate] duration-(--motion-fast)",
            !isPanelOpen && "rotate-180",
          )}
        />
      </button>
      {isPanelOpen && <ForAll tasks={tasks} />}
      {isPanelOpen && (
        <ul id={listId} className="max-h-72 overflow-y-auto border-t border-line py-1">
          {tasks
            .filter((task) => !isFinished(task))
            .slice(0, SHOWN_TASKS)
            .map((task) => (
              <UploadTaskRow key={task.id} task={task} />
            ))}
        </ul>
      )}
    </section>
  );
  // The live region is always mounted, apart from the panel: screen readers announce a change
  // inside a region they already know, and the panel vanishes just when the last upload completes.
  return (
    <>
      {/* heard over dialogs, too, where most files are chosen */}
      <span aria-live="polite" className="sr-only">
        {hasFinished && t("upload.finished", "上传完成")}
      </span>
      {panel}
    </>
  );
}

/** Buttons for all uploads at once: nobody wants to press on a hundred rows. */
function ForAll({ tasks }: { tasks: readonly UploadTask[] }) {
  const { t } = useTranslation("common");
  // Read without subscribing. The new `tasks` that the parent hands down are what draws this again
  // and asks `canRetryTask` anew.
  const { cancelTask, retryTask, removeTask, canRetryTask } = useUploadQueueStore.getState();
  const active = tasks.filter(isActive);
  const failed = tasks.filter(({ status }) => status === "failed");
  const again = failed.filter(({ id }) => canRetryTask(id));
  // Each action needs at least two tasks, as a single one has the buttons of its row. Three
  // failed, two of them retryable and none active, give retry and dismiss; with two active as
  // well, it is dismiss and cancel. The counts cover the whole queue, also tasks beyond the rows
  // shown.
  const actions = [
    // only when the others are through: whatever was in their way may still be there
    again.length > 1 &&
      active.length === 0 && {
        label: t("upload.retryAll", "全部重试"),
        run: () => again.forEach(({ id }) => void retryTask(id)),
      },
    failed.length > 1 && {
      label: t("upload.dismissAll", "关闭失败项"),
      // `failed` is a filtered copy, so removing tasks from the store doesn't disturb the loop.
      run: () => failed.forEach(({ id }) => removeTask(id)),
    },
    active.length > 1 && {
      label: t("upload.cancelAll", "全部取消"),
      run: () => active.forEach(({ id }) => cancelTask(id)),
    },
  ].filter((action) => action !== false);
  if (actions.length === 0) return null;
  return (
    <div className="flex justify-end gap-1 border-t border-line px-1.5 py-1">
      {actions.map(({ label, run }) => (
        <Button key={label} size="small" variant="ghost" onClick={run}>
          {label}
        </Button>
      ))}
    </div>
  );
}

/** Finished tasks leave the queue shortly after they are seen here. */
function useFinishedLeave(tasks: readonly UploadTask[]): void {
  // as a text, because the list is a new one with every progress and would start the time anew
  const finished = JSON.stringify(tasks.filter(isFinished).map((task) => task.id));
  // A new id starts the wait again for all: if one task finishes at 0 ms and another at 600, both
  // leave at 1,600. The cleanup also stops the timer when the panel unmounts.
  useEffect(() => {
    const ids = JSON.parse(finished) as string[];
    if (ids.length === 0) return undefined;
    // The store is asked when the timer fires, not when it is set.
    const timer = setTimeout(() => ids.forEach(useUploadQueueStore.getState().removeTask), FINISHED_STAY_MS);
    return () => clearTimeout(timer);
  }, [finished]);
}

/**
 * Memoized on `task`, so progress of one upload leaves the other rows alone as long as the store
 * keeps their task objects. The last button cancels an active task and removes any other.
 */
const UploadTaskRow = memo(function UploadTaskRow({ task }: { task: UploadTask }) {
  const { t } = useTranslation("common");
  const cancelTask = useUploadQueueStore((state) => state.cancelTask);
  const retryTask = useUploadQueueStore((state) => state.retryTask);
  const removeTask = useUploadQueueStore((state) => state.removeTask);
  // Selects a boolean, not the record of callbacks, so the row redraws only when its own answer
  // changes. Without a callback, retry is disabled and its title says why.
  const canRetry = useUploadQueueStore((state) => task.id in state.retryCallbackByTaskId);
  const { Icon, className } = STATUS_ICONS[task.status];
  // `progress` is a fraction: 0.426 becomes 43. From 0.995 on it reads 100 while the task may
  // still be uploading. Outside that status the file size stands in its place.
  const percent = Math.round(task.progress * 100);
  const retry = t("retry", "重试");
  return (
    <li className="flex min-h-9 items-center gap-2 py-1 pr-1.5 pl-3">
      <Icon size={14} aria-hidden className={cx("shrink-0", className)} />
      <div className="min-w-0 flex-1">
        <div className="flex items-center gap-1.5">
          <span className="min-w-0 flex-1 truncate" title={task.fileName}>
            {task.fileName}
          </span>
          {task.instant && (
            <span title={t("upload.instant", "秒传")} className="shrink-0 text-warning">
              <Zap size={12} />
            </span>
          )}
          <span className="shrink-0 text-xs text-muted tabular-nums">
            {task.status === "uploading" ? `${percent}%` : formatFileSize(task.fileSize)}
          </span>
        </div>
        {task.status === "uploading" && (
          <ProgressBar value={percent} label={task.fileName} className="mt-1" />
        )}
        {task.status === "failed" && task.error && (
          <div className="text-sm break-words text-danger">{task.error}</div>
        )}
      </div>
      {task.status === "failed" && (
        // a disabled button shows no tooltip of its own
        <span title={canRetry ? retry : t("upload.retryUnavailable", "请从原上传位置重试")}>
          <Button
            size="small"
            variant="ghost"
            icon={<RotateCw size={12} />}
            disabled={!canRetry}
            onClick={() => void retryTask(task.id)}
          >
            {retry}
          </Button>
        </span>
      )}
      {isActive(task) ? (
        <IconButton size="small" label={t("upload.cancel", "取消上传")} onClick={() => cancelTask(task.id)}>
          <X size={14} />
        </IconButton>
      ) : (
        <IconButton size="small" label={t("upload.dismiss", "关闭")} onClick={() => removeTask(task.id)}>
          <X size={14} />
        </IconButton>
      )}
    </li>
  );
});

/**
 * Looked up by `task.status` and destructured at once, so a status without an entry here would
 * throw while its row is drawn. Standing below the row is fine, as it is read only at drawing,
 * after the module has loaded.
 */
const STATUS_ICONS = {
  queued: { Icon: Clock, className: "text-muted" },
  uploading: { Icon: LoaderCircle, className: "animate-turn text-mark" },
  failed: { Icon: CircleAlert, className: "text-danger" },
  completed: { Icon: CircleCheck, className: "text-success" },
  cancelled: { Icon: Ban, className: "text-muted" },
};
