/*
 * Asks before deleting the chosen rows, then deletes them. The question and its count come from
 * row ranges alone; the ids are fetched once the user confirms, since a range may include rows not
 * loaded yet. The dialog closes as soon as the removal has been started, and its outcome is
 * awaited afterwards, so a refusal or failure shows up as a toast.
 */
import { useTranslation } from "react-i18next";
import { failureText } from "#src/services/failureText.ts";
import { removeRecords } from "#src/tables/data/changes.ts";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { toast } from "#src/ui/toast.tsx";
import type { TableSurface } from "#src/tables/data/types.ts";
import type { IndexRange, SelectionValue } from "../../engine/types.ts";
import type { OverlayProps } from "../gridOverlay.tsx";
import { countRows, selectedRows } from "../selectedCells.ts";

interface DeleteRecordsQuestionProps extends OverlayProps {
  selection: SelectionValue;
}

/** Names the true number: "all" are also those that nobody has scrolled to. */
export function DeleteRecordsQuestion({
  place,
  selection,
  onClose,
  onRestoreFocus,
}: DeleteRecordsQuestionProps) {
  const { t } = useTranslation("table");
  const { rows, session } = place.surface;
  const ranges = selectedRows(selection, rows.count);
  const remove = async () => {
    try {
      const ids: string[] = [];
      // The ranges are fetched one after another, so the ids stay in the order of the ranges. If a
      // fetch fails, nothing has been removed and onClose has not been called.
      for (const [from, to] of ranges) ids.push(...(await rows.idsBetween(from, to)));
      const removed = removeRecords(session, ids);
      onClose();
      const { refused } = await removed;
      // The call can succeed and still refuse some records; the first refusal stands for them all
      // in the message.
      if (refused.length > 0)
        toast.error(t("error.deleteRecordFailed", "删除记录失败"), { description: refused[0]!.message });
    } catch (error) {
      toast.error(failureText(error, t("error.deleteRecordFailed", "删除记录失败")));
    }
  };
  return (
    <ConfirmDialog
      open
      onOpenChange={(isOpen) => !isOpen && onClose()}
      variant="destructive"
      title={t("deleteRecords.title", "删除记录")}
      description={[
        t("deleteRecords.question", "要删除的记录：{{count}}。可以用撤销恢复。", {
          count: countRows(ranges),
        }),
        leavesSubRecords(place.surface, ranges) &&
          t("deleteRecords.subRecords", "其下的子记录会保留，成为独立记录。"),
      ]
        .filter(Boolean)
        .join("\n")}
      confirmText={t("common:delete", "删除")}
      onConfirm={remove}
      onRestoreFocus={onRestoreFocus}
    />
  );
}

/** Some hang below a chosen record, and aren't chosen themselves. */
function leavesSubRecords({ rows }: TableSurface, ranges: readonly IndexRange[]): boolean {
  const { tree } = rows;
  if (!tree) return false;
  const placeAt = (row: number) => tree.placeOf(rows.idAt(row) ?? "");
  return ranges.some(([from, to]) => {
    // The depth just behind the range tells whether a subtree goes on past its end. If the last
    // chosen row is an open parent of depth 0 and the next row has depth 1, then 1 > 0 and a child
    // stays behind. With no row there, it is 0.
    const depthBehind = placeAt(to + 1)?.depth ?? 0;
    for (let row = from; row <= to; row++) {
      // A closed parent counts at once, because its children aren't among the rows of the range.
      const place = placeAt(row);
      // those of an open one follow it, perhaps to beyond what is chosen
      if (place?.hasChildren && (!place.isOpen || depthBehind > place.depth)) return true;
    }
    return false;
  });
}
