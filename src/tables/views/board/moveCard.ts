import { newId } from "#protocol/ids.ts";
import { isSystemField } from "#protocol/tables/fieldTypes.ts";
import type { CellValue, TableField } from "#protocol/tables/model.ts";
import { editCells, moveRecords } from "#src/tables/data/changes.ts";
import { tellChange } from "#src/tables/data/notices.ts";
import type { KanbanColumn, TableSession } from "#src/tables/data/types.ts";

/** Where a carried card would go: before the one that stands there without it. */
export interface CardPlace {
  key: string;
  index: number;
}

interface Move {
  recordId: string;
  place: CardPlace;
  columns: readonly KanbanColumn[];
  field: TableField | undefined;
  /** Whether the view's order says where cards stand within a column. */
  isSorted: boolean;
}

/** Into another column, another place, or both, as one step to undo. */
export function moveCard(session: TableSession, { recordId, place, columns, field, isSorted }: Move): void {
  const from = columns.find(({ ids }) => ids.includes(recordId));
  const to = columns.find(({ key }) => key === place.key);
  if (!from || !to) return;
  const step = newId();
  if (from !== to && field && !isSystemField(field.field_type)) {
    const base = session.records.get(recordId)?.fields[field.id] ?? null;
    const value = valueInColumn(base, from.value, to.value);
    tellChange(editCells(session, [{ recordId, fieldId: field.id, value, base }], step));
  }
  const others = to.ids.filter((id) => id !== recordId);
  const isThere = from === to && to.ids.indexOf(recordId) === place.index;
  if (isSorted || isThere || others.length === 0) return;
  const next = others[place.index];
  const beside = next
    ? { anchorId: next, position: "before" as const }
    : { anchorId: others.at(-1)!, position: "after" as const };
  tellChange(moveRecords(session, [recordId], beside, step));
}

/**
 * What becomes of the cell of a card that goes from one column to another. Of a list, only what the old column stood
 * for goes.
 */
export function valueInColumn(
  current: CellValue | null | undefined,
  from: CellValue | null,
  to: CellValue | null,
): CellValue | null {
  if (!Array.isArray(current) || !(Array.isArray(from) || from === null)) return to;
  const left = (current as readonly string[]).filter(
    (one) => !(from as readonly string[] | null)?.includes(one),
  );
  const next = [...new Set([...left, ...((to ?? []) as readonly string[])])];
  return next.length > 0 ? next : null;
}
