/*
 * Turns a finished row drag into a single move of records. The row numbers are first resolved to
 * ids, then a sub-record plan is asked for where the rows form a tree. If there is a plan, it
 * decides the new parent. Without one, the rows go before or after the target, provided that the
 * order is theirs to change.
 */
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { moveRecords } from "#src/tables/data/changes.ts";
import type { TableSurface } from "#src/tables/data/types.ts";
import { shownView, toggleTreeRecordExpanded, viewOf } from "#src/tables/data/views.ts";
import { toast } from "#src/ui/toast.tsx";
import type { GridProps } from "../engine/types.ts";
import { stayInPlace, subRecordMovePlan, tellTooDeep } from "./subRecords.ts";

type Drop = Parameters<NonNullable<GridProps["onRowsDrop"]>>[1];

/** Brings dragged rows to where they were dropped: below another record, or, where rows are `inOrder`, beside it. */
export function moveRows(
  surface: TableSurface,
  moved: readonly number[],
  { index, dropMode, targetRowIndex = index }: Drop,
  isInOrder: boolean,
): void {
  const { session, rows } = surface;
  const { tree } = rows;
  // A row without an id drops out here, so what follows deals with known records.
  const ids = moved.flatMap((row) => rows.idAt(row) ?? []);
  // A drop beyond the last row counts as one on the last row.
  const targetRowId = rows.idAt(Math.min(targetRowIndex, rows.count - 1));
  if (ids.length === 0 || !targetRowId) return;
  const move = (recordIds: readonly string[], place: Parameters<typeof moveRecords>[2]) =>
    void moveRecords(session, recordIds, place).catch((error: unknown) =>
      toast.error(failureText(error, i18n.t("table:record.reorderFailedTitle", "保存行顺序失败"))),
    );

  const plan = tree && subRecordMovePlan(tree.placeOf, ids, { targetRowId, dropMode });
  if (plan) {
    const { recordId, newParentId: parentId } = plan;
    if (plan.depthExceeded) return tellTooDeep();
    const view = viewOf(surface);
    const parentFieldId = view && shownView(view, surface.store.getState()).config.subRecordParentFieldId;
    // Dropped inside, the record gets a parent and no neighbour; before or after, the target row
    // is its anchor.
    const beside = dropMode === "inside" ? {} : { anchorId: targetRowId, position: dropMode };
    move([recordId], { ...beside, parentId, ...(parentFieldId && { parentFieldId }) });
    // it shows where it went
    if (parentId && !surface.store.getState().openRows.has(parentId))
      toggleTreeRecordExpanded(surface, parentId);
    return;
  }
  if (!isInOrder || ids.includes(targetRowId)) return;
  // With targetRowIndex 4, an "inside" drop at index 5 goes behind the target and one at index 4
  // goes before it.
  const isBehind = dropMode === "after" || (dropMode === "inside" && index > targetRowIndex);
  // Without a tree, each row has depth 0.
  const depthAt = (row: number) => tree?.placeOf(rows.idAt(row) ?? "")?.depth ?? 0;
  // else the next step back would seem to do nothing
  if (stayInPlace(moved, targetRowIndex + Number(isBehind), depthAt)) return;
  move(ids, { anchorId: targetRowId, position: isBehind ? "after" : "before" });
}
