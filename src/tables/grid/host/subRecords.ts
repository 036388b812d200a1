import { RECORD } from "#protocol/api/table.ts";
import { newId } from "#protocol/ids.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import { apiService } from "#src/services/api.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { changesSent } from "#src/tables/data/changes.ts";
import { cellsOfNewRecord } from "#src/tables/data/cellsOfNewRecord.ts";
import type { TableSurface, TreeRow } from "#src/tables/data/types.ts";
import { changeLayout, shownView, toggleTreeRecordExpanded, viewOf } from "#src/tables/data/views.ts";
import { toast } from "#src/ui/toast.tsx";

const log = createLogger("SubRecords");

type TreePlace = Pick<TreeRow, "parentId" | "depth">;

interface RowDrop {
  targetRowId: string;
  dropMode: "before" | "inside" | "after";
}

export interface SubRecordMove {
  recordId: string;
  /** The record below which they go; null for none. */
  newParentId: string | null;
  depthExceeded: boolean;
}

/**
 * The record below which a dragged one would hang; null when that stays as it is, or when several are dragged that
 * don't belong together. Records that hang below a dragged one go with it.
 */
export function subRecordMovePlan(
  placeOf: (id: string) => TreePlace | undefined,
  movedIds: readonly string[],
  { targetRowId, dropMode }: RowDrop,
): SubRecordMove | null {
  const moved = new Set(movedIds);
  const roots = [...moved].filter((id) => {
    const place = placeOf(id);
    return place && !(place.parentId && moved.has(place.parentId));
  });
  const [recordId] = roots;
  if (!recordId || roots.length > 1) return null;
  const own = placeOf(recordId)!;

  const target = moved.has(targetRowId) ? undefined : placeOf(targetRowId);
  const newParentId = target ? (dropMode === "inside" ? targetRowId : target.parentId) : null;
  if (newParentId === own.parentId) return null;

  const below = Math.max(0, ...[...moved].map((id) => (placeOf(id)?.depth ?? own.depth) - own.depth));
  const depth = newParentId ? (placeOf(newParentId)?.depth ?? 0) + 1 : 0;
  return { recordId, newParentId, depthExceeded: depth + below >= TABLE_LIMITS.depth };
}

/** Whether dragged rows stand already where they would go. What hangs below a record doesn't part it from the next. */
export function stayInPlace(
  rows: readonly number[],
  dropIndex: number,
  depthAt: (row: number) => number,
): boolean {
  const [first, last] = [rows[0]!, rows.at(-1)!];
  if (last - first >= rows.length) return false;
  const [from, to] = dropIndex > last ? [last + 1, dropIndex] : [dropIndex, first];
  for (let row = from; row < to; row++) if (depthAt(row) <= depthAt(first)) return false;
  return true;
}

export const mayHaveSubRecords = ({ rows }: TableSurface, recordId: string): boolean =>
  (rows.tree?.placeOf(recordId)?.depth ?? 0) < TABLE_LIMITS.depth - 1;

export const tellTooDeep = (): void =>
  void toast.info(i18n.t("table:subRecord.maxDepthReached", "子记录最多 4 层"));

/** A new one below the record; answers its id. The first one of a table also makes the field that links them. */
export async function insertSubRecord(surface: TableSurface, parentId: string): Promise<string> {
  const { session } = surface;
  const id = newId();
  // one that was made a moment ago may still be on its way
  await changesSent(session);
  const view = viewOf(surface);
  const known = view && shownView(view, surface.store.getState()).config.subRecordParentFieldId;
  const { parent_field_id } = await apiService.call(RECORD.CREATE_SUB_RECORD, {
    body: {
      id,
      table_id: session.tableId,
      parent_record_id: parentId,
      data: cellsOfNewRecord(surface),
      ...(known && { parent_field_id: known }),
    },
  });
  session.noteStep();
  // the record is there, whether or not this view can show below which one
  if (!known)
    await changeLayout(surface, { config: { subRecordParentFieldId: parent_field_id } }).catch(
      (error: unknown) => log.warn("the view doesn't know the field by which records hang together:", error),
    );
  if (!surface.store.getState().openRows.has(parentId)) toggleTreeRecordExpanded(surface, parentId);
  return id;
}
