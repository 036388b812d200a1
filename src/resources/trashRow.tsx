/*
 * Shows one deleted thing as a row of the trash, with buttons to restore it or to delete it for
 * good. Both go through the actions for its kind; where there are none, the row has no buttons.
 * Restoring starts at once, while deleting for good first opens a dialog that runs it on
 * confirmation. Either way a toast tells the outcome and the lists are told, also after a failure,
 * as the row itself keeps no record of what became of the thing.
 */
import { Trash2 } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { ContextItem } from "#protocol/api/resource.ts";
import { failureText } from "#src/services/failureText.ts";
import { labelled } from "#src/services/phrases.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { Skeleton } from "#src/ui/skeleton.tsx";
import { formatMoment } from "#src/ui/times.ts";
import { toast } from "#src/ui/toast.tsx";
import { iconOfItem } from "./kinds.ts";
import { useProjectPlace } from "./place.ts";
import { tellLists } from "./serverChanges.ts";
import { resolveTrashActions, trashDaysRemaining } from "./trashActions.ts";

/**
 * The columns of a row: what it is, since when it lies here where there is room for that, how long still, and what can
 * be done.
 */
export const TRASH_COLUMNS =
  "grid grid-cols-[minmax(0,1fr)_3.5rem_8.75rem] items-center gap-3 pr-2 pl-3 " +
  "@min-[44rem]:grid-cols-[minmax(0,1fr)_9.5rem_3.5rem_8.75rem]";
/**
 * Goes with the second set of columns above and must change at the same width. Below 44rem the
 * cell is not displayed and takes no place in the grid, which then has three columns instead of
 * four.
 */
export const WIDE_ONLY = "hidden @min-[44rem]:block";

/** From how many days before its end on a thing is in a warning's colour. */
const SOON_DAYS = 2;

/** The height of a row, the line below it included. */
export const TRASH_ROW_PX = 40;

/** Something that was deleted, with the way back and the one to its end. */
export function TrashRow({ item }: { item: ContextItem }) {
  const { t, i18n } = useTranslation("space");
  // The actions want the resource's own id, not `item.id`, which is that of its entry.
  const { organization_id: organizationId, item_type, resource_id, trashed_at: trashedAt } = item;
  const place = useProjectPlace(item);
  const [isBusy, setIsBusy] = useState(false);
  const [isLeaving, setLeaving] = useState(false);
  const name = item.title || t("trash.untitled");
  // Without a date this is the full 30 days, so such a row never has the warning's colour.
  const days = trashDaysRemaining(trashedAt);
  // nothing for a kind of which this window doesn't know how it goes back
  const actions = resolveTrashActions(item_type, organizationId);
  // Handles its own failure and never rejects because of the call, so the button can ignore the
  // promise. `actions` is there whenever this runs, since only a button that depends on it leads
  // here.
  const restore = async () => {
    setIsBusy(true);
    try {
      await actions!.restore(resource_id);
      toast.success(t("trash.restoreSuccess", { name }));
    } catch (reason) {
      toast.error(failureText(reason, t("trash.restoreFailed")));
    }
    // Reached after a failure too, as the catch above ends it. The button would otherwise go on
    // loading, with the one beside it disabled.
    setIsBusy(false);
    tellLists();
  };
  // Reached only through the dialog, which only the button beside `restore` opens, so `actions` is
  // there.
  const removeForGood = async () => {
    try {
      await actions!.permanentDelete(resource_id);
      toast.success(t("trash.deleteSuccess", { name }));
    } catch (reason) {
      toast.error(failureText(reason, t("trash.deleteFailed")));
      // Thrown on after the toast, so that the dialog's `onConfirm` rejects and doesn't look like
      // a success.
      throw reason;
    } finally {
      // In `finally`, because the line above leaves the function before anything after the block
      // could run.
      tellLists();
    }
  };
  return (
    <div className={cx(TRASH_COLUMNS, "h-10 hover:bg-hover")}>
      <span className="flex min-w-0 items-center gap-2">
        <span aria-hidden className="flex shrink-0 text-muted [&_svg]:size-4">
          {iconOfItem(item)}
        </span>
        <span title={name} className="truncate">
          {name}
        </span>
        <span title={place} className="max-w-1/2 shrink-0 truncate text-sm text-muted">
          {place}
        </span>
      </span>
      <span className={cx(WIDE_ONLY, "truncate text-sm text-muted tabular-nums")}>
        {trashedAt ? formatMoment(trashedAt, i18n.language) : "-"}
      </span>
      <span
        className={cx("truncate text-sm tabular-nums", days <= SOON_DAYS ? "text-warning" : "text-muted")}
      >
        {t("trash.days", { count: days })}
      </span>
      {actions && (
        <span className="flex items-center justify-end gap-1">
          <Button
            size="small"
            loading={isBusy}
            aria-label={labelled(t("trash.restore"), name)}
            onClick={() => void restore()}
          >
            {t("trash.restore")}
          </Button>
          <IconButton
            size="small"
            label={t("trash.permanentDelete")}
            aria-label={labelled(t("trash.permanentDelete"), name)}
            disabled={isBusy}
            onClick={() => setLeaving(true)}
            className="hover:text-danger"
          >
            <Trash2 size={14} />
          </IconButton>
        </span>
      )}
      <ConfirmDialog
        open={isLeaving}
        onOpenChange={setLeaving}
        variant="destructive"
        title={t("trash.deleteConfirmTitle")}
        description={t("trash.deleteConfirm", { name })}
        confirmText={t("trash.permanentDelete")}
        onConfirm={removeForGood}
      />
    </div>
  );
}

/**
 * Stands in for a row that is still loading. It shares the columns and the height of `TrashRow`,
 * so nothing moves when the real one takes its place.
 */
export const WaitingTrashRow = () => (
  <div className={cx(TRASH_COLUMNS, "h-10")}>
    <Skeleton width="40%" />
  </div>
);
