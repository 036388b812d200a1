import { applyFieldDefaultValues } from "#protocol/tables/defaults.ts";
import { copiedCell } from "#protocol/tables/copiedCell.ts";
import { canBeCopied } from "#protocol/tables/fieldTypes.ts";
import { newId } from "#protocol/ids.ts";
import type { CellValue, TableRecord } from "#protocol/tables/model.ts";
import { copyText } from "#src/ui/copy.tsx";
import i18n from "#src/services/i18n.ts";
import { createRecords } from "#src/tables/data/changes.ts";
import { cellsOfNewRecord, passesFilters } from "#src/tables/data/cellsOfNewRecord.ts";
import type { NewRecord, RecordPlace, TableSurface } from "#src/tables/data/types.ts";
import { rulesOf, viewOf } from "#src/tables/data/views.ts";
import { tellChange } from "#src/tables/data/notices.ts";
import { tellFiltered } from "./hiddenRecord.ts";

/** Whether a new record with these cells might not show, or not where it was made. */
export function mayHideNewRecord(surface: TableSurface, cells: NewRecord["fields"]): boolean {
  const state = surface.store.getState();
  const { sorts } = rulesOf(viewOf(surface), state);
  const isSearched = Boolean(state.search?.hidesOthers && state.search.text.trim());
  return sorts.length > 0 || isSearched || !passesFilters(surface, cells);
}

/** Where new rows go: into the group of the row beside which they are made. */
export function placeBeside(
  { rows }: TableSurface,
  anchorId: string,
  position: "before" | "after",
): RecordPlace {
  const row = rows.indexOf(anchorId) ?? -1;
  const group = rows.groups?.nodes.findLast(
    ({ firstRow, rowCount, isHidden }) => !isHidden && row >= firstRow && row < firstRow + rowCount,
  );
  return { anchorId, position, ...(group && { groupValues: group.values }) };
}

/** The group in which it will stand. Of what it leaves empty nothing is said: the table may fill that in. */
export function placeInGroup(
  { session, rows }: Pick<TableSurface, "session" | "rows">,
  cells: NewRecord["fields"],
): RecordPlace | undefined {
  if (!rows.groups) return undefined;
  const { fields } = session.store.getState();
  const filled = applyFieldDefaultValues(cells, fields) as NewRecord["fields"];
  const groupValues = rows.groups.fields.flatMap(({ field_id }): [string, CellValue][] => {
    const empty = fields.find(({ id }) => id === field_id)?.field_type === "checkbox" ? false : null;
    const value = filled[field_id] ?? empty;
    return value === null ? [] : [[field_id, value]];
  });
  return { groupValues: Object.fromEntries(groupValues) };
}

/** Inserts records; the first of them gets the keyboard. */
export function insertRecords(
  surface: TableSurface,
  place: RecordPlace,
  count: number,
  show: (id: string) => void,
): void {
  const fields = cellsOfNewRecord(surface, place.groupValues);
  const made = Array.from({ length: count }, () => ({ id: newId(), fields }));
  tellChange(createRecords(surface.session, made, place));
  show(made[0]!.id);
  tellFiltered(surface, made, show);
}

/** Copies a record; the original keeps all that it has. */
export function duplicateRecord(surface: TableSurface, record: TableRecord): string {
  const id = newId();
  const copied = surface.session.store.getState().fields.filter(canBeCopied);
  const fields = Object.fromEntries(
    copied.flatMap((field): [string, CellValue][] => {
      const value = record.fields[field.id];
      return value === undefined ? [] : [[field.id, copiedCell(field, value)]];
    }),
  );
  tellChange(createRecords(surface.session, [{ id, fields }], placeBeside(surface, record.id, "after")));
  return id;
}

export const copyRecordLink = (link: string) =>
  copyText(link, { done: i18n.t("table:record.linkCopied", "记录链接已复制") });
