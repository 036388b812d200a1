/*
 * Gives an automation its switch and its menu, with a confirmation before deleting. Switching and
 * triggering go through run, which marks the controls as busy until the action has settled;
 * editing hands the record to the store, and deleting waits for the dialog. The switch shows the
 * status of the record passed in and keeps no state of its own, so it moves only when a new record
 * arrives.
 */
import { Pencil, Play, Trash2 } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { TrackerRecord } from "#protocol/api/tracker.ts";
import { labelled } from "#src/services/phrases.ts";
import { cx } from "#src/ui/className.ts";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { MoreMenu } from "#src/ui/moreMenu.tsx";
import { Switch } from "#src/ui/switch.tsx";
import {
  deleteTracker,
  performTrackerAction,
  switchAction,
  type TrackerAction,
} from "../model/trackerActions.ts";
import { editAutomation } from "../model/useTrackerStore.ts";

interface TrackerTaskRowActionsProps {
  task: TrackerRecord;
  /**
   * Called after the deletion has gone through, for a view that has to react to it; a list row
   * passes nothing.
   */
  onDeleted?: () => void;
  className?: string;
}

/** What people do with an automation, wherever it shows: on and off, now, change, delete. */
export function TrackerTaskRowActions({ task, onDeleted, className }: TrackerTaskRowActionsProps) {
  const { t } = useTranslation("kivtracker");
  // Undefined means idle. One value serves both controls, so a running switch action also blocks
  // the menu, and a trigger blocks the switch.
  const [busy, setBusy] = useState<TrackerAction>();
  const [isDeleting, setIsDeleting] = useState(false);
  // Only "active" counts as on; draft, paused and disabled all show the switch as off.
  const isOn = task.status === "active";
  const run = async (action: TrackerAction) => {
    setBusy(action);
    await performTrackerAction(task, action);
    setBusy(undefined);
  };
  return (
    <div className={cx("flex shrink-0 items-center gap-1", className)}>
      <Switch
        checked={isOn}
        disabled={busy !== undefined}
        aria-label={labelled(
          isOn ? t("detail.actions.pause", "暂停") : t("detail.actions.resume", "启用"),
          task.name,
        )}
        onCheckedChange={() => void run(switchAction(task))}
        data-testid="tracker-row-status-toggle"
      />
      <MoreMenu
        label={t("panel.rowActions.menu", "任务操作")}
        loading={busy !== undefined}
        disabled={busy !== undefined}
        entries={[
          (isOn || task.status === "paused") && {
            label: task.has_active_run
              ? t("detail.actions.triggerDisabledActiveRun", "任务正在执行中")
              : t("detail.actions.trigger", "立即执行"),
            icon: <Play />,
            disabled: task.has_active_run,
            // Offered for active and paused automations only; for the others the entry is false
            // instead of an object. While a run is active the entry stays visible but disabled,
            // and its label tells why.
            onSelect: () => void run("trigger"),
          },
          {
            label: t("detail.actions.edit", "编辑"),
            icon: <Pencil />,
            onSelect: () => editAutomation(task),
          },
          "separator",
          {
            label: t("detail.actions.delete", "删除"),
            icon: <Trash2 />,
            danger: true,
            // Only opens the dialog below; nothing is deleted until it is confirmed.
            onSelect: () => setIsDeleting(true),
          },
        ]}
      />
      <ConfirmDialog
        open={isDeleting}
        onOpenChange={setIsDeleting}
        variant="destructive"
        title={t("detail.actions.confirmDeleteTitle", "删除这个自动化任务？")}
        description={t("detail.actions.confirmDeleteHint", "任务将不再执行，已有的执行记录会保留。")}
        confirmText={t("detail.actions.confirmDelete", "删除")}
        onConfirm={async () => {
          // Awaited first, so that onDeleted is not called when deleteTracker rejects.
          await deleteTracker(task);
          onDeleted?.();
        }}
      />
    </div>
  );
}
