/*
 * Shows a small panel, fixed near the bottom right, with the state of an import job while the
 * import page is not in front. The job itself lives in the import job store; this component reads
 * it and calls its reset, and the fold state is the one thing it keeps for itself. While the job
 * runs it shows a progress bar, and after a cancelled or failed run it shows how many
 * conversations were archived.
 */
import { ChevronDown, CircleAlert, X } from "lucide-react";
import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { isFinished, useUploadQueueStore } from "#src/services/uploadQueue.ts";
import { useAppPageStore, useMainNavStore } from "#src/shell/navigation.ts";
import { IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { ProgressBar, Spinner } from "#src/ui/progress.tsx";
import { IMPORT_PAGE } from "../constants.ts";
import { useImportJobStore } from "./useImportJobStore.ts";

/** Follows an import while its person is elsewhere; what was completed needs no word more. */
export default function ImportProgressFloatPanel() {
  const { t } = useTranslation(["import", "common"]);
  const { state, overall, currentWorkspace, report, reset } = useImportJobStore();
  const [isOpen, setOpen] = useState(true);
  const isAtTasks = useMainNavStore(({ currentTab }) => currentTab === "agent");
  const isImportOpen = useAppPageStore(({ activePage }) => activePage === IMPORT_PAGE);
  // Both stores must agree, because the import page can stay the active page of the agent tab
  // while another main tab is in front.
  const isOnPage = isAtTasks && isImportOpen;
  const hasUploads = useUploadQueueStore(({ tasks }) => tasks.some((task) => !isFinished(task)));
  // A completed job is left alone while the import page is in front and is reset once the person
  // goes elsewhere. The effect stands above the early return because hooks must run on every
  // render.
  useEffect(() => {
    if (state === "completed" && !isOnPage) reset();
  }, [state, isOnPage, reset]);
  if (state === "idle" || state === "completed" || isOnPage) return null;
  const isRunning = state === "running";
  // With 3 of 12 done the title reads 3/12. Past the early return, whatever is neither running nor
  // cancelled gets the failure title.
  const title = isRunning
    ? t("conversations.running", "正在导入 {{done}}/{{total}}", { ...overall })
    : state === "cancelled"
      ? t("conversations.cancelled", "导入已取消")
      : t("conversations.failed", "导入未能完成");
  // A missing report counts as 0 archived conversations.
  return (
    <section
      aria-label={title}
      data-import-float-panel
      className={cx(
        "fixed right-4 z-(--layer-panel) w-80 max-w-[calc(100vw-2rem)] overflow-hidden rounded-card border border-line bg-raised shadow-floating",
        // uploads stand in the corner itself
        hasUploads ? "bottom-90" : "bottom-4",
      )}
    >
      <div className="flex items-center">
        <button
          type="button"
          aria-expanded={isOpen}
          onClick={() => setOpen(!isOpen)}
          className="flex h-9 min-w-0 flex-1 items-center gap-2 px-3 text-left font-semibold -outline-offset-2 hover:bg-hover"
        >
          {isRunning ? <Spinner /> : <CircleAlert size={16} aria-hidden className="text-danger" />}
          <span className="min-w-0 flex-1 truncate">{title}</span>
          <ChevronDown size={14} aria-hidden className={cx("text-muted", !isOpen && "rotate-180")} />
        </button>
        {!isRunning && (
          <IconButton label={t("common:close")} onClick={reset} className="mr-1">
            <X size={14} />
          </IconButton>
        )}
      </div>
      {isOpen && (
        <div className="flex flex-col gap-2 border-t border-line px-3 py-2 text-sm text-muted">
          {isRunning ? (
            <>
              <ProgressBar value={overall.done} max={overall.total} label={title} />
              <span className="truncate">{currentWorkspace}</span>
            </>
          ) : (
            t("conversations.imported", {
              count: report?.archived ?? 0,
              defaultValue: "已写入本机档案 {{count}} 条外部对话",
            })
          )}
        </div>
      )}
    </section>
  );
}
