/*
 * Lays out one deleted item as a row of a grid, with a placeholder of the same shape for an item
 * that is still to come. The row holds only its busy state; restoring and removing are left to the
 * callbacks it is given. Its grid answers to the width of the surrounding container, not of the
 * window.
 */
import { Trash2 } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { ContextItem } from "#protocol/api/resource.ts";
import { iconOfItem } from "#src/resources/kinds.ts";
import { useProjectPlace } from "#src/resources/place.ts";
import { labelled } from "#src/services/phrases.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { Skeleton } from "#src/ui/skeleton.tsx";
import { formatMoment } from "#src/ui/times.ts";
import { trashDaysRemaining } from "./actions.ts";

/** What it is, since when it lies here where there is room for that, how long still, and what can be done. */
export const TRASH_COLUMNS =
  "grid grid-cols-[minmax(0,1fr)_3.5rem_8.75rem] items-center gap-3 pr-2 pl-3 " +
  "@min-[44rem]:grid-cols-[minmax(0,1fr)_8rem_3.5rem_8.75rem]";
/**
 * Has to change at the same width as the grid above: a hidden cell takes no column, which leaves
 * three cells for the narrow grid and four for the wide one.
 */
export const WIDE_ONLY = "hidden @min-[44rem]:block";

/** From then on it is in a warning's colour. */
const SOON_DAYS = 2;

/**
 * The name comes separately from the item, and the row shows it as it is given.
 */
export interface TrashRowProps {
  item: ContextItem;
  name: string;
  /** False for a kind of which this window doesn't know how it goes back. */
  isKnown: boolean;
  /**
   * The row stays busy until this promise resolves.
   */
  onRestore: () => Promise<void>;
  onRemove: () => void;
}

export function TrashRow({ item, name, isKnown, onRestore, onRemove }: TrashRowProps) {
  const { t, i18n } = useTranslation("space");
  const place = useProjectPlace(item);
  const [isBusy, setIsBusy] = useState(false);
  // Decides the text as well as the colour: 2 days left are shown as a warning, 3 are still muted.
  const days = trashDaysRemaining(item.trashed_at);
  // While this runs, the restore button shows that it is loading and the one for deleting is
  // disabled, so the two can't be started together from one row.
  const restore = async () => {
    setIsBusy(true);
    await onRestore();
    setIsBusy(false);
  };
  // An item without a time of deletion shows a dash. If the kind isn't known, the last column
  // stays empty but the row is still listed. Both buttons carry the item's name in their
  // accessible label, since the visible words are the same in each row.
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
        {item.trashed_at ? formatMoment(item.trashed_at, i18n.language) : "-"}
      </span>
      <span
        className={cx("truncate text-sm tabular-nums", days <= SOON_DAYS ? "text-warning" : "text-muted")}
      >
        {t("trash.days", { count: days })}
      </span>
      {isKnown && (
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
            onClick={onRemove}
            className="hover:text-danger"
          >
            <Trash2 size={14} />
          </IconButton>
        </span>
      )}
    </div>
  );
}

/**
 * Uses the same grid and height as a real row, so nothing moves when the item takes its place.
 */
export const WaitingTrashRow = () => (
  <div className={cx(TRASH_COLUMNS, "h-10")}>
    <Skeleton width="40%" />
  </div>
);
