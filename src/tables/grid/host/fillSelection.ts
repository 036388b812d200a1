/*
 * Carries the values of a selection on into the rows above or below it. It reads the source rows
 * and the rows to fill, lets fillValues work out each column on its own, and sends all cells that
 * differ as one batch of edits.
 */
import { isSameCell } from "#protocol/tables/cells.ts";
import { copiedCell } from "#protocol/tables/copiedCell.ts";
import { canBeCopied } from "#protocol/tables/fieldTypes.ts";
import { editCells } from "#src/tables/data/changes.ts";
import { readRecords } from "#src/tables/data/readRecords.ts";
import type { CellEdit } from "#src/tables/data/types.ts";
import type { CellAddress } from "../engine/types.ts";
import { fillValues } from "./fillValues.ts";
import type { GridPlace } from "./gridPlace.ts";
import { tellChange } from "#src/tables/data/notices.ts";

/** Goes on with the chosen cells up or down to the row to which their handle was drawn. */
export async function fillSelection(
  { surface, fields }: GridPlace,
  [[left, top], [right, bottom]]: readonly [CellAddress, CellAddress],
  targetRow: number,
): Promise<void> {
  // Keeps the target inside the table. With 10 rows, rows 2 to 4 chosen and a target of 12, it
  // becomes 9 and rows 5 to 9 are filled.
  const target = Math.max(0, Math.min(targetRow, surface.rows.count - 1));
  if (target >= top && target <= bottom) return;
  const direction = target > bottom ? "down" : "up";
  const [first, last] = direction === "down" ? [bottom + 1, target] : [target, top - 1];
  // at once, so that no row moves in between
  const [source, records] = await Promise.all([
    readRecords(surface, top, bottom),
    readRecords(surface, first, last),
  ]);
  // the nearest to the selection first
  if (direction === "up") records.reverse();

  // The right column belongs to the selection, hence the 1 added for slice.
  const columns = fields.slice(left, right + 1).filter(canBeCopied);
  const edits = columns.flatMap((field): CellEdit[] => {
    const values = fillValues(
      source.map((record) => record.fields[field.id] ?? null),
      field,
      records.length,
      direction,
    );
    // Values and records pair up by distance from the selection: 1, 2, 3 in rows 2 to 4 drawn up
    // to row 0 puts 0 in row 1 and -1 in row 0.
    return records.flatMap((record, index) => {
      const [base, value] = [record.fields[field.id] ?? null, values[index] ?? null];
      if (isSameCell(field.field_type, base, value)) return [];
      return [{ recordId: record.id, fieldId: field.id, value: copiedCell(field, value), base }];
    });
  });
  // Without this, drawing an empty selection further would clear the cells it passes over.
  const isEmpty = source.every((record) => columns.every(({ id }) => record.fields[id] === undefined));
  if (edits.length > 0 && !isEmpty) tellChange(editCells(surface.session, edits));
}
