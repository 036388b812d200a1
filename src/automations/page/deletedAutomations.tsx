/*
 * Gives access to the history that deleted automations leave behind. The list is a collapsed
 * section whose rows open an automation by putting its id in the store, which makes the page show
 * its runs. From there the button removes that history for good, after a confirmation, and returns
 * to all automations.
 */
import { History, Trash2 } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { TrackerRecord } from "#protocol/api/tracker.ts";
import { Button } from "#src/ui/button.tsx";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { SectionPanel } from "#src/ui/sectionPanel.tsx";
import { formatRelativeRunTime } from "../model/scheduledAutomation.ts";
import { deleteHistory } from "../model/trackerActions.ts";
import { openAutomations } from "../model/useTrackerStore.ts";

/** What the runs of deleted automations have left, out of the way. */
export function DeletedAutomations({ trackers }: { trackers: readonly TrackerRecord[] }) {
  const { t, i18n } = useTranslation("kivtracker");
  // Stands after the hook, which must run on every render. Without deleted automations the whole
  // section is left out, heading included.
  if (trackers.length === 0) return null;
  return (
    <SectionPanel
      title={t("panel.deletedTasks", "已删除的任务")}
      count={trackers.length}
      storageKey="automations:deleted"
      defaultCollapsed
    >
      <ul>
        {trackers.map(({ id, name, last_run_at }) => (
          <li key={id}>
            <button
              type="button"
              onClick={() => openAutomations(id)}
              className="flex w-full items-center gap-3 rounded-control px-2 py-1.5 text-left text-muted hover:bg-hover"
            >
              <History size={16} aria-hidden className="shrink-0" />
              <span className="min-w-0 flex-1 truncate">{name}</span>
              {last_run_at && (
                <span className="shrink-0 text-sm tabular-nums">
                  {formatRelativeRunTime(last_run_at, i18n.language)}
                </span>
              )}
            </button>
          </li>
        ))}
      </ul>
    </SectionPanel>
  );
}

/** Deletes what an archived automation has left: all that can still be done with one. */
export function DeleteHistoryButton({ tracker }: { tracker: TrackerRecord }) {
  const { t } = useTranslation("kivtracker");
  // Whether the confirmation is open, not whether a request is running.
  const [isDeleting, setIsDeleting] = useState(false);
  return (
    <>
      <Button size="small" icon={<Trash2 size={14} aria-hidden />} onClick={() => setIsDeleting(true)}>
        {t("chatSidebar.deleteHistory", "删除历史记录")}
      </Button>
      <ConfirmDialog
        open={isDeleting}
        onOpenChange={setIsDeleting}
        variant="destructive"
        title={t("chatSidebar.deleteHistoryTitle", "删除自动化历史")}
        description={t(
          "chatSidebar.deleteHistoryHint",
          "将永久删除该任务的全部执行记录和对应对话，无法恢复。",
        )}
        confirmText={t("detail.actions.confirmDelete", "删除")}
        onConfirm={async () => {
          // Must be awaited before leaving. If the request fails, `deleteHistory` shows the reason
          // and throws, so the next line is skipped and the history stays in view.
          await deleteHistory(tracker);
          // Without an id this clears the opened automation, and the page falls back to the list.
          openAutomations();
        }}
      />
    </>
  );
}
